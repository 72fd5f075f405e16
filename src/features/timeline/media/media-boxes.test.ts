/*
 * Checks pictureBox with sizes that are too large, small, missing or absurd; for the thread, the
 * width of 38 is its height of 300 divided by 8, and rounded.
 */
import { expect, test } from "vitest";
import { pictureBox } from "./media-boxes.ts";

test.each([
  ["a large one as it fits", { width: 4000, height: 2000 }, [400, 200]],
  ["a small one as it is", { width: 20, height: 10 }, [20, 10]],
  ["one that tells no size in the whole bound", {}, [400, 300]],
  ["one that claims to be a thread so that it can be seen", { width: 10, height: 9000 }, [38, 300]],
  ["one that claims to be a line too", { width: 1e9, height: 1 }, [400, 50]],
])("a picture is drawn %s: %j", (_, told, [width, height]) => {
  expect(pictureBox({ kind: "Image", ...told })).toEqual({ width, height });
});
