import type { MessageLine } from "../../shared/core-port/messages.ts";
import { WAITS } from "../attention/own-threads.ts";
import { IS_MESSAGE, readPositionOf } from "../attention/unread.ts";
import { IGNORED, ignoredPeople } from "../events/ignored.ts";
import { messageLineOf } from "../events/message-content.ts";
import { viewRoom } from "../events/room-view.ts";
import type { SessionContext } from "../session/session-context.ts";
import { earlierTalk, firstHeard } from "./earlier-talk.ts";
import type { LatestLine } from "./rail.ts";

/**
 * The newest message that a room's own timeline shows, on one line; once that is read, the newest reply that waits for the
 * reader in a thread. Where the stored history holds neither, it is what was found before that.
 */
export function latestLines(context: SessionContext): LatestLine {
  const { database, events, rooms, changes, userId } = context;
  const lines = new Map<string, MessageLine | undefined>();
  // Before anybody hears of the step: the inbox and the rail read the lines as they do.
  changes.derive((step) => {
    for (const roomId of step.rooms.keys()) lines.delete(roomId);
    if (step.accountData.includes(IGNORED)) lines.clear();
  });

  const read = (roomId: string): MessageLine | undefined => {
    const room = rooms.numberOf(roomId);
    if (room === undefined) return undefined;
    const unheard = JSON.stringify([...ignoredPeople(rooms)]);
    const newest = database.get<{ event_id: string; position: number }>(
      `SELECT event_id, position FROM event WHERE room = ?
       AND segment = (SELECT max(segment) FROM segment WHERE room = ? AND after IS NULL) AND ${IS_MESSAGE}
       AND sender NOT IN (SELECT value FROM json_each(?))
       ORDER BY position DESC LIMIT 1`,
      room,
      room,
      unheard,
    );
    const reply = database.get<{ event_id: string }>(
      `SELECT event_id FROM event WHERE waits = ${WAITS.forReader} AND room = ?
       AND sender NOT IN (SELECT value FROM json_each(?)) ORDER BY segment DESC, position DESC LIMIT 1`,
      room,
      unheard,
    );
    const read = reply && readPositionOf(database, userId, room)?.position;
    const shown = read !== undefined && (newest?.position ?? read) <= read ? reply : newest;
    const stored = shown ? events.byId(shown.event_id) : firstHeard(context, earlierTalk(context, room, roomId) ?? []);
    return stored && messageLineOf(stored, viewRoom(context, room, roomId), events);
  };
  return (roomId) => {
    if (!lines.has(roomId)) lines.set(roomId, read(roomId));
    return lines.get(roomId);
  };
}
