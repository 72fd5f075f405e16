/*
 * Table rows send typed text through searchQueryOf and compare the words left over and the filters
 * with what is expected. Two more tests check the order of the chips and the runs into which
 * hitRuns cuts a text. People are named by a small local function, so no session or homeserver is
 * needed.
 */
import { expect, test } from "vitest";
import { hitRuns } from "./search-hit.ts";
import { searchQueryOf } from "./search-words.ts";

const none = { from: [], mentions: [], has: [], authorTypes: [] };
const day = (month: number, date: number) => new Date(2026, month - 1, date).getTime();

// Rows give only the filters that differ from `none`. "after:2026-05-01" begins where that day
// ends, on 2 May, while "before:2026-05-10" stops where the 10th starts. 30 February rolls over
// into March, fails the check in dayOf and so stays a word.
test.each([
  ["garden  party", "garden party", {}],
  ["from:ada FROM:@ben:b.org hello", "hello", { from: ["@ada:a.org", "@ben:b.org"] }],
  ["from:ada Lovelace hello", "hello", { from: ["@ada:a.org"] }],
  ["from: ada Lovelace hello", "hello", { from: ["@ada:a.org"] }],
  ["from:nobody mentions:ada", "from:nobody", { mentions: ["@ada:a.org"] }],
  ["has:image has:link has:cake authorType:bot", "has:cake", { has: ["Picture", "Link"], authorTypes: ["Bot"] }],
  ["has:pic has:", "has:", { has: ["Picture"] }],
  ["pinned:true pinned:maybe", "pinned:maybe", { pinned: true }],
  ["on:2026-05-31", "", { fromMs: day(5, 31), untilMs: day(6, 1) }],
  ["after:2026-05-01 before:2026-05-10", "", { fromMs: day(5, 2), untilMs: day(5, 10) }],
  ["before:2026-02-30 https://a.b/c:d", "before:2026-02-30 https://a.b/c:d", {}],
])("%s", (text, words, filters) => {
  // For "from: ada Lovelace" the empty value is dropped before this is called, so `name` is "ada"
  // in both spellings.
  const personNamed = ([name = "", next]: readonly string[]) => {
    if (name.startsWith("@")) return { userId: name, words: 1 };
    return name === "ada" ? { userId: "@ada:a.org", words: next === "Lovelace" ? 2 : 1 } : undefined;
  };
  expect(searchQueryOf(text, personNamed)).toMatchObject({ words, filters: { ...none, ...filters } });
});

test("filters are told in their order, as the search field shows them", () => {
  // "constructor:x" must give no chip, though every plain object has a property of that name.
  const { chips } = searchQueryOf(
    "tea PINNED:False On:2026-1-5 has:image AUTHORTYPE:Bot constructor:x",
    () => undefined,
  );
  expect(chips).toEqual([
    { kind: "Pinned", pinned: false },
    { kind: "Day", key: "on", day: "2026-1-5" },
    { kind: "Content", content: "Picture" },
    { kind: "AuthorType", authorType: "Bot" },
  ]);
});

test("a hit shows what matched, and of a long text the part around it", () => {
  expect(hitRuns("The garden in the Garden", ["garden"])).toEqual([
    { text: "The ", isMatch: false },
    { text: "garden", isMatch: true },
    { text: " in the ", isMatch: false },
    { text: "Garden", isMatch: true },
  ]);
  const marked = (text: string, word: string) =>
    hitRuns(text, [word]).flatMap(({ text, isMatch }) => (isMatch ? [text] : []));
  expect(marked("Ein Cafe\u0301, a café, ein CAFÉ", "cafe")).toEqual(["Café", "café", "CAFÉ"]);
  expect(marked("I don’t, on the İstanbul road", "don't")).toEqual(["don’t"]);
  // "abca" and "cab" overlap in "abcabc"; no letter may be lost or shown twice.
  expect(
    hitRuns("abcabc", ["abca", "cab"])
      .map((run) => run.text)
      .join(""),
  ).toBe("abcabc");
  const long = hitRuns(`${"x".repeat(500)} rose ${"y".repeat(500)}`, ["rose"]);
  expect(long.map((run) => run.text).join("").length).toBeLessThan(400);
  expect(long.map((run) => run.isMatch)).toEqual([false, true, false]);
  const textOf = (text: string) =>
    hitRuns(text, ["rose"])
      .map((run) => run.text)
      .join("");
  expect(textOf(`${"evening ".repeat(50)}rose${" morning".repeat(50)}`)).toMatch(/^…( evening)+ rose( morning)+…$/);
  // A rose takes two UTF-16 units. Shifting the text by one letter tries both parities, so a cut
  // through the middle of a pair would show in one of them.
  expect([0, 1].map((shift) => textOf(`${"x".repeat(shift)}${"🌹".repeat(200)}rose`).isWellFormed())).toEqual([
    true,
    true,
  ]);
  expect(hitRuns("", ["a"])).toEqual([]);
});
