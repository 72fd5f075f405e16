/*
 * Draws the frame of a link card: a bar in the page's theme colour, the texts the preview has,
 * whatever children the caller adds, and a remove button where removal is offered. It keeps no
 * state; both kinds of card, with and without a picture, pass in the preview and the handlers.
 */
import type { ReactNode } from "react";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { WebLink } from "../../../common/controls/links/web-link.tsx";
import type { LinkPreview } from "../../../shared/core-port/reading.ts";
import { cardTitle } from "./card-title.ts";
import styles from "./link-card.module.css";

interface CardFrameProps {
  readonly preview: LinkPreview;
  /**
   * False sets `hidden` on the group but still renders the children, so they stay mounted while
   * out of sight.
   */
  readonly isShown: boolean;
  /**
   * Goes to the title's link only; a preview without a title gives the frame nothing to open.
   */
  readonly onOpen: (address: string) => void;
  /** Absent for a reader who may not remove the card. */
  readonly onRemove: ((isShiftHeld: boolean) => void) | undefined;
  readonly children?: ReactNode;
}

/** What a linked page says of itself, and the way there. */
export function CardFrame({ preview, isShown, onOpen, onRemove, children }: CardFrameProps) {
  // A text that is absent or empty gets no element, so it leaves no blank line.
  const { url, siteName, author, title, description, themeColour } = preview;
  return (
    <div
      role="group"
      aria-label="Link preview"
      hidden={!isShown}
      className={classNames(styles.card, onRemove && styles.removable)}
    >
      <div className={styles.bar} style={{ backgroundColor: themeColour }} />
      <div className={styles.body}>
        {siteName && <p className={styles.site}>{siteName}</p>}
        {author && <p className={styles.author}>{author}</p>}
        {title && (
          <WebLink address={url} onOpen={onOpen} className={classNames(styles.title, ring.ring)}>
            {cardTitle(title)}
          </WebLink>
        )}
        {description && <p className={styles.description}>{description}</p>}
        {children}
      </div>
      {onRemove && (
        <div className={styles.remove}>
          <Tooltip text="Remove Embeds" placement="Above">
            <IconButton label="Remove Embeds" icon="XRegular" onClick={({ shiftKey }) => onRemove(shiftKey)} />
          </Tooltip>
        </div>
      )}
    </div>
  );
}
