/*
 * Serves an emoji picker in the gallery without a real core behind it, with emoji and shortcodes
 * from emojibase. The chosen skin tone is the one piece of state: the settings keeper writes it,
 * and sections and searches are built anew from it on each request.
 */
import emojiData from "emojibase-data/en/compact.json";
import shortcodes from "emojibase-data/en/shortcodes/github.json";
import type { EmojiRequests } from "../../common/controls/emoji/use-emoji-picker.ts";
import { openReaderSettings, type SettingsKeeper } from "../../common/core/settings/reader-settings-stores.ts";
import { CoreError } from "../../shared/core-error.ts";
import {
  type EmojiCategory,
  type EmojiEntry,
  type EmojiSection,
  SKIN_TONES,
  type SkinTone,
} from "../../shared/core-port/emoji.ts";

/**
 * The picker's order of categories, with the `group` numbers that each takes in. "People" joins
 * two groups, and emoji of a group not listed here, or of none, are left out.
 */
const GROUPS: readonly (readonly [EmojiCategory, readonly number[]])[] = [
  ["People", [0, 1]],
  ["Nature", [3]],
  ["Food", [4]],
  ["Activities", [6]],
  ["Travel", [5]],
  ["Objects", [7]],
  ["Symbols", [8]],
  ["Flags", [9]],
];

const codes: Readonly<Record<string, string | readonly string[]>> = shortcodes;

const wait = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * Answers an emoji picker from the real emoji. A search that begins with "slow" takes its time, one that holds
 * "fail" fails, and so does the tone "Dark"; the tone "MediumDark" can't be kept for the next start.
 */
export function galleryEmoji(): EmojiRequests {
  let tone: SkinTone = "Default";
  const sections = (): readonly EmojiSection[] => {
    const listed = GROUPS.map(([category, groups]) => ({
      category,
      emoji: emojiData.filter(({ group }) => group !== undefined && groups.includes(group)).map(entryOf),
    }));
    // The fourth and fifth emoji of each category stand in for frequent ones, up to 16 in all.
    return [{ category: "FrequentlyUsed", emoji: listed.flatMap(({ emoji }) => emoji.slice(3, 5)) }, ...listed];
  };
  const entryOf = ({ unicode, label, hexcode, skins }: (typeof emojiData)[number]): EmojiEntry => {
    // An entry may be one code, a list or absent. Flattening makes these one case: a list gives
    // its first code, and an absent entry gives undefined, which leaves `shortcode` out.
    const shortcode = [codes[hexcode] ?? []].flat()[0];
    // A tone at index 2 of SKIN_TONES takes `skins[1]`. Index 0 gives -1, which finds nothing, so
    // the plain emoji stays, as it does for one without skins.
    const toned = skins?.[SKIN_TONES.indexOf(tone) - 1]?.unicode ?? unicode;
    return { emoji: toned, name: label, ...(shortcode && { shortcode }) };
  };
  const keeper: Partial<SettingsKeeper> = {
    setting: async () => tone,
    setSetting: async (...[, next]) => {
      // Thrown before the assignment, so the earlier tone stays. The error for "MediumDark" comes
      // after it, so that tone applies although the call fails.
      if (next === "Dark") throw new Error("no such tone");
      tone = next as SkinTone;
      if (next === "MediumDark") throw new CoreError({ kind: "Store", message: "the disk is full" });
    },
  };
  return {
    ...openReaderSettings(keeper as SettingsKeeper),
    emojiSections: async () => sections(),
    searchEmoji: async (text) => {
      const words = text.trim().toLowerCase();
      if (words.startsWith("slow")) await wait(400);
      if (words.includes("fail")) throw new Error("no search");
      // The first section repeats emoji of the others, so it is skipped to keep a match from
      // showing twice. "slow" itself is searched as "dog", so that the late answer has results.
      return sections()
        .slice(1)
        .flatMap(({ emoji }) => emoji)
        .filter(({ name }) => name.includes(words.replace("slow", "dog")));
    },
  };
}
