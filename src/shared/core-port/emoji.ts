export type EmojiCategory =
  "FrequentlyUsed" | "People" | "Nature" | "Food" | "Activities" | "Travel" | "Objects" | "Symbols" | "Flags";

export interface EmojiEntry {
  /** The emoji's characters, in the reader's skin tone. */
  readonly emoji: string;
  readonly name: string;
  /** Without colons. */
  readonly shortcode?: string;
}

export interface EmojiSection {
  readonly category: EmojiCategory;
  readonly emoji: readonly EmojiEntry[];
}

/** The lightest first, after the yellow of no tone. */
export const SKIN_TONES = ["Default", "Light", "MediumLight", "Medium", "MediumDark", "Dark"] as const;

export type SkinTone = (typeof SKIN_TONES)[number];

/**
 * An emoji without the mark that asks for its coloured form. Programs differ in whether they write that: to a reader both
 * are the same.
 */
export const bareEmoji = (emoji: string): string => emoji.replaceAll("\uFE0F", "");
