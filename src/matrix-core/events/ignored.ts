import { record } from "../matrix-event.ts";
import type { RoomStore } from "../storage/room-store.ts";

/** The account data that lists whom the reader ignores, on all their devices. */
export const IGNORED = "m.ignored_user_list";

export function ignoredPeople(rooms: RoomStore): ReadonlySet<string> {
  return new Set(Object.keys(record(rooms.accountData(0, IGNORED)?.ignored_users) ?? {}));
}
