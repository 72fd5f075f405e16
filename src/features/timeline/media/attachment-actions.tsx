/*
 * Draws a small card with one download button and passes the press to its owner; it holds no state
 * and loads nothing itself.
 */
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import styles from "./attachment-actions.module.css";

interface AttachmentActionsProps {
  readonly onDownload: () => void;
  /**
   * Joined to the card's own class, so that the owner can place it, as the file card does.
   */
  readonly className?: string | undefined;
}

/** The card at the corner of an attachment that the pointer rests on. */
export function AttachmentActions({ onDownload, className }: AttachmentActionsProps) {
  // The glyph carries no words, so aria-label names the button; keep it the same as the tooltip's
  // text.
  return (
    <div className={classNames(styles.card, className)}>
      <Tooltip text="Download" placement="Above">
        <button
          type="button"
          aria-label="Download"
          className={classNames(styles.button, ring.ring)}
          onClick={() => onDownload()}
        >
          <Glyph name="DownloadSimple" />
        </button>
      </Tooltip>
    </div>
  );
}
