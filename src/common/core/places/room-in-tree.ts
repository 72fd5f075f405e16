import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { SpaceTree } from "../../../shared/core-port/rooms.ts";
import type { OnPage, RoomSummary } from "../page-records.ts";

/** The room of that id in a space: those of the space itself come before its categories'. */
export function roomInTree(tree: OnPage<SpaceTree> | undefined, roomId: RoomId): RoomSummary | undefined {
  if (!tree) return undefined;
  return [tree, ...tree.categories].flatMap(({ rooms }) => rooms).find((room) => room.roomId === roomId);
}
