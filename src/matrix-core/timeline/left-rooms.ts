import { atTime } from "../at-time.ts";
import { backgroundWork } from "../background-work.ts";
import type { MediaLibrary } from "../media/media-library.ts";
import { pause } from "../pause.ts";
import type { SessionContext } from "../session/session-context.ts";

const DAY_MS = 86_400_000;
/** Whoever comes back within this time finds everything as it was. */
const KEPT_MS = 7 * DAY_MS;

/** So much goes at a time, with a rest after it: whatever the reader does goes before. */
const AT_ONCE = 100;
const REST_MS = 30;

/**
 * Takes out of the store what was said in rooms that the reader left, with its pictures and its place in the search, and who
 * else was there. Whoever comes back gets it from the homeserver. What is known of the room itself stays: it is little.
 */
export function clearLeftRooms(
  { userId, database, rooms, events, synced, closing }: SessionContext,
  library: Pick<MediaLibrary, "drop">,
  isInUse: (roomId: string) => boolean,
): () => void {
  const mayClear = (roomId: string): boolean =>
    !closing.aborted && ["leave", "ban"].includes(rooms.room(roomId)?.membership ?? "") && !isInUse(roomId);

  /** Gives how many were removed. Whoever comes back meanwhile reads the rest anew: nobody knows where it ends. */
  const removeEvents = (room: number, last: readonly number[]): number => {
    const numbers = JSON.stringify(last);
    database.run("UPDATE segment SET after = '' WHERE room = ?", room);
    database.run("INSERT OR IGNORE INTO search_due SELECT value FROM json_each(?)", numbers);
    return database.run("DELETE FROM event WHERE number IN (SELECT value FROM json_each(?))", numbers);
  };

  const removePeople = (room: number): number => {
    database.run("DELETE FROM segment WHERE room = ?", room);
    database.run("UPDATE room SET whole_members = 0 WHERE number = ?", room);
    const members = database.run(
      `DELETE FROM state WHERE room = ?1 AND type = 'm.room.member' AND state_key IN (
         SELECT state_key FROM state WHERE room = ?1 AND type = 'm.room.member' AND state_key <> ?2 LIMIT ?3)`,
      room,
      userId,
      AT_ONCE,
    );
    const readers = database.run(
      `DELETE FROM receipt WHERE room = ?1 AND user_id IN (
         SELECT user_id FROM receipt WHERE room = ?1 AND user_id <> ?2 LIMIT ?3)`,
      room,
      userId,
      AT_ONCE,
    );
    return members + readers;
  };

  /** Removes the last that was said in a room, or some of its people where nothing is left; gives whether there was any. */
  const clearSome = async (room: number, roomId: string): Promise<boolean> => {
    const last = database.all<{ number: number; event_id: string }>(
      "SELECT number, event_id FROM event WHERE room = ? ORDER BY segment DESC, position DESC LIMIT ?",
      room,
      AT_ONCE,
    );
    for (const { event_id: eventId } of last) {
      const stored = events.byId(eventId);
      if (stored) await library.drop(stored.event.content);
    }
    if (!mayClear(roomId)) return false;
    const numbers = last.map(({ number }) => number);
    return database.transaction(() => (last.length > 0 ? removeEvents(room, numbers) : removePeople(room))) > 0;
  };

  const clear = backgroundWork("clearing rooms that were left", closing, async () => {
    const left = database.all<{ number: number; room_id: string }>(
      `SELECT number, room_id FROM room JOIN state ON state.room = number AND type = 'm.room.member' AND state_key = ?
       WHERE room.membership IN ('leave', 'ban') AND event ->> '$.content.membership' IN ('leave', 'ban')
       AND event ->> '$.origin_server_ts' < ?`,
      userId,
      Date.now() - KEPT_MS,
    );
    for (const { number, room_id: roomId } of left) {
      while (mayClear(roomId) && (await clearSome(number, roomId))) await pause(REST_MS, closing);
    }
  });

  let endWait = (): void => undefined;
  const clearDaily = (): void => {
    clear();
    endWait = atTime(Date.now() + DAY_MS, clearDaily);
  };
  void synced.then(() => closing.aborted || clearDaily());
  return () => endWait();
}
