/*
 * Draws a room's row by turning its record into the parts that the shared frame takes: picture or
 * hash, look, words for assistive technology, badge, pin and buttons. The look and the end mark
 * come from the row-look functions, and the callbacks are bound to the room here. The row's one
 * piece of state counts pointer entries, which feeds the hook that decides on the invite button.
 */
import { memo, useState } from "react";
import type { TargetBox } from "../../../common/controls/cards/placing.ts";
import { rovingItemProps } from "../../../common/controls/focus/roving-focus.ts";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { CountBadge, mentionsText, shownCount } from "../../../common/controls/marks/marks.tsx";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { DOT_WORDS } from "../../../common/controls/people/own-status.ts";
import type { WindowPoint } from "../../../common/controls/people/profile-host.ts";
import { RoomPicture } from "../../../common/controls/people/room-picture.tsx";
import type { StatusPresence } from "../../../common/controls/people/status-dot.tsx";
import { useInviteRight } from "../../../common/controls/room-menus/room-rights.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import styles from "./room-row.module.css";
import { RowFrame, RowHash, type RowShape } from "./row-frame.tsx";
import { crossOf, type ListKind, rowEndMarkOf, rowLookOf } from "./row-look.ts";

/** How a list's rows offer to invite to their rooms. */
export interface Inviting {
  readonly core: Pick<Core, "roomCapabilities">;
  readonly onInvite: (room: RoomSummary) => void;
}

/**
 * The component is memoised, and memo compares props shallowly. The callbacks therefore take the
 * room or its id, so that one function can serve all rows; a new closure for each drawing would
 * draw each row again.
 */
export interface RoomRowProps {
  readonly room: RoomSummary;
  readonly selected: boolean;
  readonly menuOpen: boolean;
  readonly shape: RowShape;
  readonly dot?: StatusPresence | undefined;
  readonly line?: string | undefined;
  readonly onChoose: (roomId: RoomId) => void;
  readonly onMenu: (room: RoomSummary, point: WindowPoint, row: TargetBox) => void;
  /**
   * Left out, the row has no settings button.
   */
  readonly onSettings?: ((roomId: RoomId) => void) | undefined;
  readonly inviting?: Inviting | undefined;
  readonly list: ListKind;
  readonly onCloseDm: (room: RoomSummary) => void;
  readonly onLeaveGroup: (room: RoomSummary) => void;
  readonly tabStop: boolean;
  readonly onFocused: (key: string) => void;
  readonly number: number | undefined;
  readonly count: number | undefined;
}

/** A room in a channel list. It is drawn again only when something that it shows has changed. */
export const RoomRow = memo(function RoomRow(props: RoomRowProps) {
  const { room, selected, menuOpen, shape, line, onChoose, onMenu, onSettings, inviting, list } = props;
  const { roomId, displayName } = room;
  const [entries, setEntries] = useState(0);
  // The last argument changes when the pointer enters or the row becomes selected: after two
  // entries it is 2, and 3 once selected. Entries are counted only where inviting is given.
  const mayInvite = useInviteRight(inviting?.core, roomId, entries + Number(selected));
  // One value decides both pin and cross, so a row can't have both: for "Pin" crossOf gives
  // undefined, and for the two crosses isPinned is false.
  const endMark = rowEndMarkOf(room, list);
  // Undefined means no badge. The children below are then false unless the room is pinned, and the
  // frame leaves out its marks element.
  const mentions = shownCount(room.unreadMentions);
  const isPinned = endMark === "Pin";
  return (
    <RowFrame
      name={displayName}
      state={stateOf(props, isPinned)}
      look={rowLookOf(room, selected)}
      menuOpen={menuOpen}
      shape={shape}
      line={line}
      icon={
        shape === "Conversation" ? (
          <ConversationAvatar room={room} dot={props.dot} />
        ) : (
          <RowHash locked={room.isPrivate} />
        )
      }
      onClick={() => onChoose(roomId)}
      onMenu={(point, row) => onMenu(room, point, row)}
      roving={rovingItemProps(roomId, props.tabStop, props.onFocused)}
      onSettings={onSettings && (() => onSettings(roomId))}
      onInvite={inviting && mayInvite ? () => inviting.onInvite(room) : undefined}
      cross={crossOf(endMark, room, props.onCloseDm, props.onLeaveGroup)}
      onPointerEnter={inviting && (() => setEntries((count) => count + 1))}
      number={props.number}
      count={props.count}
    >
      {(mentions !== undefined || isPinned) && (
        <>
          {mentions !== undefined && <CountBadge count={mentions} kind="Row" />}
          {isPinned && <PinMark />}
        </>
      )}
    </RowFrame>
  );
});

/** What a row shows beside its name, in words; nothing for a room that shows no more. */
function stateOf({ room, dot, line }: Pick<RoomRowProps, "room" | "dot" | "line">, isPinned: boolean) {
  // Muted silences unread but not mentions: a muted, unread room with two mentions gives "Muted"
  // followed by the words for the mentions.
  const { isMuted, isUnread, unreadMentions } = room;
  const words = [
    isMuted && "Muted",
    isUnread && !isMuted && "Unread",
    unreadMentions > 0 && mentionsText(unreadMentions),
    dot && DOT_WORDS[dot],
    line,
    isPinned && "Pinned",
  ];
  // The filter drops false, undefined and empty words. With none left the join is an empty string,
  // which becomes undefined so that the button gets no description at all.
  return words.filter(Boolean).join(", ") || undefined;
}

function ConversationAvatar({ room, dot }: Pick<RoomRowProps, "room" | "dot">) {
  return (
    <RoomPicture
      room={room}
      size={AVATAR_SIZES.List}
      statusDot={dot && { presence: dot, size: "Small" }}
      className={styles.avatar}
    />
  );
}

function PinMark() {
  return (
    <span data-mark="Pinned" className={styles.pin}>
      <Glyph name="PushPin" />
    </span>
  );
}
