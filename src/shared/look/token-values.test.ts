/*
 * Checks the values that each theme gets from a token sheet, both as written and as drawn. The
 * first tests hold the product's own sheet to the rules that its readers count on; the later ones
 * mostly feed small sheets through `readTokenValues` to pin down overriding, the following of
 * references and the failures.
 */
import { expect, test } from "vitest";
import { tokenSheet } from "./token-sheet.ts";
import { readTokenSheet } from "./token-sheet-reader.ts";
import { readTokenValues, THEMES, type Theme, tokenValues, tokenValuesUnder } from "./token-values.ts";

const drawnIn = (theme: Theme, name: string): string | undefined => tokenValues(theme).get(name)?.drawn;

test("the product's sheet reads without a problem, and no token lacks in a theme that may draw with it", () => {
  const { declarations, problems } = readTokenSheet(tokenSheet);
  expect(problems).toEqual([]);
  // Finds the names a second way, by a plain search of the lines, so that a declaration which the
  // reader drops shows up as a difference.
  const written = [...tokenSheet.matchAll(/^\s*(--[\w-]+):/gm)].map(([, name = ""]) => name);
  const ofLayer = (name: string): boolean => name.startsWith("--colour-theme-");
  // The reader gives no declarations for the colour-theme layer's rules, so the layer's names are
  // taken out before comparing.
  const names = new Set(written.filter((name) => !ofLayer(name)));
  expect(new Set(declarations.map(({ name }) => name))).toEqual(names);
  const lacking = THEMES.map((theme) => [...names].filter((name) => !tokenValues(theme).has(name)));
  // The lists follow `THEMES`: ash, dark and onyx must lack nothing, while light, at index 0, may
  // lack `--role-shade-` names.
  expect(lacking.slice(1)).toEqual([[], [], []]);
  expect(lacking[0]?.filter((name) => !name.startsWith("--role-shade-"))).toEqual([]);
  expect(tokenValues("sepia" as Theme).size).toBe(0);

  const keyed = declarations.filter(({ key }) => key !== undefined);
  // Without a single keyed declaration the comparison below would pass on two empty lists.
  expect(keyed).not.toEqual([]);
  // Splits at dots and before capitals, so `A.BcDe` becomes `--a-bc-de`.
  const nameOf = (key = ""): string =>
    `--${key
      .split(/\.|(?<=[^.])(?=[A-Z])/)
      .join("-")
      .toLowerCase()}`;
  expect(keyed.map(({ key }) => nameOf(key))).toEqual(keyed.map(({ name }) => name));

  const themes = {
    root: THEMES,
    light: ["light"],
    darkThemes: THEMES.slice(1),
    ash: ["ash"],
    dark: ["dark"],
    onyx: ["onyx"],
  };
  // One entry for each theme that a declaration feeds. A token in both `:root` and the light set
  // would give `light --a` twice, and the set would be smaller than the list.
  const fed = declarations.flatMap(({ name, block }) => themes[block].map((theme) => `${theme} ${name}`));
  expect(new Set(fed).size).toBe(fed.length);
});

test("measures are one length in pixels, or four", () => {
  const length = /^-?\d+(\.\d+)?px$/;
  for (const [name, { written }] of tokenValues("light")) {
    const parts = /^--(thickness|margin|radius)-/.test(name)
      ? 4
      : /^--(width|height|size|font-size|line-height)-/.test(name)
        ? 1
        : 0;
    if (parts === 0) continue;
    // The name stands in the pair so that a failure tells which token is wrong.
    expect([name, written.split(" ").filter((part) => length.test(part)).length]).toEqual([name, parts]);
    // Counting lengths alone would let `4px auto` through as one length.
    expect(written.split(" ")).toHaveLength(parts);
  }
});

test.each<[string, Partial<Record<Theme, string>>]>([
  ["--role-ash-text-body", { light: "#f3f3f4", onyx: "#f3f3f4" }],
  ["--brush-text", { light: "#2e2e34", ash: "#f3f3f4", dark: "#efeff1", onyx: "#d4d5d8" }],
  ["--brush-poll-chosen", { light: "#5865f233", ash: "#5865f233", dark: "#5865f233", onyx: "#5865f233" }],
  ["--brush-typing-fade", { onyx: "linear-gradient(to bottom, #32333900 0px, #000000 36px)" }],
  ["--brush-colour-themes-card-border", { light: "#d3d3d6" }],
])("%s as drawn", (name, expected) => {
  // A theme that the row leaves out is not checked.
  for (const theme of THEMES) if (expected[theme]) expect(drawnIn(theme, name)).toBe(expected[theme]);
});

test("each theme takes the latest value that feeds it, its parentheses folded", () => {
  const sheet = ':root { --a: 1; --b: rgb( 1 2 3 ); } :root[data-theme="light"] { --a: 2; }';
  const values = readTokenValues(sheet);
  // Light is fed by `:root` first and by its own set after it, so 2 replaces 1; the other three
  // keep 1.
  expect(THEMES.map((theme) => values.get(theme)?.get("--a")?.written)).toEqual(["2", "1", "1", "1"]);
  expect(values.get("ash")?.get("--b")?.written).toBe("rgb(1 2 3)");
  // The other sheet is read after the product's, so its value wins, and `--brush-text` follows the
  // reference to it.
  const under = tokenValuesUnder(':root[data-theme="onyx"] { --role-onyx-text-body: #010203; }');
  expect(under.get("onyx")?.get("--brush-text")?.drawn).toBe("#010203");
});

// A token declared with an empty value still has a value, so `var(--empty, 4px)` doesn't fall
// back. References are followed before mixes are looked at: `var(--missing, 0%)` becomes `0%`
// first, and only then does the mix give way to its first colour.
test.each<[string, string]>([
  ["var(--missing, 4px)", "4px"],
  ["var(--missing, var(--missing-too, 5px))", "5px"],
  ["1 var( --one ) var(--one)", "1 one one"],
  ["[var(--empty, 4px)]", "[]"],
  ["color-mix(in oklab, #112233 100%, #000 0%)", "#112233"],
  ["color-mix(in oklab, #112233 100%, rgb(1, 2, 3) var(--missing, 0%)) x", "#112233 x"],
  ["color-mix(in srgb, #112233 100%, #000 0%)", "color-mix(in srgb, #112233 100%, #000 0%)"],
  ["color-mix(in oklab, #112233 90%, #000 10%)", "color-mix(in oklab, #112233 90%, #000 10%)"],
])("%s is drawn as %s", (written, drawn) => {
  const values = readTokenValues(`:root { --a: ${written}; --one: one; --empty: ; }`).get("light");
  expect(values?.get("--a")?.drawn).toBe(drawn);
});

test.each([
  [":root { --a: var(--zz); }", "the token sheet's var(--zz) has neither a value nor a fallback"],
  [":root { --a: var(--b); --b: var(--a); }", "the token sheet's --a refers to itself"],
  [':root { --a: "var(--b"; }', 'the token sheet\'s `"var(--b"` leaves a parenthesis open'],
])("%s can't be drawn", (sheet, message) => {
  const value = readTokenValues(sheet).get("light")?.get("--a");
  // Fetching the token doesn't throw, only reading `drawn` does. The second reading shows that a
  // failure leaves nothing behind: a name still marked as being followed would change the message.
  for (let reading = 0; reading < 2; reading += 1) expect(() => value?.drawn).toThrow(new Error(message));
});
