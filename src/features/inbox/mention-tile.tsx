/*
 * Draws one mention as a tile: the place in the head, then the quoted reply if there is one, then
 * the message with its sender and time. It holds no state; both ways to act on it go out through
 * `onJump` and `onRemove`. The whole tile leads to the message by way of a button laid over it,
 * while the small buttons in the head do the same jump or take the mention off.
 */
import { SecondaryIconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../common/controls/class-names.ts";
import type { GlyphName } from "../../common/controls/glyphs/icons.ts";
import { LineText } from "../../common/controls/messages/line-text.tsx";
import { ReplyQuote } from "../../common/controls/messages/reply-quote.tsx";
import { AVATAR_SIZES } from "../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../common/controls/people/face-picture.tsx";
import { PersonName } from "../../common/controls/people/person-name.tsx";
import { RoomPicture } from "../../common/controls/people/room-picture.tsx";
import { SenderAvatar } from "../../common/controls/people/sender-avatar.tsx";
import { isConversation, nameColouringIn } from "../../common/controls/room-drawing.ts";
import { headerTime } from "../../common/controls/time-texts.ts";
import type { SpaceSummary } from "../../shared/core-port/rooms.ts";
import { pathOf } from "./inbox-words.ts";
import styles from "./tiles.module.css";
import type { ShownMention } from "./use-mentions.ts";

interface MentionTileProps {
  readonly mention: ShownMention;
  /** The space on the rail that lists the room. */
  readonly space: SpaceSummary | undefined;
  /**
   * The moment against which the time of the message is worded. It comes from the list, so that
   * its tiles agree.
   */
  readonly now: number;
  readonly onJump: () => void;
  readonly onRemove: () => void;
}

/** A message that mentions the reader, under the place where it stands. A press anywhere on it leads there. */
export function MentionTile({ mention, space, now, onJump, onRemove }: MentionTileProps) {
  // `place` and `reply` may be missing, and their parts are then left out. Without a `space` the
  // room's own picture stands in the head.
  const { room, place, message, reply } = mention;
  // Worked out once from the room, so that the names in the quote and above the message are
  // coloured by the same rule.
  const colouring = nameColouringIn(room);
  // The covering button is for the pointer: it is hidden from assistive technology and skipped by
  // Tab, because Jump already offers the same there. The "#" is drawn only for rooms that are not
  // conversations, and is not read out.
  return (
    <li aria-label={room.displayName} className={classNames(styles.tile, styles.pressable)}>
      <button type="button" aria-hidden="true" tabIndex={-1} onClick={() => onJump()} className={styles.cover} />
      <div className={styles.head}>
        {space ? (
          <FacePicture face={space} size={AVATAR_SIZES.List} shape="Rail" />
        ) : (
          <RoomPicture room={room} size={AVATAR_SIZES.List} />
        )}
        <div className={styles.place}>
          <span className={styles.room}>
            {!isConversation(room) && (
              <span aria-hidden="true" className={styles.mark}>
                #
              </span>
            )}
            {room.displayName}
          </span>
          {place && <span className={styles.path}>{pathOf(place)}</span>}
        </div>
        <TileButton label="Jump" icon="ChatArrow" onClick={onJump} />
        <TileButton label="Remove" icon="Check" onClick={onRemove} />
      </div>
      <div className={styles.divider} />
      {reply && <ReplyQuote reply={reply} colouring={colouring} />}
      <div className={styles.message}>
        <SenderAvatar item={message} />
        <div className={styles.words}>
          <div className={styles.sender}>
            <PersonName
              name={message.senderName}
              paletteIndex={message.senderAvatarIndex}
              colouring={colouring}
              className={styles.name}
            />
            <time className={styles.time}>{headerTime(message.timestampMs, now)}</time>
          </div>
          <LineText line={message} flow="Wrapping" />
        </div>
      </div>
    </li>
  );
}

interface TileButtonProps {
  readonly label: string;
  readonly icon: GlyphName;
  readonly onClick: () => void;
}

/**
 * One label serves as tooltip and as name of the button. The click event is dropped, so `onClick`
 * runs without arguments.
 */
function TileButton({ label, icon, onClick }: TileButtonProps) {
  return (
    <Tooltip text={label} placement="Above">
      <SecondaryIconButton label={label} icon={icon} onClick={() => onClick()} className={styles.action} />
    </Tooltip>
  );
}
