/*
 * Draws one entry of a settings navigation on top of RowButton: a glyph where one is given, the
 * title, and a second glyph after it. Which page is selected is the owner's state; a press only
 * reports through `onChoose`.
 */
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import type { GlyphName } from "../glyphs/icons.ts";
import { RowButton } from "./row-button.tsx";
import styles from "./settings-nav-entry.module.css";

interface SettingsNavEntryProps {
  readonly title: string;
  readonly icon?: GlyphName | undefined;
  readonly endIcon?: GlyphName | undefined;
  readonly danger?: boolean | undefined;
  /** "Card" for settings on a card, "Filling" for those that fill the window. */
  readonly size?: "Card" | "Filling" | undefined;
  readonly selected: boolean;
  readonly onChoose: () => void;
}

/** A page in the navigation of settings. */
export function SettingsNavEntry({
  title,
  icon,
  endIcon,
  danger = false,
  size = "Filling",
  selected,
  onChoose,
}: SettingsNavEntryProps) {
  // No `checked` is passed, so RowButton marks the selected entry with aria-current "page" and
  // does not turn it into a check box.
  return (
    <RowButton
      selected={selected}
      onClick={onChoose}
      className={classNames(styles.entry, size === "Card" ? styles.card : styles.filling, danger && styles.danger)}
    >
      {icon && <Glyph name={icon} className={styles.icon} />}
      <span className={styles.title}>{title}</span>
      {endIcon && <Glyph name={endIcon} className={styles.end} />}
    </RowButton>
  );
}
