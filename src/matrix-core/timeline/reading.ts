import { isDeepStrictEqual } from "node:util";
import type { RoomUnread, UnreadStart } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import { atOnce } from "../at-once.ts";
import { arrivalOf, IS_MESSAGE, readPositionOf, type Stand, unreadOf } from "../attention/unread.ts";
import { ignoredPeople } from "../events/ignored.ts";
import type { Follower } from "../interface.ts";
import { text } from "../matrix-event.ts";
import { changesOf, roomChange } from "../session/changes.ts";
import { openErrands } from "../session/errands.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Database } from "../storage/database.ts";
import { takeOwnAccountData, takeOwnStep } from "../sync/own-step.ts";
import type { EventSource } from "./event-source.ts";

const log = new Logger("matrix-core/timeline/reading");

/** Receipts of a timeline are throttled: they go out no more often than this. */
const RECEIPT_PAUSE_MS = 2000;

/** Whoever marks hundreds of rooms read has the homeserver hear of so many at once. */
const MARKED_AT_ONCE = 5;

/** The marker that the reader's clients share in a room. */
export const FULLY_READ = "m.fully_read";

/** So much of a gap is looked through for the first unread message in it. */
const GAP_EVENTS = 50;

/** What waits for the reader in a room, as far as it is known without a request. */
interface Waiting {
  readonly count: number;
  /** The first of these messages behind the last gap. */
  readonly first: FirstMessage | undefined;
  /** What was read last, where a gap follows that: the first unread message may lie in it. */
  readonly beforeGap: FirstMessage | undefined;
}

function waitingIn(context: SessionContext, roomId: string): Waiting | undefined {
  const { database, rooms, userId } = context;
  const room = rooms.room(roomId);
  const read = room && readPositionOf(database, userId, room.number);
  if (!room || !read) return undefined;
  const first = firstMessageAfter(context, room.number, read);
  const { unseen } = unreadOf(context, room, ignoredPeople(rooms));
  if (!first && unseen === 0) return undefined;
  const beforeGap = read.isExact ? undefined : lastRead(database, userId, room.number);
  return { count: Math.max(1, unseen), first, beforeGap };
}

/**
 * Tells what waits for the reader in a room: at once, and whenever they read on, on any device, or others write. Where a
 * gap follows what they have read last, or holds it, the first unread message lies in the gap, and is loaded. Whoever opens the
 * room is told nothing before: if they saw the first one behind the gap, they would count as having seen all.
 */
export function followUnread(
  context: SessionContext,
  source: EventSource,
  roomId: string,
  onUnread: (unread: RoomUnread) => void,
): Follower {
  const { events, changes, userId } = context;
  let told: RoomUnread | undefined;
  let isClosed = false;
  let turn = Promise.resolve();
  /** What the homeserver was asked for last: what had been read, and the first message after it, if it gives that. */
  let asked: { readonly after: string; readonly first: FirstMessage | undefined } | undefined;

  const tell = (unread: RoomUnread): void => {
    if (isClosed || isDeepStrictEqual(unread, told)) return;
    told = unread;
    onUnread(unread);
  };
  const look = (): void => {
    // What is read a moment later must not hide what had waited until then.
    const waiting = waitingIn(context, roomId);
    const beforeGap = waiting?.beforeGap;
    const firstInGap = (): FirstMessage | undefined => {
      const read = beforeGap && events.placeOf(beforeGap.eventId);
      const stored = read?.segment ? firstMessageAfter(context, read.room, read) : undefined;
      return stored ?? (asked?.after === beforeGap?.eventId ? asked?.first : undefined);
    };
    const say = (): void => {
      // Where it could not be loaded, what was read last leads there, unless that is on show.
      const isInRun = beforeGap && events.placeOf(beforeGap.eventId)?.segment;
      const first = firstInGap() ?? (isInRun ? undefined : beforeGap) ?? waiting?.first;
      tell(waiting && first ? { start: { ...first, count: waiting.count } } : {});
    };
    turn = turn
      .then(async () => {
        if (told) say();
        if (!beforeGap || beforeGap.eventId === asked?.after || firstInGap() || isClosed) return;
        const position = await source.positionOf(roomId, beforeGap.eventId);
        const { eventIds } = await source.stretch(roomId, "f", position, GAP_EVENTS);
        asked = { after: beforeGap.eventId, first: firstMessageOf(context, eventIds) };
      })
      .catch((error: unknown) => {
        const mayPass = error instanceof HomeserverError && error.mayPass;
        if (!mayPass && beforeGap) asked = { after: beforeGap.eventId, first: undefined };
        log.debug("the first unread message could not be loaded", { roomId, error });
      })
      .then(say);
  };
  look();
  const unfollow = changes.follow((step) => {
    const change = step.rooms.get(roomId);
    const isNews = change && change.events.length + change.changedEvents.length > 0;
    if (isNews || change?.receipts.includes(userId)) look();
  });
  return {
    close: () => {
      isClosed = true;
      unfollow();
    },
  };
}

