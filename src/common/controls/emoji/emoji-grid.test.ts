/*
 * Checks the picker's layout arithmetic without a page: where rows stand, where arrow keys lead,
 * how far the list scrolls and which rows are drawn. The expected numbers follow from nine
 * columns, rows of 40 px and headings of 32 px.
 */
import { describe, expect, test } from "vitest";
import {
  EMPTY_GRID,
  headingOffset,
  LIST_HEIGHT,
  resultsGrid,
  rowsNear,
  scrollShowing,
  sectionAt,
  sectionsGrid,
  steppedSelection,
} from "./emoji-grid.ts";

const emoji = (count: number) => Array.from({ length: count }, (_, index) => ({ emoji: "🙂", name: `emoji ${index}` }));

/**
 * Ten people fill a row of nine and a row of one; the nine of nature then take places 10 to 18.
 */
const grid = sectionsGrid([
  { category: "People", emoji: emoji(10) },
  { category: "Nature", emoji: emoji(9) },
]);

test("sections stand under their headings in rows of nine", () => {
  expect(grid.rows.map(({ kind, top }) => `${kind} ${top}`)).toEqual([
    "Heading 0",
    "Emoji 32",
    "Emoji 72",
    "Heading 112",
    "Emoji 144",
  ]);
  expect([grid.height, grid.emoji.length, headingOffset(grid, "Nature"), headingOffset(grid, "Flags")]).toEqual([
    184,
    19,
    112,
    undefined,
  ]);
});

describe("an arrow key", () => {
  // From 7, down meets a row with a single emoji and lands on it, at 9. From 14, in column 4, up
  // is cut short to 9 likewise.
  test.each([
    ["ArrowLeft", 0, 0],
    ["ArrowLeft", 9, 8],
    ["ArrowRight", 18, 18],
    ["ArrowDown", 7, 9],
    ["ArrowDown", 9, 10],
    ["ArrowDown", 12, 12],
    ["ArrowUp", 3, 3],
    ["ArrowUp", 14, 9],
    ["a", 3, undefined],
  ])("%s from %i leads to %s", (key, from, to) => {
    expect(steppedSelection(grid, from, key)).toBe(to);
  });

  test("leads nowhere in an empty grid", () => {
    expect(steppedSelection(EMPTY_GRID, 0, "ArrowRight")).toBe(0);
  });
});

describe("the list scrolls", () => {
  const long = sectionsGrid([{ category: "People", emoji: emoji(180) }]);

  // Emoji 90 stands in row 10, whose foot is at 472, so the list scrolls to 472 - 336 = 136. Emoji
  // 36 has its top at 192, under a heading that reaches to 232, hence 160.
  test.each([
    ["not for a row in view", 20, 0, 0],
    ["until a row below meets the view's foot", 90, 0, 32 + 11 * 40 - LIST_HEIGHT],
    ["not for a row that just clears the stuck heading", 45, 200, 200],
    ["until a row that the heading covers stands below it", 36, 200, 160],
    ["to the very top for the first row", 0, 100, 0],
  ])("%s", (_, index, from, to) => {
    expect(scrollShowing(long, index, from, LIST_HEIGHT, 32)).toBe(to);
  });
});

test("a place of the list belongs to the section whose rows stand there", () => {
  expect([-5, 0, 111, 112, 500].map((offset) => sectionAt(grid, offset))).toEqual([
    "People",
    "People",
    "People",
    "Nature",
    "Nature",
  ]);
  expect(sectionAt(resultsGrid(emoji(3)), 0)).toBeUndefined();
});

test("of 1,900 emoji no more than three view heights are drawn", () => {
  const all = sectionsGrid([{ category: "People", emoji: emoji(1900) }]);
  for (const scrollTop of [0, 1000, all.height - LIST_HEIGHT]) {
    const rows = rowsNear(all, scrollTop, LIST_HEIGHT);
    expect(rows.length).toBeLessThanOrEqual(Math.ceil((3 * LIST_HEIGHT) / 40) + 1);
    expect(rows.some(({ top }) => top <= scrollTop)).toBe(true);
  }
});
