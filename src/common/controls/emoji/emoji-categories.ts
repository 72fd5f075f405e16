/*
 * Gives every emoji category the title and icon that the picker's tabs and headings show. The
 * record is keyed by the whole category type, so a new category doesn't compile without an entry,
 * and lookups need no fallback.
 */
import type { EmojiCategory } from "../../../shared/core-port/emoji.ts";
import type { GlyphName } from "../glyphs/icons.ts";

interface CategoryLook {
  readonly title: string;
  readonly icon: GlyphName;
}

/** How each category of emoji is named and shown on its tab. */
export const CATEGORY_LOOKS: Readonly<Record<EmojiCategory, CategoryLook>> = {
  FrequentlyUsed: { title: "Frequently Used", icon: "Clock" },
  People: { title: "People", icon: "Smiley" },
  Nature: { title: "Nature", icon: "Leaf" },
  Food: { title: "Food", icon: "BowlSteam" },
  Activities: { title: "Activities", icon: "GameController" },
  Travel: { title: "Travel", icon: "Bicycle" },
  Objects: { title: "Objects", icon: "DeskLamp" },
  Symbols: { title: "Symbols", icon: "Heart" },
  Flags: { title: "Flags", icon: "Flag" },
};
