import { useDeferredValue } from "react";
import type { RovingFocus } from "../../../common/controls/focus/roving-focus.ts";
import { isConversation, type RoomDrawing } from "../../../common/controls/room-drawing.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { conversationDot, conversationLine } from "./conversation-lines.ts";
import { type Inviting, RoomRow, type RoomRowProps } from "./room-row.tsx";
import { RowSpace } from "./row-frame.tsx";
import type { ListKind } from "./row-look.ts";

/** What the column hands to the rows of every list. Its functions stay the same from one drawing to the next. */
export interface ColumnContext
  extends Required<Pick<RoomRowProps, "avatars" | "onChoose" | "onMenu" | "onCloseDm" | "onLeaveGroup">> {
  readonly presence: Core["presence"];
  readonly onSettings: (roomId: RoomId) => void;
  readonly chosenRoom?: RoomId | undefined;
  /** The room whose menu is open. */
  readonly menuRoom?: RoomId | undefined;
}

/** The same with the one tab stop of the list in which the rows stand. */
export interface RowContext extends ColumnContext {
  readonly roving: Pick<RovingFocus, "stop" | "focused">;
}

interface RoomRowsProps {
  readonly rooms: readonly RoomSummary[];
  readonly list: ListKind;
  readonly context: RowContext;
  /** The rooms whose settings the reader may change. */
  readonly editable?: ReadonlySet<RoomId> | undefined;
  readonly inviting?: Inviting | undefined;
  readonly drawn?: RoomDrawing | undefined;
}

/** So many rows of a list are drawn at once, from its start and around the open room: more than any window shows. */
const AT_ONCE = 50;

/** The rows of rooms, in the order given. A long list draws those that may be in view first. */
export function RoomRows({ rooms, list, context, editable, inviting, drawn = "ByRoom" }: RoomRowsProps) {
  const { avatars, onChoose, onMenu, onSettings, onCloseDm, onLeaveGroup, chosenRoom, menuRoom, roving } = context;
  const people = useStore(context.presence);
  const drawnBefore = useDeferredValue(rooms.length, 0);
  const open = rooms.findIndex(({ roomId }) => roomId === chosenRoom);
  return rooms.map((room, index) => {
    const { roomId } = room;
    const asConversation = isConversation(room, drawn);
    if (index >= drawnBefore + AT_ONCE && (open < 0 || Math.abs(index - open) > AT_ONCE))
      return <RowSpace key={roomId} shape={asConversation ? "Conversation" : "Channel"} />;
    return (
      <RoomRow
        key={roomId}
        room={room}
        list={list}
        shape={asConversation ? "Conversation" : "Channel"}
        dot={asConversation ? conversationDot(room, people) : undefined}
        line={asConversation ? conversationLine(room, people) : undefined}
        selected={roomId === chosenRoom}
        menuOpen={roomId === menuRoom}
        tabStop={roomId === roving.stop}
        onFocused={roving.focused}
        onSettings={editable?.has(roomId) ? onSettings : undefined}
        inviting={inviting}
        avatars={avatars}
        onChoose={onChoose}
        onMenu={onMenu}
        onCloseDm={onCloseDm}
        onLeaveGroup={onLeaveGroup}
      />
    );
  });
}