/** What the reader has read last in a room, and when; where they have read nothing since they came, their arrival. */
function lastRead(database: Database, userId: string, room: number): FirstMessage | undefined {
  const read = database.get<FirstMessage>(
    `SELECT event_id AS eventId, time AS timestampMs FROM receipt
     WHERE room = ? AND user_id = ? AND thread IN ('', 'main') ORDER BY time DESC LIMIT 1`,
    room,
    userId,
  );
  const arrival = arrivalOf(database, userId, room);
  if (!arrival || (read && read.timestampMs > arrival.time)) return read;
  return { eventId: arrival.eventId, timestampMs: arrival.time };
}

type FirstMessage = Pick<UnreadStart, "eventId" | "timestampMs">;

/** Whose messages are no news to the reader: their own, and those of people whom they ignore. */
const unheardBy = ({ rooms, userId }: SessionContext): string => JSON.stringify([userId, ...ignoredPeople(rooms)]);

/** The first piece of news after a place in a room's history. */
function firstMessageAfter(
  context: SessionContext,
  room: number,
  { segment, position }: { readonly segment: number; readonly position: number },
): FirstMessage | undefined {
  return context.database.get(
    `SELECT event_id AS eventId, time AS timestampMs FROM event
     WHERE room = ? AND segment = ? AND position > ? AND sender NOT IN (SELECT value FROM json_each(?))
       AND ${IS_MESSAGE} ORDER BY position LIMIT 1`,
    room,
    segment,
    position,
    unheardBy(context),
  );
}

/** The first piece of news among events that follow one another. */
function firstMessageOf(context: SessionContext, eventIds: readonly string[]): FirstMessage | undefined {
  return context.database.get(
    `SELECT event_id AS eventId, time AS timestampMs FROM (SELECT key, value FROM json_each(?))
     JOIN event ON event_id = value WHERE sender NOT IN (SELECT value FROM json_each(?)) AND ${IS_MESSAGE}
     ORDER BY key LIMIT 1`,
    JSON.stringify(eventIds),
    unheardBy(context),
  );
}

/** The event up to which the reader has read a room, by the marker that moves as they leave it. */
function fullyRead({ rooms }: SessionContext, room: number): string | undefined {
  return text(rooms.accountData(room, FULLY_READ)?.event_id);
}

/**
 * The event up to which the reader has read a room, by the marker or a receipt of any device, whichever is later: the
 * line stands below it. For whoever has come back since it is their arrival.
 */
export function readUpTo(context: SessionContext, room: number): string | undefined {
  const marker = fullyRead(context, room);
  const read = context.database.all<Stand>(
    `SELECT receipt.event_id AS eventId, segment, position, coalesce(event.time, receipt.time) AS time
       FROM receipt LEFT JOIN event ON event.event_id = receipt.event_id AND event.room = receipt.room
       WHERE receipt.room = ?1 AND user_id = ?3 AND thread IN ('', 'main')
     UNION ALL SELECT event_id, segment, position, time FROM event WHERE room = ?1 AND event_id = ?2`,
    room,
    marker ?? "",
    context.userId,
  );
  // Across a gap only the times tell which is later, and of an event that lies in one, when it was read.
  const isLater = (one: Stand, other: Stand): boolean =>
    one.segment && one.segment === other.segment ? one.position > other.position : one.time > other.time;
  const arrival = read.length > 0 ? arrivalOf(context.database, context.userId, room) : undefined;
  const stands = arrival ? [...read, arrival] : read;
  return stands.toSorted((one, other) => (isLater(one, other) ? -1 : 1))[0]?.eventId ?? marker;
}

/** The newest event of a room's live history, without what some people say. */
function newestEvent(
  { database, events, rooms }: SessionContext,
  roomId: string,
  unheard: ReadonlySet<string> = new Set(),
): string | undefined {
  const room = rooms.numberOf(roomId);
  const live = room === undefined ? undefined : events.live(room);
  return database.value(
    `SELECT event_id FROM event WHERE room = ? AND segment = ?
       AND (state_key IS NOT NULL OR sender NOT IN (SELECT value FROM json_each(?))) ORDER BY position DESC LIMIT 1`,
    room ?? 0,
    live?.segment ?? 0,
    JSON.stringify([...unheard]),
  );
}

