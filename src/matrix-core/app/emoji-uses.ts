import { SKIN_TONES, type SkinTone } from "../../shared/core-port/emoji.ts";
import { Logger } from "../../shared/log.ts";
import type { AppDatabase, EmojiUse } from "./app-database.ts";

const log = new Logger("matrix-core/app/emoji-uses");

/** What stands in the quick bar and among the frequent ones before the reader has used any. */
const FIRST_FAVOURITES = ["👍️", "❤️", "😂", "🎉", "😮", "😢", "🙏", "🔥", "👀", "✅️", "🚀", "💯"];
/** After this time a use counts half. */
const HALF_LIFE_MS = 30 * 24 * 3_600_000;

/**
 * The frequently used emoji: how often the reader used which, whatever its skin tone. It needs nothing of the emoji book.
 */
export interface EmojiUses {
  /** The emoji used most of late, filled up with common ones. */
  favourites(count: number, tone: SkinTone): string[];
  /** Counts a use of an emoji, given without a tone. */
  add(emoji: string): void;
}

export function readEmojiUses(database: AppDatabase): EmojiUses {
  const uses = new Map(database.emojiUse.map((use) => [use.emoji, use]));
  const weight = ({ score, time }: EmojiUse): number => score * 2 ** ((time - Date.now()) / HALF_LIFE_MS);
  return {
    favourites(count, tone) {
      const used = [...uses.values()].sort((a, b) => weight(b) - weight(a)).map(({ emoji }) => emoji);
      return [...new Set([...used, ...FIRST_FAVOURITES])]
        .slice(0, Math.max(0, count))
        .map((emoji) => inTone(emoji, tone));
    },
    add(emoji) {
      const before = uses.get(emoji);
      const use = { emoji, score: (before ? weight(before) : 0) + 1, time: Date.now() };
      uses.set(emoji, use);
      try {
        database.keepEmojiUse(use);
      } catch (error) {
        log.debug("the use of an emoji could not be kept", { error });
      }
    },
  };
}

/** The emoji in a skin tone. Families have none, and hands that two people hold go without. */
export function inTone(emoji: string, tone: SkinTone): string {
  if (tone === "Default" || /👪|\u200D[👦👧🧒]/u.test(emoji)) return emoji;
  const mark = String.fromCodePoint(0x1f3fa + SKIN_TONES.indexOf(tone));
  return emoji.replace(/(?<!\u200D(?=🤝))(\p{Emoji_Modifier_Base})\uFE0F?/gu, `$1${mark}`);
}
