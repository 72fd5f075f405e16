/*
 * Draws the round button that closes the settings, followed by a cap for the Escape key. A press
 * calls onClose; the key itself is not listened for here, so whoever uses this has to handle it.
 */
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../common/controls/class-names.ts";
import ring from "../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import { KeyCapRow } from "../../common/controls/shortcuts/key-cap-row.tsx";
import styles from "./round-close.module.css";

/**
 * Serves as tooltip and as accessible name, which keeps the two alike. Because it names the key,
 * the cap can be hidden from screen readers.
 */
const WORDS = "Close (Escape)";

interface RoundCloseProps {
  readonly onClose: () => void;
  readonly className?: string | undefined;
}

/** Closes settings that fill the window, and tells the key that does so too. */
export function RoundClose({ onClose, className }: RoundCloseProps) {
  return (
    <div className={classNames(styles.close, className)}>
      <Tooltip text={WORDS} placement="Above">
        <button
          type="button"
          aria-label={WORDS}
          onClick={() => onClose()}
          className={classNames(styles.button, ring.ring)}
        >
          <Glyph name="X" />
        </button>
      </Tooltip>
      <div aria-hidden="true">
        <KeyCapRow caps={["ESC"]} size="Compact" />
      </div>
    </div>
  );
}
