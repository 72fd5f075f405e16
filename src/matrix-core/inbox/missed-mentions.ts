import { Logger } from "../../shared/log.ts";
import { judge } from "../attention/push-rules.ts";
import { readWishes } from "../attention/reader-wishes.ts";
import { readPositionOf } from "../attention/unread.ts";
import { backgroundWork, forEachOf } from "../background-work.ts";
import { MESSAGES } from "../matrix-event.ts";
import { changesOf, type RoomChange, roomChange } from "../session/changes.ts";
import { whereNotOffered, whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredRoom } from "../storage/room-store.ts";
import { takeOwnStep } from "../sync/own-step.ts";
import type { EventSource } from "../timeline/event-source.ts";

const log = new Logger("matrix-core/inbox/missed-mentions");

const KEPT = "inbox/missed";

/** A part is a thousand messages. Whoever has missed more than so many parts of a room hardly looks for a mention there. */
const MOST_PARTS = 10;

/** What a sync has left out of a room: it ends at this place of the history, and began after this time. */
interface Gap {
  readonly end: string;
  readonly since: number;
}

/**
 * Reads what the sync has left out of encrypted rooms, the newest first. The homeserver tells who is mentioned in a gap only
 * where it can read the messages. Some only count these mentions, and list none: there the rooms that have any are read too.
 */
export function findMissedMentions(context: SessionContext, source: EventSource): () => void {
  const { database, homeserver, rooms, events, changes, synced, closing, userId } = context;
  const gaps = (): Readonly<Record<string, Gap>> => rooms.kept(KEPT) ?? {};

  /**
   * Whether messages that the homeserver can't read may wait for the reader: it counts them, unless their rules let through
   * mentions alone.
   */
  const mayWait = ({ roomId, joinedCount, ...room }: StoredRoom): boolean => {
    const { rules, modes } = readWishes(rooms);
    const isWaiting = room.notificationCount + room.threadNotificationCount > 0;
    if (isWaiting || !rules) return isWaiting;
    const anyMessage = { roomId, type: "m.room.encrypted", sender: "", content: {}, readerName: "" };
    const isCounted = judge(rules, { ...anyMessage, memberCount: joinedCount ?? 3, mayNotify: () => false }).notify;
    return !isCounted && modes.get(roomId) !== "Muted";
  };

  /** Since when the reader has missed something; never on a device that is new to a room which they have read on another. */
  const missedSince = (room: StoredRoom, segment: number): number | undefined => {
    const last = database.value<number>(
      `SELECT time FROM event WHERE room = ?1
       AND segment = (SELECT max(segment) FROM segment WHERE room = ?1 AND segment < ?2) ORDER BY position DESC LIMIT 1`,
      room.number,
      segment,
    );
    if (last !== undefined) return last;
    const read = mayWait(room) ? readPositionOf(database, userId, room.number) : undefined;
    return read?.isExact === false ? read.time : undefined;
  };

  /** A sync tells also of rooms that the reader has just left, or declined to join. */
  const gapIn = ({ room: number, roomId, gap }: RoomChange): Gap | undefined => {
    const room = gap ? rooms.room(roomId) : undefined;
    const isToRead = room?.membership === "join" && (room.encryption || room.highlightCount > 0);
    const live = isToRead ? events.live(number) : undefined;
    if (!room || live?.before === undefined) return undefined;
    const since = missedSince(room, live.segment);
    return since === undefined
      ? undefined
      : { end: live.before, since: Math.min(since, gaps()[roomId]?.since ?? since) };
  };

  let listing: Promise<boolean> | undefined;
  const listsMentions = async (): Promise<boolean> => {
    listing ??= homeserver.background.notifications({ limit: 1, only: "highlight" }).then(
      () => true,
      whereNotOffered(() => false),
    );
    try {
      return await listing;
    } catch (error) {
      listing = undefined;
      throw error;
    }
  };

  /** Reads a gap's newest part; gives the rest. */
  const readPart = async (roomId: string, { end, since }: Gap): Promise<Gap | undefined> => {
    const room = rooms.room(roomId);
    if (room?.membership !== "join" || (!room.encryption && (await listsMentions()))) return undefined;
    const types = room.encryption ? ["m.room.encrypted"] : [...MESSAGES];
    const { eventIds: changedEvents, next } = await source.matchingSince(roomId, { types }, since, end);
    // Told together: an edit comes before the message that it changes.
    takeOwnStep(context, () =>
      changesOf(roomChange({ room: rooms.ensure(roomId), roomId, changedEvents, summary: true })),
    );
    return next === undefined ? undefined : { end: next, since };
  };
  const readGap = async (roomId: string, gap: Gap): Promise<void> => {
    let left: Gap | undefined = gap;
    for (let part = 1; left; part += 1) {
      const { end } = left;
      const rest: Gap | undefined = await readPart(roomId, left).catch(
        whereRefusedForGood(() => {
          log.debug("the homeserver doesn't give what a sync has left out", { roomId });
          return undefined;
        }),
      );
      left = part < MOST_PARTS ? rest : undefined;
      // Another gap may have come meanwhile.
      const { [roomId]: now, ...others } = gaps();
      if (now?.end !== end) return;
      rooms.keep(KEPT, left ? { ...others, [roomId]: left } : others);
    }
  };

  const readGaps = backgroundWork("reading what encrypted rooms said in a gap", closing, () =>
    forEachOf(Object.entries(gaps()), closing, ([roomId, gap]) => readGap(roomId, gap)),
  );

  // Noted with the gaps themselves: nothing tells of them again.
  const underive = changes.derive((step) => {
    const found = [...step.rooms.values()].flatMap((change) => {
      const gap = gapIn(change);
      return gap ? [[change.roomId, gap] as const] : [];
    });
    if (found.length > 0) rooms.keep(KEPT, { ...gaps(), ...Object.fromEntries(found) });
  });
  const unfollow = changes.follow((step) => {
    if ([...step.rooms.values()].some(({ gap }) => gap)) readGaps();
  });
  void synced.then(readGaps);
  return () => {
    underive();
    unfollow();
  };
}
