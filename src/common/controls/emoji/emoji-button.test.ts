/*
 * Checks the pure functions behind the emoji button with small literal inputs: placing an emoji
 * into a text, choosing and stepping through faces, and turning a face's pixels into a mask. None
 * of them needs a page, and the random number is passed in, so each result is fixed.
 */
import { expect, test } from "vitest";
import { insertedAtCaret } from "./caret-insert.ts";
import { buttonFaces, nextFace } from "./emoji-faces.ts";
import { silhouetteMask } from "./silhouette.ts";

// Carets count UTF-16 units and 🙂 takes two, so "a🙂" puts the caret at 3. A selection over the
// whole text isn't replaced: the emoji goes behind it.
test.each([
  ["abc", { start: 1, end: 1 }, "a🙂bc", 3],
  ["abc", { start: 1, end: 2 }, "a🙂c", 3],
  ["abc", undefined, "abc🙂", 5],
  ["abc", { start: 0, end: 3 }, "abc🙂", 5],
])("an emoji goes into %j at %j", (text, selection, expected, caret) => {
  expect(insertedAtCaret(text, selection, "🙂")).toEqual({ text: expected, caret });
});

test("the faces are the people named so by a whole word", () => {
  const sections = [
    { category: "Nature", emoji: [{ emoji: "🐶", name: "dog face" }] },
    {
      category: "People",
      emoji: [
        { emoji: "😀", name: "grinning face" },
        { emoji: "🤦", name: "person facepalming" },
        { emoji: "😂", name: "face with tears of joy" },
      ],
    },
  ] as const;
  expect(buttonFaces(sections)).toEqual(["😀", "😂"]);
  expect(buttonFaces(sections.slice(0, 1))).toEqual([]);
});

test("a face follows another one, unless there is only one", () => {
  // Without "b" two faces are left, and floor(0.99 * 2) = 1 takes "c".
  expect(nextFace(["a", "b", "c"], "b", 0.99)).toBe("c");
  expect(nextFace(["a", "b", "c"], "a", 0)).toBe("b");
  expect(nextFace(["a"], "a", 0.5)).toBe("a");
  expect(nextFace([], "a", 0.5)).toBeUndefined();
});

test("a silhouette keeps the light body of a face and clears its dark features", () => {
  // Two RGBA pixels: the light one turns white but keeps its alpha of 200, the dark one gets alpha
  // 0.
  const mask = silhouetteMask([255, 220, 90, 200, 90, 60, 20, 255]);
  expect(mask && [...mask]).toEqual([255, 255, 255, 200, 255, 255, 255, 0]);
});

test("a face that is dark all over has no silhouette: its button would be empty", () => {
  expect(silhouetteMask(Array.from({ length: 16 }, () => [170, 40, 200, 255]).flat())).toBeUndefined();
});
