/*
 * Checks that ordinary text stays whole and a very long word splits without losing anything.
 */
import { expect, test } from "vitest";
import { textNodes } from "./text-nodes.ts";

test("only a text with a very long word comes in pieces, which part no character from its marks", () => {
  const words = "every word of it can be read ".repeat(100);
  expect(textNodes(words)).toEqual([words]);
  const long = `${words}${"e\u0301🚲".repeat(1000)}`;
  const pieces = textNodes(long);
  expect(pieces.join("")).toBe(long);
  expect(textNodes("\t".repeat(1000))).toHaveLength(4);
  // A piece holds about 250 code points, but each 🚲 counts twice in `length`.
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThan(500);
  expect(pieces.filter((piece) => /^[\u0301\uDC00-\uDFFF]/.test(piece))).toEqual([]);
});
