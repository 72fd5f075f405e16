import type { RoomEntry } from "./room-entry.ts";

type Entries = ReadonlyMap<string, RoomEntry>;

/**
 * Whether a room goes on in another one that the reader is in. Rooms that name one another in a ring go on nowhere: none
 * of them may vanish.
 */
export function goesOnElsewhere(entries: Entries, roomId: string): boolean {
  const next = entries.get(roomId)?.successor;
  if (next === undefined || entries.get(next)?.membership !== "join") return false;
  const passed = new Set<string>();
  let last: string | undefined = next;
  while (last !== undefined && last !== roomId && !passed.has(last)) {
    passed.add(last);
    last = entries.get(last)?.successor;
  }
  return last !== roomId;
}

/** Rooms with those that went on in them, as far as the reader is in these. */
export function withEarlierRooms(entries: Entries, roomIds: Iterable<string>): readonly RoomEntry[] {
  const upgraded = [...entries.values()].filter(
    (entry) => entry.successor !== undefined && entry.membership === "join",
  );
  const found = new Set(roomIds);
  // What is added on the way is looked at, too.
  for (const roomId of found) {
    for (const { successor, summary } of upgraded) if (successor === roomId) found.add(summary.roomId);
  }
  return [...found].flatMap((roomId) => entries.get(roomId) ?? []);
}
