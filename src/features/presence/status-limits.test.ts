/*
 * Checks that limits are measured in trimmed UTF-8 bytes and that blanks save nothing.
 */
import { expect, test } from "vitest";
import { savedStatusOf, statusLimitsOf } from "./status-limits.ts";

const limits = { textBytes: 8, emojiBytes: 4 };

// Four accented letters of 2 bytes and a digit make 9. The seedling takes 4 bytes, the joined
// farmer 4 + 3 + 4 = 11.
test.each([
  ["blanks round the text don't count", "  12345678  ", "", undefined, false],
  ["a letter with an accent counts twice", "éééé1", "", "9 / 8", true],
  ["an emoji may have its limit", "", " 🌱 ", undefined, false],
  ["a longer one may not", "", "👩‍🌾", undefined, true],
])("%s", (_, text, emoji, count, overLimits) => {
  expect(statusLimitsOf({ text, emoji }, limits)).toMatchObject({ count, overLimits });
});

test("blanks are no status", () => {
  expect(savedStatusOf({ emoji: " ", text: "  " })).toBeUndefined();
  expect(savedStatusOf({ emoji: "", text: " away " })).toEqual({ emoji: "", text: "away" });
});
