import type { Account } from "../../../shared/core-port/account.ts";
import type { EventId, ItemId, RoomId } from "../../../shared/core-port/identifiers.ts";
import type { ReadableStore } from "../readable-store.ts";
import { followUser } from "../signed-in-user.ts";
import { ROOMS_KEPT, withLatest } from "./recent-rooms.ts";

/** Where a room's message list was left: at its end, or with the row this many pixels below the list's top edge. */
export type KeptRoomPosition =
  | { readonly kind: "AtEnd" }
  | { readonly kind: "AtRow"; readonly itemId: ItemId; readonly eventId?: EventId; readonly top: number };

/** Where the message list stood in the rooms left last. */
export class RoomPositionsStore {
  #rooms: readonly RoomId[] = [];
  readonly #positions = new Map<RoomId, KeptRoomPosition>();
  readonly #unfollow: () => void;

  constructor(account: ReadableStore<Account>) {
    this.#unfollow = followUser(account, () => this.forgetAll());
  }

  /** Keeps the position of a room that is left now. */
  keep(roomId: RoomId, position: KeptRoomPosition): void {
    const { kept, dropped } = withLatest(this.#rooms, roomId, ROOMS_KEPT);
    this.#rooms = kept;
    this.#positions.set(roomId, position);
    for (const room of dropped) this.#positions.delete(room);
  }

  positionOf(roomId: RoomId): KeptRoomPosition | undefined {
    return this.#positions.get(roomId);
  }

  forget(roomId: RoomId): void {
    this.#rooms = this.#rooms.filter((kept) => kept !== roomId);
    this.#positions.delete(roomId);
  }

  forgetAll(): void {
    this.#rooms = [];
    this.#positions.clear();
  }

  close(): void {
    this.#unfollow();
    this.forgetAll();
  }
}
