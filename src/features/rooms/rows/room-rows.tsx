import { Fragment, type ReactElement, type RefObject, useRef } from "react";
import type { RovingFocus } from "../../../common/controls/focus/roving-focus.ts";
import { isConversation, type RoomDrawing } from "../../../common/controls/room-drawing.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { ChosenPlace } from "../../../common/core/places/open-room.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { conversationDot, conversationLine } from "./conversation-lines.ts";
import { type Inviting, RoomRow, type RoomRowProps } from "./room-row.tsx";
import styles from "./room-rows.module.css";
import { RowSamples, type RowShape } from "./row-frame.tsx";
import type { ListKind } from "./row-look.ts";
import { useLongList } from "./use-long-list.ts";

/** What the column hands to the rows of every list. Its functions stay the same from one drawing to the next. */
export interface ColumnContext
  extends Required<Pick<RoomRowProps, "onChoose" | "onMenu" | "onCloseDm" | "onLeaveGroup">> {
  readonly presence: Core["presence"];
  readonly onSettings: (roomId: RoomId) => void;
  readonly chosen?: ChosenPlace | undefined;
  /** The room whose menu is open. */
  readonly menuRoom?: RoomId | undefined;
  /** The element that scrolls the lists. */
  readonly scroller: RefObject<HTMLElement | null>;
}

/** What the column hands to the rows of one list, with the one tab stop of that list. */
export interface RowContext extends ColumnContext {
  readonly roving: Pick<RovingFocus, "stop" | "focused">;
}

/** A row of another kind. It is told its place in the list as every row is. */
interface FurtherRow {
  /** Its key among the items that take the focus. */
  readonly key: string;
  readonly draw: (place: Pick<RoomRowProps, "number" | "count">) => ReactElement;
}

interface RoomRowsProps {
  readonly name: string;
  readonly rooms: readonly RoomSummary[];
  readonly list: ListKind;
  readonly context: RowContext;
  /** The rooms whose settings the reader may change. */
  readonly editable?: ReadonlySet<RoomId> | undefined;
  readonly inviting?: Inviting | undefined;
  readonly drawn?: RoomDrawing | undefined;
  /** The rows below those of the rooms, as high as a channel's. */
  readonly further?: readonly FurtherRow[];
}

/** A list of rooms, in the order given. Of a long one the rows near the view are drawn, the open room's and the tab stop. */
export function RoomRows({
  name,
  rooms,
  list,
  context,
  editable,
  inviting,
  drawn = "ByRoom",
  further = [],
}: RoomRowsProps) {
  const { onChoose, onMenu, onSettings, onCloseDm, onLeaveGroup, chosen, menuRoom, roving } = context;
  const people = useStore(context.presence);
  const box = useRef<HTMLUListElement>(null);
  const shapes = [
    ...rooms.map((room): RowShape => (isConversation(room, drawn) ? "Conversation" : "Channel")),
    ...further.map((): RowShape => "Channel"),
  ];
  const keys = [...rooms.map(({ roomId }) => roomId), ...further.map(({ key }) => key)];
  const placeOf = (wanted: string | undefined): number => (wanted === undefined ? -1 : keys.indexOf(wanted));
  const open = placeOf(chosen?.roomId);
  const always = [open, placeOf(roving.stop)];
  const opened = open < 0 ? undefined : chosen;
  const { rows, rest, samples } = useLongList({ scroller: context.scroller, list: box, shapes, always, opened });
  const count = samples && shapes.length;
  return (
    <ul ref={box} aria-label={name} className={styles.rows}>
      {samples && <RowSamples ref={samples} />}
      {rows.map(({ index, space }) => {
        const room = rooms[index];
        const isTalk = shapes[index] === "Conversation";
        const place = { number: count && index + 1, count };
        return (
          <Fragment key={keys[index]}>
            {space > 0 && <li aria-hidden="true" style={{ height: space }} />}
            {room ? (
              <RoomRow
                room={room}
                list={list}
                shape={isTalk ? "Conversation" : "Channel"}
                dot={isTalk ? conversationDot(room, people) : undefined}
                line={isTalk ? conversationLine(room, people) : undefined}
                selected={room.roomId === chosen?.roomId}
                menuOpen={room.roomId === menuRoom}
                tabStop={room.roomId === roving.stop}
                onFocused={roving.focused}
                onSettings={editable?.has(room.roomId) ? onSettings : undefined}
                inviting={inviting}
                onChoose={onChoose}
                onMenu={onMenu}
                onCloseDm={onCloseDm}
                onLeaveGroup={onLeaveGroup}
                {...place}
              />
            ) : (
              further[index - rooms.length]?.draw(place)
            )}
          </Fragment>
        );
      })}
      {rest > 0 && <li aria-hidden="true" style={{ height: rest }} />}
    </ul>
  );
}
