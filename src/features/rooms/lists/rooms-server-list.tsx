import { useRovingFocus } from "../../../common/controls/focus/roving-focus.ts";
import { useKeptFocus } from "../../../common/controls/focus/use-kept-focus.ts";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { type ColumnContext, RoomRows } from "../rows/room-rows.tsx";
import rows from "./rows-list.module.css";

interface RoomsServerListProps {
  readonly core: Core;
  readonly context: ColumnContext;
}

/** The rooms in no space, by name. */
export function RoomsServerList({ core, context }: RoomsServerListProps) {
  const rooms = useStore(core.roomsByName);
  const roving = useRovingFocus(rooms.map(({ roomId }) => roomId));
  const keptFocus = useKeptFocus();
  return (
    <ul ref={keptFocus} aria-label="Rooms" className={rows.rows} onKeyDown={roving.onKeyDown}>
      <RoomRows rooms={rooms} list="Rooms" context={{ ...context, roving }} />
    </ul>
  );
}