/** The reader's own receipt as the next sync will tell it, so that the lists show the room read at once. */
function takeReceipt(context: SessionContext, roomId: string, eventId: string, thread: string): void {
  const { rooms, userId } = context;
  takeOwnStep(context, () => {
    const room = rooms.ensure(roomId);
    rooms.setReceipt(room, userId, { type: "m.read", thread, eventId, time: Date.now() });
    return changesOf(roomChange({ room, roomId, receipts: [userId], summary: true }));
  });
}

/** How far the reader has read: a thread, or the room without its threads, is named by `part`. */
interface Read {
  readonly roomId: string;
  readonly eventId: string;
  readonly part: typeof WITH_THREADS | typeof MARKER | string;
}
/** A room with all of its threads. */
const WITH_THREADS = "all";
/** The room's marker alone, which moves as its reader leaves it. */
const MARKER = "marker";

/** What the reader reads: what stands in an open timeline, or a whole room by a word. */
export function startReading(context: SessionContext) {
  const { rooms } = context;
  const someAtOnce = atOnce(MARKED_AT_ONCE);
  const told = openErrands<Read>(context, "reading", {
    isQuiet: true,
    about: ({ roomId, part }) => `${part} ${roomId}`,
    // Another device may have moved the marker on.
    stands: ({ roomId, part }) => (part === MARKER ? fullyRead(context, rooms.ensure(roomId)) : undefined),
    async work({ roomId, eventId, part }, { homeserver }) {
      const all = { [FULLY_READ]: eventId, "m.read": eventId };
      if (part === WITH_THREADS) await someAtOnce(() => homeserver.readMarkers(roomId, all));
      else if (part === MARKER) await homeserver.readMarkers(roomId, { [FULLY_READ]: eventId });
      else await homeserver.receipt(roomId, eventId, part);
    },
  });
  return {
    /** Sends the reader's read receipts for one open timeline, and the room's read marker when they leave it. */
    trackerOf(roomId: string, threadRootId: string | undefined) {
      const part = threadRootId ?? "main";
      let seen: string | undefined;
      let sent: string | undefined;
      let timer: NodeJS.Timeout | undefined;
      const send = async (): Promise<void> => {
        if (seen === undefined || seen === sent) return;
        sent = seen;
        await told.runInBackground({ roomId, eventId: seen, part });
      };
      return {
        get seenUpTo() {
          return seen;
        },
        /** The reader sees everything up to this event. */
        seen(eventId: string): void {
          if (eventId === seen) return;
          seen = eventId;
          takeReceipt(context, roomId, eventId, part);
          // Held back while one has just gone out: the next one tells of both.
          if (timer) return;
          void send();
          timer = setTimeout(() => {
            timer = undefined;
            void send();
          }, RECEIPT_PAUSE_MS);
        },
        /** Moves the room's read marker and sends what was held back; gives whether the marker moved. */
        async leave(): Promise<boolean> {
          clearTimeout(timer);
          timer = undefined;
          const eventId = seen;
          if (eventId === undefined) return false;
          const room = threadRootId === undefined ? rooms.numberOf(roomId) : undefined;
          const isMoved = room !== undefined && fullyRead(context, room) !== eventId;
          // Whoever is back before the homeserver has heard of it finds no line above what they have read.
          if (isMoved) takeOwnAccountData(context, FULLY_READ, { event_id: eventId }, roomId);
          await Promise.all([send(), isMoved && told.runInBackground({ roomId, eventId, part: MARKER })]);
          return isMoved;
        },
      };
    },

    /** Marks a room read up to its newest event, here at once and then on every device; gives whether there is one. */
    async markRead(roomId: string): Promise<boolean> {
      const newest = newestEvent(context, roomId);
      if (newest === undefined) return false;
      takeReceipt(context, roomId, newest, "");
      // The homeserver refuses receipts for what people say whom the reader ignores.
      const eventId = newestEvent(context, roomId, ignoredPeople(rooms));
      if (eventId === undefined) return true;
      takeOwnAccountData(context, FULLY_READ, { event_id: eventId }, roomId);
      await told.run({ roomId, eventId, part: WITH_THREADS });
      return true;
    },
  };
}

export type Reading = ReturnType<typeof startReading>;
