/*
 * Checks the settings search by reducing each finding to a pair, the heading titles and then the
 * marks, and by leaving out the sections in which nothing was found.
 */
import { expect, test } from "vitest";
import { foundSections } from "./found-sections.ts";
import { SECTION_SUBSECTIONS } from "./sections.ts";

/** What a search finds: the headings and the marks by section. */
const found = (term: string) =>
  Object.fromEntries(
    Object.entries(foundSections(term)).flatMap(([section, finding]) =>
      finding ? [[section, [finding.subEntries.map(({ title }) => title), finding.landing]]] : [],
    ),
  );

test("nothing typed finds every section whole", () => {
  const all = Object.entries(SECTION_SUBSECTIONS).map(([section, list]) => [
    section,
    [list.map((one) => one.title), []],
  ]);
  // A lone blank counts as no term. Every section then comes back whole, which means all its
  // headings and no marks.
  expect(found(" ")).toEqual(Object.fromEntries(all));
});

// The first term has a blank and capitals that the name "System" lacks, and must still match it.
test.each([
  ["a section by its name, whole", " SYSTEM", { System: [["General", "Default Keybinds", "Advanced"], []] }],
  [
    "headings before rows",
    "theme",
    { Appearance: [["Theme"], ["theme", "device-theme", "default-themes", "colour-themes", "theme-file"]] },
  ],
  ["a row alone", "zoom", { Accessibility: [[], ["zoom"]] }],
  ["a section without headings by its row", "recovery", { Encryption: [[], ["recovery"]] }],
  ["only what the sections say", "constructor", {}],
])("a search finds %s", (_, term, sections) => expect(found(term)).toEqual(sections));
