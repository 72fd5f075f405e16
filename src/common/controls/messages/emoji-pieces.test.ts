/*
 * Checks how a text is cut into emoji and plain stretches, when it counts as large emoji, and that
 * plain text never reaches the segmenter.
 */
import { describe, expect, test, vi } from "vitest";
import { emojiPieces, isJumboEmoji } from "./emoji-pieces.ts";

test.each<[string, string[]]>([
  ["", []],
  ["plain", ["plain"]],
  ["a👍b", ["a", "(👍)", "b"]],
  ["👍🏽👨‍👩‍👧 ok", ["(👍🏽)", "(👨‍👩‍👧)", " ok"]],
  ["🇨🇭1️⃣ 1 # ©", ["(🇨🇭)", "(1️⃣)", " 1 # ©"]],
  ["©️ ❤️ ❤", ["(©️)", " ", "(❤️)", " ❤"]],
])("%j splits at its emoji", (text, pieces) => {
  // Brackets mark the emoji pieces in the expected lists.
  expect(emojiPieces(text).map((piece) => (piece.emoji ? `(${piece.text})` : piece.text))).toEqual(pieces);
});

describe("large emoji", () => {
  test.each([
    ["👍", true],
    ["👍 \n 👍", true],
    ["", false],
    ["  ", false],
    ["👍a", false],
    ["1", false],
    // As the emoji picker gives it.
    ["👍\uFE0F ☕\uFE0F", true],
    ["👍".repeat(27), true],
    ["👍".repeat(28), false],
  ])("%j: %s", (text, expected) => {
    expect(isJumboEmoji(text)).toBe(expected);
  });
});

test("text without emoji is never read letter by letter", () => {
  // Set on the prototype, the spy also catches a segmenter that an earlier test has left cached.
  const segment = vi.spyOn(Intl.Segmenter.prototype, "segment");
  emojiPieces("Grüße, 2026: 日本語, naïve # * 3");
  isJumboEmoji("Grüße");
  expect(segment).not.toHaveBeenCalled();
  // Shows that the spy does notice a call.
  emojiPieces("👍");
  expect(segment).toHaveBeenCalled();
  segment.mockRestore();
});
