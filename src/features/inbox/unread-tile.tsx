/*
 * Draws one unread room as a tile, with its name and a marking button above the latest line. It
 * holds no state and leaves opening and marking to its caller. The button over the tile does the
 * opening, and the marking button in the head is a separate control, so the two actions stay
 * apart.
 */
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../common/controls/class-names.ts";
import ring from "../../common/controls/focus/focus-ring.module.css";
import { LineText } from "../../common/controls/messages/line-text.tsx";
import { AVATAR_SIZES } from "../../common/controls/people/face-geometry.ts";
import { RoomPicture } from "../../common/controls/people/room-picture.tsx";
import { SenderAvatar } from "../../common/controls/people/sender-avatar.tsx";
import { isConversation } from "../../common/controls/room-drawing.ts";
import { headerTime } from "../../common/controls/time-texts.ts";
import type { OnPage } from "../../common/core/page-records.ts";
import type { UnreadRoom } from "../../shared/core-port/rooms.ts";
import styles from "./tiles.module.css";

/**
 * Both the tooltip and the name of the button, which keeps the two from drifting apart.
 */
const MARK_AS_READ = "Mark as read";

interface UnreadTileProps {
  /**
   * `latest` can arrive after the room itself. The row for it is drawn even while it is empty, so
   * that the tiles below do not move when the line comes.
   */
  readonly unread: OnPage<UnreadRoom>;
  readonly now: number;
  readonly onOpen: () => void;
  readonly onMarkRead: () => void;
}

/** A room with something unread. Its whole tile opens it. */
export function UnreadTile({ unread: { room, latest }, now, onOpen, onMarkRead }: UnreadTileProps) {
  const { displayName } = room;
  // The covering button can be reached by keyboard and carries the room's name, since no other
  // control here opens the room. The visible name and the "#" are therefore hidden from assistive
  // technology. A conversation shows its picture where other rooms have the "#".
  return (
    <li aria-label={displayName} className={classNames(styles.tile, styles.pressable)}>
      <button
        type="button"
        aria-label={displayName}
        onClick={() => onOpen()}
        className={classNames(ring.ring, styles.cover)}
      />
      <div className={styles.head}>
        {isConversation(room) ? (
          <RoomPicture room={room} size={AVATAR_SIZES.Compact} />
        ) : (
          <span aria-hidden="true" className={styles.hash}>
            #
          </span>
        )}
        {/* The button over the tile says it. */}
        <span aria-hidden="true" className={styles.name}>
          {displayName}
        </span>
        <Tooltip text={MARK_AS_READ} placement="Above">
          <IconButton label={MARK_AS_READ} icon="Check" onClick={() => onMarkRead()} className={styles.action} />
        </Tooltip>
      </div>
      <div className={classNames(styles.message, styles.latest)}>
        {latest && (
          <>
            <SenderAvatar item={latest} size="List" />
            <div className={styles.words}>
              <div className={styles.sender}>
                <span className={styles.name}>{latest.senderName}</span>
                <time className={styles.time}>{headerTime(latest.timestampMs, now)}</time>
              </div>
              <LineText line={latest} flow="OneLine" />
            </div>
          </>
        )}
      </div>
    </li>
  );
}
