/*
 * Draws one row of the pinned card: the sender, the time, the text and, for media, just the file's
 * name. It holds no state of its own; jumping, following a link and unpinning go up through the
 * handlers it is given. Being memoised, it is skipped when the card renders again with identical
 * props, so the card should keep passing steady values.
 */
import { memo } from "react";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { MessageBoundary } from "../../common/controls/messages/message-boundary.tsx";
import { MessageText } from "../../common/controls/messages/message-text.tsx";
import { MessageTile } from "../../common/controls/messages/message-tile.tsx";
import type { SpoilerReveals } from "../../common/controls/messages/spoiler-reveals.ts";
import { SenderAvatar } from "../../common/controls/people/sender-avatar.tsx";
import { headerTime } from "../../common/controls/time-texts.ts";
import type { MessageItem } from "../../shared/core-port/messages.ts";
import styles from "./pinned-card.module.css";

const UNPIN = "Unpin";

interface PinnedTileProps {
  readonly item: MessageItem;
  /** Any time of the present day. */
  readonly today: number;
  /**
   * One object for all tiles of the card, which also serves the unpin question.
   */
  readonly reveals: SpoilerReveals;
  readonly onOpenLink: (address: string) => void;
  /**
   * Takes the whole item, since the card needs both its event id and its thread root to find the
   * place.
   */
  readonly onJump: (item: MessageItem) => void;
  /** Given to a reader who may change the room's pins. */
  readonly onUnpin: ((item: MessageItem, modifiers: { readonly shift: boolean }) => void) | undefined;
}

/** One pinned message. */
export const PinnedTile = memo(function PinnedTile(props: PinnedTileProps) {
  // An undefined `onUnpin` leaves the end of the tile without a button.
  const { item, today, reveals, onOpenLink, onJump, onUnpin } = props;
  // The timestamp may be undefined, and then the tile shows no time. It is compared with undefined
  // below, not tested for truth, so that 0 still counts as a time.
  const { senderName, timestampMs, media } = item;
  return (
    <MessageTile
      kind="Pinned"
      avatar={(className) => <SenderAvatar item={item} size="List" className={className} />}
      name={senderName}
      time={timestampMs === undefined ? undefined : headerTime(timestampMs, today)}
      onJump={() => onJump(item)}
      end={
        onUnpin && (
          <Tooltip text={UNPIN} placement="Above">
            <IconButton label={UNPIN} icon="X" onClick={({ shiftKey }) => onUnpin(item, { shift: shiftKey })} />
          </Tooltip>
        )
      }
    >
      <MessageBoundary content={item}>
        <MessageText item={item} reveals={reveals} faded={false} onOpenLink={onOpenLink} />
        {media && <p className={styles.file}>{media.filename}</p>}
      </MessageBoundary>
    </MessageTile>
  );
});
