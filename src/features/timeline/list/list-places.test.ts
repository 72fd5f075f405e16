/*
 * Checks the arithmetic of scroll places and the search for a row, on plain numbers without a
 * page.
 */
import { describe, expect, test, vi } from "vitest";
import { firstHolding } from "./row-geometry.ts";
import { editBoxScrollTop, middleScrollTop, openingScrollTop } from "./scroll-places.ts";

// The marker keeps 24 px above it: 500 gives 476. 10 would give -14 and is raised to 0, while 1200
// would give 1176 and is held at the end, 900.
test.each([
  ["without unread messages at the end", 900, undefined, 900],
  ["with the marker free of the bar over it", 900, 500, 476],
  ["at the top when the marker stands there", 900, 10, 0],
  ["never past the end", 900, 1200, 900],
])("a list opens %s", (_, end, marker, expected) => {
  expect(openingScrollTop(end, marker)).toBe(expected);
});

// In a view of 700, a row of 100 at 1000 leaves 600 free, half of it above: 1000 - 300 = 700.
test.each([
  ["in the middle", 1000, 100, 700],
  ["from its top when it is taller than the view", 1000, 800, 1000],
  ["at the top of the content", 50, 100, 0],
])("a row is shown %s", (_, top, height, expected) => {
  expect(middleScrollTop(top, height, 700)).toBe(expected);
});

// The view is 600 high. A bottom at 626 asks for a move of 50, which leaves 24 px below the box,
// but a top at 30 limits it to 30.
test.each([
  ["in view", 100, 200, 0],
  ["50 px too low, its top 30 px into the view", 30, 626, 30],
  ["50 px too low with room above it", 200, 626, 50],
  ["above the view", -40, 60, -40],
])("an edit box %s", (_, top, bottom, moved) => {
  expect(editBoxScrollTop(1000, top, bottom, 600) - 1000).toBe(moved);
});

describe("looking for a row near another", () => {
  // An answer of 500 equals the count and means that no row holds. Starts of -3 and 800 lie
  // outside the list.
  test.each([0, 1, 6, 250, 499, 500])("finds the first that holds at %i, from anywhere", (answer) => {
    for (const start of [-3, 0, 5, 249, 499, 800]) {
      expect(firstHolding(500, start, (index) => index >= answer)).toBe(answer);
    }
  });

  test("tries no more of them in a longer list", () => {
    const tries = (count: number): number => {
      // The answer is three rows past the start whatever the count.
      const holds = vi.fn((index: number) => index >= count - 30);
      firstHolding(count, count - 33, holds);
      return holds.mock.calls.length;
    };
    expect(tries(50_000)).toBe(tries(500));
  });

  test("finds nothing in an empty list", () => {
    expect(firstHolding(0, 0, () => true)).toBe(0);
  });
});
