/*
 * Shows a row of format buttons beside the selected text. The place comes ready measured in
 * `selection`; `formattingBarPlace` turns it into the bar's left edge, side, height and pointer on
 * each render. A click travels from a button through `onFormat` to the owner, and nothing is kept
 * here.
 */
import { FOCUS_AWAY } from "../buttons/focus-away.ts";
import { IconButton } from "../buttons/icon-button.tsx";
import type { GlyphName } from "../glyphs/icons.ts";
import type { FormatKind } from "./apply-format.ts";
import styles from "./formatting-bar.module.css";
import { FORMATTING_BAR_WIDTH, formattingBarPlace, type SelectionPlace } from "./formatting-bar-place.ts";

interface Format {
  readonly kind: FormatKind;
  readonly icon: GlyphName;
}

const STYLES: readonly Format[] = [
  { kind: "Bold", icon: "TextB" },
  { kind: "Italic", icon: "TextItalic" },
  { kind: "Underline", icon: "TextUnderline" },
  { kind: "Strikethrough", icon: "TextStrikethrough" },
];
/**
 * `FORMATTING_BAR_WIDTH` counts seven buttons, these three and the four in `STYLES`, so a format
 * added or removed must change it too.
 */
const BLOCKS: readonly Format[] = [
  { kind: "Quote", icon: "Quotes" },
  { kind: "Code", icon: "CodeSimple" },
  { kind: "Spoiler", icon: "Eye" },
];

interface FormattingBarProps {
  readonly selection: SelectionPlace;
  readonly hostWidth: number;
  readonly onFormat: (format: FormatKind) => void;
}

/** Formats the selected text. It stands by the text and leaves the focus and the selection alone. */
export function FormattingBar({ selection, hostWidth, onFormat }: FormattingBarProps) {
  // The same width goes into the sum and the style, or the pointer would miss the text. With a
  // host 400 wide and one line centred at 50, the bar of 243 stops at left 0 and the pointer
  // stands at 50.
  const { left, side, tip, pointer } = formattingBarPlace(selection, FORMATTING_BAR_WIDTH, hostWidth);
  const buttons = (formats: readonly Format[]) =>
    formats.map((format) => <FormatButton key={format.kind} {...format} onFormat={onFormat} />);
  return (
    <div
      role="toolbar"
      aria-label="Formatting"
      className={styles.bar}
      data-side={side}
      style={{ left, top: tip, width: FORMATTING_BAR_WIDTH }}
      onMouseDown={FOCUS_AWAY.onMouseDown}
    >
      <div className={styles.card}>
        {buttons(STYLES)}
        <div className={styles.separator} />
        {buttons(BLOCKS)}
      </div>
      <div className={styles.pointer} style={{ left: pointer }} />
    </div>
  );
}

interface FormatButtonProps extends Format {
  readonly onFormat: (format: FormatKind) => void;
}

function FormatButton({ kind, icon, onFormat }: FormatButtonProps) {
  return (
    <IconButton label={kind} icon={icon} keepsFocusAway className={styles.button} onClick={() => onFormat(kind)} />
  );
}
