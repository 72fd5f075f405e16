/*
 * Draws the given categories as a vertical list of icon tabs and reports the one clicked. It holds
 * no state: the lit tab follows from `current`, so no tab is lit while a search is shown, and a
 * click lights one only once the owner passes the new category back.
 */
import type { EmojiCategory } from "../../../shared/core-port/emoji.ts";
import { FOCUS_AWAY } from "../buttons/focus-away.ts";
import { Tooltip } from "../cards/tooltip.tsx";
import { Glyph } from "../glyphs/glyph.tsx";
import { CATEGORY_LOOKS } from "./emoji-categories.ts";
import styles from "./emoji-picker-tabs.module.css";

interface EmojiPickerTabsProps {
  /**
   * Drawn in the order given; each category may occur once, since it serves as the key.
   */
  readonly categories: readonly EmojiCategory[];
  /** The category that the list shows; none while it shows what a search found. */
  readonly current: EmojiCategory | undefined;
  readonly onChoose: (category: EmojiCategory) => void;
}

/** The column of categories beside the picker's list. */
export function EmojiPickerTabs({ categories, current, onChoose }: EmojiPickerTabsProps) {
  return (
    <div role="tablist" aria-label="Emoji categories" aria-orientation="vertical" className={styles.tabs}>
      {categories.map((category) => {
        // The tab shows an icon alone, so the title serves as both tooltip and accessible name.
        const { title, icon } = CATEGORY_LOOKS[category];
        return (
          <Tooltip key={category} text={title} placement="Right">
            <button
              {...FOCUS_AWAY}
              type="button"
              role="tab"
              aria-label={title}
              aria-selected={category === current}
              className={styles.tab}
              onClick={() => onChoose(category)}
            >
              <span className={styles.pill} />
              <span className={styles.icon}>
                <Glyph name={icon} />
              </span>
            </button>
          </Tooltip>
        );
      })}
    </div>
  );
}
