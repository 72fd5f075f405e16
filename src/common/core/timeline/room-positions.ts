import type { EventId, ItemId, RoomId } from "../../../shared/core-port/identifiers.ts";
import { RecentRooms } from "./recent-rooms.ts";

/** Where a room's message list was left: at its end, or with the row this many pixels below the list's top edge. */
export type KeptRoomPosition =
  | { readonly kind: "AtEnd" }
  | { readonly kind: "AtRow"; readonly itemId: ItemId; readonly eventId?: EventId; readonly top: number };

/** Where the message list stood in the rooms left last. */
export class RoomPositionsStore extends RecentRooms<KeptRoomPosition> {
  readonly positionOf = (roomId: RoomId): KeptRoomPosition | undefined => this.get(roomId);
}
