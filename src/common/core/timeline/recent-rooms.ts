import type { Account } from "../../../shared/core-port/account.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { ReadableStore } from "../readable-store.ts";
import { followUser } from "../signed-in-user.ts";

/** Of how many rooms left something is kept, so that going back to one finds it as it was. */
export const ROOMS_KEPT = 5;

/** Puts a room first among the recent ones, and tells which fall out beyond the limit. */
export function withLatest(
  rooms: readonly RoomId[],
  latest: RoomId,
  limit: number,
): { readonly kept: readonly RoomId[]; readonly dropped: readonly RoomId[] } {
  const ordered = [latest, ...rooms.filter((roomId) => roomId !== latest)];
  return { kept: ordered.slice(0, limit), dropped: ordered.slice(limit) };
}

/** An LRU cache: something of each of the rooms left last, until somebody else signs in. */
export class RecentRooms<Value> {
  #rooms: readonly RoomId[] = [];
  readonly #values = new Map<RoomId, Value>();
  readonly #unfollow: () => void;

  constructor(account: ReadableStore<Account>) {
    this.#unfollow = followUser(account, () => this.forgetAll());
  }

  /** Keeps something of a room that is left now. */
  keep(roomId: RoomId, value: Value): void {
    const { kept, dropped } = withLatest(this.#rooms, roomId, ROOMS_KEPT);
    this.#rooms = kept;
    this.#values.set(roomId, value);
    for (const room of dropped) this.#values.delete(room);
  }

  get(roomId: RoomId): Value | undefined {
    return this.#values.get(roomId);
  }

  forget(roomId: RoomId): void {
    this.#rooms = this.#rooms.filter((kept) => kept !== roomId);
    this.#values.delete(roomId);
  }

  forgetAll(): void {
    this.#rooms = [];
    this.#values.clear();
  }

  close(): void {
    this.#unfollow();
    this.forgetAll();
  }
}
