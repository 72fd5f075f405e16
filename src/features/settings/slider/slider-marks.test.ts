/*
 * Checks the slider's arithmetic without drawing anything: shares, rounding to the nearest mark,
 * and steps.
 */
import { expect, it } from "vitest";
import { markIndexOf, markShares, percentage, steppedMark } from "./slider-marks.ts";

const marksOf = (...values: readonly number[]) => values.map((value) => ({ value, label: String(value) }));

it("places marks by their values", () => {
  expect(markShares(marksOf(12, 14, 16, 20))).toEqual([0, 0.25, 0.5, 1]);
  expect(markShares(marksOf(5))).toEqual([0]);
  expect([0, 1 / 3, 1].map(percentage)).toEqual(["0%", "33.333%", "100%"]);
});

// 15 lies 1 from both 14 and 16, so the first wins, while 15.1 is nearer to 16. With no marks the
// search finds -1, which is raised to 0.
it.each([
  [[12, 14, 16, 20], 15, 1],
  [[12, 14, 16, 20], 15.1, 2],
  [[12, 14, 16, 20], 99, 3],
  [[], 4, 0],
] as const)("of the marks %j, stands for %d on number %d", (values, value, index) => {
  expect(markIndexOf(marksOf(...values), value)).toBe(index);
});

it("steps no further than the last mark", () => {
  expect([steppedMark(0, -1, 3), steppedMark(1, 1, 3), steppedMark(2, 1, 3), steppedMark(0, 1, 0)]).toEqual([
    0, 2, 2, 0,
  ]);
});
