/*
 * Shows the core's roomsByName as one list of rows with a roving focus of its own.
 */
import { useRovingFocus } from "../../../common/controls/focus/roving-focus.ts";
import { useKeptFocus } from "../../../common/controls/focus/use-kept-focus.ts";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { type ColumnContext, RoomRows } from "../rows/room-rows.tsx";

interface RoomsServerListProps {
  readonly core: Core;
  readonly context: ColumnContext;
}

/** The rooms in no space, by name. */
export function RoomsServerList({ core, context }: RoomsServerListProps) {
  const rooms = useStore(core.roomsByName);
  // The keys come from the same array as the rows, so the focus order can't drift from what is
  // drawn. An empty list gives no keys.
  const roving = useRovingFocus(rooms.map(({ roomId }) => roomId));
  const keptFocus = useKeptFocus();
  return (
    <div ref={keptFocus} role="group" onKeyDown={roving.onKeyDown}>
      <RoomRows name="Rooms" rooms={rooms} list="Rooms" context={{ ...context, roving }} />
    </div>
  );
}
