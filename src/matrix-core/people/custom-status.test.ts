/*
 * Checks that a status reads the same from a presence line and from a profile field.
 */
import { expect, test } from "vitest";
import { statusOfField, statusOfLine } from "./custom-status.ts";

// The last line has 1 + 100 × 2 = 201 bytes, below the 256 allowed, so it isn't the byte limit
// that leaves nine marks.
test.each<[string, ReturnType<typeof statusOfLine>]>([
  ["🌱 at the\nsea ", { emoji: "🌱", text: "at the sea" }],
  ["🏴󠁧󠁢󠁳󠁣󠁴󠁿", { emoji: "🏴󠁧󠁢󠁳󠁣󠁴󠁿", text: "" }],
  ["⌨️ code", { emoji: "⌨️", text: "code" }],
  ["\u200B\u2060", undefined],
  ["\u202Eaes eht ta", { emoji: "", text: "aes eht ta" }],
  [`a${"\u0301".repeat(100)}`, { emoji: "", text: `a${"\u0301".repeat(9)}` }],
])("what somebody says of themselves in %j is drawn as one line, or not at all", (line, status) => {
  expect(statusOfLine(line)).toEqual(status);
  // A field keeps the emoji apart, so only a line without one can stand as its text unchanged.
  const field = status?.emoji ? status : { emoji: "", text: line };
  expect(statusOfField(field)).toEqual(status);
});
