/*
 * Checks the arithmetic that turns the tops of headings and rows on the screen into scroll
 * positions. The tops are made up, so no page is needed.
 */
import { expect, test } from "vitest";
import { currentAt, landingPlace, placedHeadings, roomFor } from "./places.ts";

const subsections = ["a", "b", "c", "d"].map((id) => ({ id, title: id }));
/** As they stand on the screen while the pane is scrolled; "c" is not drawn. */
const tops = new Map([
  ["row of a", -250],
  ["a", -300],
  ["b", 100],
  ["row of b", 180],
  ["d", 700],
]);

test("places are counted from the first heading, wherever the pane is", () => {
  // The first drawn heading is at -300 and counts as 0, so "b" is at 100 + 300 = 400 and "d" at
  // 1000.
  const headings = placedHeadings(subsections, tops);
  expect(headings).toEqual([
    { id: "a", place: 0 },
    { id: "b", place: 400 },
    { id: "d", place: 1000 },
  ]);
  // With the tolerance of 0.5, position 399.5 just reaches "b" at 400 and 399 doesn't. Before the
  // first heading, the first one counts.
  expect([-5, 0, 399, 399.5, 5000].map((position) => currentAt(headings, position))).toEqual(["a", "a", "a", "b", "d"]);
  expect(currentAt([], 0)).toBeUndefined();
});

test.each([
  ["the topmost of what was found", ["row of b", "b", "c"], 400],
  ["a row", ["row of b"], 480],
  ["the top for what stands above the first heading", ["above"], 0],
  ["nowhere while nothing of it is drawn", ["c"], undefined],
])("a landing goes to %s", (_, anchors, place) => {
  // "above" would come to -400 + 300 = -100 and is held at 0.
  expect(landingPlace(subsections, new Map([...tops, ["above", -400]]), anchors)).toBe(place);
});

test("a section without headings lands its topmost row at the top", () => {
  const rows = new Map([
    ["first", 90],
    ["second", 150],
  ]);
  // Without headings the topmost row sets the line: 150 - 90 = 60.
  expect(landingPlace([], rows, ["first"])).toBe(0);
  expect(landingPlace([], rows, ["second"])).toBe(60);
});

test("the room under the content is as high as the last heading needs, and no higher", () => {
  // 1000 + 500 - 1200.4 is 299.6, rounded up so that the position can be reached.
  expect(roomFor({ needed: 1000, paneHeight: 500, contentHeight: 1200.4 })).toBe(300);
  expect(roomFor({ needed: 100, paneHeight: 500, contentHeight: 1200 })).toBe(0);
});
