import { record, texts } from "../matrix-event.ts";
import type { RoomStore } from "../storage/room-store.ts";
import { shapeOf } from "../text/name-shape.ts";
import { personName } from "./face.ts";

interface Friend {
  readonly userId: string;
  readonly displayName: string;
}

/** Those whom the reader has a conversation with, by their names there. */
export function friendsOf(rooms: RoomStore): readonly Friend[] {
  const direct = Object.entries(record(rooms.accountData(0, "m.direct")) ?? {});
  const places = direct.flatMap(([userId, roomIds]) => texts(roomIds).map((roomId) => [userId, roomId] as const));
  return rooms.namesIn(places).map(({ userId, name }) => ({ userId, displayName: personName(userId, name) }));
}

/** Every row asks for the friends' names, which seldom change. */
const NAMES_STAND_MS = 60_000;
const known = new WeakMap<RoomStore, { readonly readAt: number; readonly bearers: ReadonlyMap<string, Set<string>> }>();

/** Whether somebody's name looks like that of another person, whom the reader has a conversation with. */
export function isFriendsName(rooms: RoomStore, name: string, userId: string): boolean {
  let names = known.get(rooms);
  if (!names || performance.now() - names.readAt > NAMES_STAND_MS) {
    const bearers = new Map<string, Set<string>>();
    for (const friend of friendsOf(rooms)) {
      const shape = shapeOf(friend.displayName);
      bearers.set(shape, (bearers.get(shape) ?? new Set()).add(friend.userId));
    }
    names = { readAt: performance.now(), bearers };
    known.set(rooms, names);
  }
  const bearers = names.bearers.size > 0 ? names.bearers.get(shapeOf(name)) : undefined;
  return bearers !== undefined && (bearers.size > 1 || !bearers.has(userId));
}
