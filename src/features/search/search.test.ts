/*
 * Checks the search's logic without a page: how chips are named and added, what the typed text
 * brings up as suggestions, and how the dialogue's sections are made from chips and turned back
 * into words.
 */
import { expect, it } from "vitest";
import type { SearchChip } from "../../shared/core-port/reading.ts";
import { member } from "../../testing/records.ts";
import { withChip } from "./field/field-value.ts";
import { chipFace } from "./field/search-chips.ts";
import { suggestionsOf, withoutTypedFilter } from "./field/suggestions.ts";
import {
  NO_FILTERS,
  sectionsOfChips,
  sectionWords,
  withDateAdded,
  withDateRemoved,
} from "./filters/filter-sections.ts";

const ada = member("Ada Lovelace");
const fromAda: SearchChip = { kind: "Person", key: "from", userId: ada.userId };
const hasLink: SearchChip = { kind: "Content", content: "Link" };
it("shows a person by name once they are known, and holds no filter twice", () => {
  expect([chipFace(fromAda, []).value, chipFace(fromAda, [ada]).value]).toEqual([ada.userId, "Ada Lovelace"]);
  // The half-typed filter "from:ada lo" goes from the text although it holds a space, and the
  // chip, being there already, is not added again.
  const held = withChip({ text: "tea from:ada lo", chips: [fromAda] }, fromAda, withoutTypedFilter("tea from:ada lo"));
  expect(held).toEqual({ text: "tea", chips: [fromAda] });
});

// Only a filter that begins a word and is still being typed at the end counts. Case, accents and
// an opening quotation mark do not matter, and any part of the name will do.
it.each([
  ["", "Filters"],
  ["  ", "Filters"],
  ["tea", undefined],
  ["tea FROM:love", "People"],
  ["from:nobody", undefined],
  ["from:ada ", undefined],
  ["wherefrom:ada", undefined],
  ['from:"Adá love', "People"],
  ["from:ada tea", undefined],
  ["from:ada has:", "Link File Picture Video"],
  ["has:link tea", undefined],
  ["has:", "Link File Picture Video"],
  ["has:pi", "Picture"],
  ["has:x", undefined],
])("offers for the text %j: %s", (text, offered) => {
  const found = suggestionsOf(text, [ada]);
  expect(found?.kind === "Contents" ? found.contents.join(" ") : found?.kind).toBe(offered);
});

// "ann" is also inside "Joanna", and the twenty Joannas come first in the list.
it("offers those first whose names begin with what was typed, among many that hold it", () => {
  const members = [...Array.from({ length: 20 }, (_, at) => member(`Joanna ${at}`)), member("Ann")];
  const found = suggestionsOf("from:ann", members);
  expect(found?.kind === "People" && found.people[0]?.displayName).toBe("Ann");
});

it("keeps every filter on the way through the dialogue", () => {
  const chips: SearchChip[] = [
    ...[{ kind: "Pinned", pinned: true } as const, { kind: "Day", key: "on", day: "2026-01-05" } as const],
    ...[hasLink, { ...fromAda, key: "mentions" } as const, fromAda, { kind: "Pinned", pinned: false } as const],
  ];
  // Six chips give five words: they come out in the order of the sections, and the later of the
  // two `pinned` values wins.
  expect(sectionWords(sectionsOfChips(chips))).toEqual([
    ...[`from:${ada.userId}`, "has:link", `mentions:${ada.userId}`, "on:2026-01-05", "pinned:false"],
  ]);
});

it("begins each new date with a kind that there is not yet", () => {
  const three = withDateAdded(withDateAdded(withDateAdded(NO_FILTERS)));
  // Once all three kinds are taken, the fourth date begins with "before" again.
  expect(withDateAdded(three).dates.map(({ key, kind }) => `${key} ${kind}`)).toEqual([
    ...["0 before", "1 after", "2 on", "3 before"],
  ]);
  // Removing a date frees its kind, "after", but not its key: the new one gets 3, so no key is
  // used twice.
  expect(withDateAdded(withDateRemoved(three, 1)).dates.at(-1)).toEqual({ key: 3, kind: "after", day: "" });
});
