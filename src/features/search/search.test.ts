import { describe, expect, it } from "vitest";
import type { SearchQuery } from "../../shared/core-port/reading.ts";
import { member } from "../../testing/records.ts";
import { parsedField, withChip, withoutTypedWord } from "./field/field-value.ts";
import { chipFace, chipOfWord, chipWord, type SearchChip } from "./field/search-chips.ts";
import { suggestionsOf } from "./field/suggestions.ts";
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
const query = (words: string, filters: Partial<SearchQuery["filters"]> = {}): SearchQuery => ({
  ...{ words, filters: { from: [], mentions: [], has: [], authorTypes: [], ...filters } },
});

describe("the parts of an entered field", () => {
  const value = { text: " tea  has:file tea", chips: [fromAda, hasLink] };

  it("tells free words from filters, also where a word stands twice", () => {
    expect(parsedField(value, "tea tea")).toEqual({ chips: [fromAda, hasLink], filterWords: ["has:file"] });
  });
  it("turns a chip back into text whose word the core takes for a free one", () => {
    expect(parsedField(value, "has:link tea tea").chips).toEqual([fromAda]);
  });
});

it.each([
  ["FROM:ada", query("", { from: [ada.userId] }), `from:${ada.userId}`],
  ["from:nobody", query("from:nobody"), undefined],
  ["Has:image", query("", { has: ["Picture"] }), "has:picture"],
  ["On:2026-1-5", query("", { fromMs: 1 }), "on:2026-1-5"],
  ["AUTHORTYPE:Bot", query("", { authorTypes: ["Bot"] }), "authorType:bot"],
  ["pinned:False", query("", { pinned: false }), "pinned:false"],
  ["constructor:x", query(""), undefined],
])("makes of the typed word %s the chip that it means", (word, parsed, made) => {
  const chip = chipOfWord(word, parsed);
  expect(chip && chipWord(chip)).toBe(made);
});

it("shows a person by name once they are known, and holds no filter twice", () => {
  expect([chipFace(fromAda, []).value, chipFace(fromAda, [ada]).value]).toEqual([ada.userId, "Ada Lovelace"]);
  const held = withChip({ text: "tea from:ad", chips: [fromAda] }, fromAda, withoutTypedWord("tea from:ad"));
  expect(held).toEqual({ text: "tea", chips: [fromAda] });
});

it.each([
  ["", "Filters"],
  ["  ", "Filters"],
  ["tea", undefined],
  ["tea FROM:love", "People"],
  ["from:nobody", undefined],
  ["from:ada ", undefined],
  ["wherefrom:ada", undefined],
  ["has:", "Link File Picture Video"],
  ["has:pi", "Picture"],
  ["has:x", undefined],
])("offers for the text %j: %s", (text, offered) => {
  const found = suggestionsOf(text, [ada]);
  expect(found?.kind === "Contents" ? found.contents.join(" ") : found?.kind).toBe(offered);
});

it("keeps every filter on the way through the dialogue", () => {
  const chips: SearchChip[] = [
    ...[{ kind: "Pinned", pinned: true } as const, { kind: "Day", key: "on", day: "2026-01-05" } as const],
    ...[hasLink, { ...fromAda, key: "mentions" } as const, fromAda, { kind: "Pinned", pinned: false } as const],
  ];
  expect(sectionWords(sectionsOfChips(chips))).toEqual([
    ...[`from:${ada.userId}`, "has:link", `mentions:${ada.userId}`, "on:2026-01-05", "pinned:false"],
  ]);
});

it("begins each new date with a kind that there is not yet", () => {
  const three = withDateAdded(withDateAdded(withDateAdded(NO_FILTERS)));
  expect(withDateAdded(three).dates.map(({ key, kind }) => `${key} ${kind}`)).toEqual([
    ...["0 before", "1 after", "2 on", "3 before"],
  ]);
  expect(withDateAdded(withDateRemoved(three, 1)).dates.at(-1)).toEqual({ key: 3, kind: "after", day: "" });
});
