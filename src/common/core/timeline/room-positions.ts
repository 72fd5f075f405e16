import type { EventId, ItemId, RoomId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { RecentRooms } from "./recent-rooms.ts";

/** Where a room's message list was left: at its end, or with the row this many pixels below the list's top edge. */
export type KeptRoomPosition = { readonly leftAtMs: number } & (
  | { readonly kind: "AtEnd" }
  | { readonly kind: "AtRow"; readonly itemId: ItemId; readonly eventId?: EventId; readonly top: number }
);

/** Whether the reader has joined the room again since they left it there: what they read before is over. */
export function isPositionOver(
  { leftAtMs }: Pick<KeptRoomPosition, "leftAtMs">,
  rows: readonly MessageItem[],
): boolean {
  return rows.some(
    ({ system, isOwn, timestampMs = 0 }) => system?.kind === "Joined" && isOwn && timestampMs > leftAtMs,
  );
}

/** The scroll positions of the message lists in the rooms left last. */
export class RoomPositionsStore extends RecentRooms<KeptRoomPosition> {
  readonly positionOf = (roomId: RoomId): KeptRoomPosition | undefined => this.get(roomId);
}
