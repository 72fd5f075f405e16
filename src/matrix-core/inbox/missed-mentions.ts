import { Logger } from "../../shared/log.ts";
import { readPositionOf } from "../attention/unread.ts";
import { backgroundWork } from "../background-work.ts";
import { changesOf, type RoomChange, roomChange } from "../session/changes.ts";
import { whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { takeOwnStep } from "../sync/own-step.ts";
import type { EventSource } from "../timeline/event-source.ts";

const log = new Logger("matrix-core/inbox/missed-mentions");

const KEPT = "inbox/missed";

/** What a sync has left out of a room: it ends at this place of the history, and began after this time. */
interface Gap {
  readonly end: string;
  readonly since: number;
}

/**
 * Reads what the sync has left out of encrypted rooms, the newest first. The homeserver tells who is mentioned in a gap only
 * where it can read the messages.
 */
export function findMissedMentions(context: SessionContext, source: EventSource): () => void {
  const { database, rooms, events, changes, synced, closing, userId } = context;
  const gaps = (): Readonly<Record<string, Gap>> => rooms.kept(KEPT) ?? {};

  /** To a device that is new to a room only what the reader has not read on another one is news. */
  const waitsSince = (room: number, roomId: string): number | undefined => {
    const read = rooms.room(roomId)?.notificationCount ? readPositionOf(database, userId, room) : undefined;
    return read?.isExact === false ? read.time : undefined;
  };

  const gapIn = ({ room, roomId, gap }: RoomChange): Gap | undefined => {
    // A sync tells also of rooms that the reader has just left, or declined to join.
    const joined = gap && rooms.room(roomId)?.membership === "join";
    const live = joined && rooms.encryptionOf(roomId) ? events.live(room) : undefined;
    if (live?.before === undefined) return undefined;
    const last = database.get<{ time: number }>(
      `SELECT time FROM event WHERE room = ?1
       AND segment = (SELECT max(segment) FROM segment WHERE room = ?1 AND segment < ?2) ORDER BY position DESC LIMIT 1`,
      room,
      live.segment,
    );
    const time = last?.time ?? waitsSince(room, roomId);
    return time === undefined ? undefined : { end: live.before, since: Math.min(time, gaps()[roomId]?.since ?? time) };
  };

  const readGap = async (roomId: string, { end, since }: Gap): Promise<void> => {
    if (rooms.room(roomId)?.membership !== "join") return;
    const changedEvents = await source.matchingSince(roomId, { types: ["m.room.encrypted"] }, since, end);
    // Told together: an edit comes before the message that it changes.
    takeOwnStep(context, () =>
      changesOf(roomChange({ room: rooms.ensure(roomId), roomId, changedEvents, summary: true })),
    );
  };

  const readGaps = backgroundWork("reading what encrypted rooms said in a gap", closing, () =>
    Object.entries(gaps()).map(([roomId, gap]) => async () => {
      await readGap(roomId, gap).catch(
        whereRefusedForGood(() => log.debug("the homeserver doesn't give what a sync has left out", { roomId })),
      );
      // Another gap may have come meanwhile.
      const { [roomId]: now, ...others } = gaps();
      if (now?.end === gap.end) rooms.keep(KEPT, others);
    }),
  );

  const unfollow = changes.follow((step) => {
    const found = [...step.rooms.values()].flatMap((change) => {
      const gap = gapIn(change);
      return gap ? [[change.roomId, gap] as const] : [];
    });
    if (found.length === 0) return;
    rooms.keep(KEPT, { ...gaps(), ...Object.fromEntries(found) });
    readGaps();
  });
  void synced.then(readGaps);
  return unfollow;
}
