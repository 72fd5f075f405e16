/*
 * Compares the tone rule and the built-in favourites with the whole emoji data set, which the code
 * under test does not load itself.
 */
import type { Emoji } from "emojibase";
import data from "emojibase-data/en/data.json" with { type: "json" };
import { expect, test } from "vitest";
import { SKIN_TONES } from "../../shared/core-port/emoji.ts";
import { inTone, readEmojiUses } from "./emoji-uses.ts";

/**
 * Without "Default", index 0 is the data's tone 1.
 */
const TONES = SKIN_TONES.slice(1);

test("every emoji takes the skin tones that it has, and no other", () => {
  const wrong = (data as Emoji[]).filter(({ emoji, group, skins = [] }) => {
    if (group === undefined) return false;
    // An emoji without a variant in that tone is expected back unchanged.
    const known = TONES.map((_, index) => skins.find(({ tone }) => tone === index + 1)?.emoji ?? emoji);
    return String(TONES.map((tone) => inTone(emoji, tone))) !== String(known);
  });
  expect(wrong.map(({ label }) => label)).toEqual([]);
});

test("the first favourites are written as in the emoji data, so that a reaction meets those of others", () => {
  const known = new Set((data as Emoji[]).map(({ emoji }) => emoji));
  // With no uses stored, only the built-in favourites come back.
  const uses = readEmojiUses({ emojiUse: [], keepEmojiUse() {} } as never);
  expect(uses.favourites(12, "Default").filter((emoji) => !known.has(emoji))).toEqual([]);
});
