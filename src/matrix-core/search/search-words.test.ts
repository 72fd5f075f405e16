import { expect, test } from "vitest";
import { hitRuns } from "./search-hit.ts";
import { searchQueryOf } from "./search-words.ts";

const none = { from: [], mentions: [], has: [], authorTypes: [] };
const day = (month: number, date: number) => new Date(2026, month - 1, date).getTime();

test.each([
  ["garden  party", "garden party", {}],
  ["from:ada FROM:@ben:b.org hello", "hello", { from: ["@ada:a.org", "@ben:b.org"] }],
  ["from:nobody mentions:ada", "from:nobody", { mentions: ["@ada:a.org"] }],
  ["has:image has:link has:cake authorType:bot", "has:cake", { has: ["Picture", "Link"], authorTypes: ["Bot"] }],
  ["pinned:true pinned:maybe", "pinned:maybe", { pinned: true }],
  ["on:2026-05-31", "", { fromMs: day(5, 31), untilMs: day(6, 1) }],
  ["after:2026-05-01 before:2026-05-10", "", { fromMs: day(5, 2), untilMs: day(5, 10) }],
  ["before:2026-02-30 https://a.b/c:d", "before:2026-02-30 https://a.b/c:d", {}],
])("%s", (text, words, filters) => {
  const personNamed = (name: string) => (name.startsWith("@") ? name : name === "ada" ? "@ada:a.org" : undefined);
  expect(searchQueryOf(text, personNamed)).toEqual({ words, filters: { ...none, ...filters } });
});

test("a hit shows what matched, and of a long text the part around it", () => {
  expect(hitRuns("The garden in the Garden", ["garden"])).toEqual([
    { text: "The ", isMatch: false },
    { text: "garden", isMatch: true },
    { text: " in the ", isMatch: false },
    { text: "Garden", isMatch: true },
  ]);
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
  expect([0, 1].map((shift) => textOf(`${"x".repeat(shift)}${"🌹".repeat(200)}rose`).isWellFormed())).toEqual([
    true,
    true,
  ]);
  expect(hitRuns("", ["a"])).toEqual([]);
});
