import type { RoomMode } from "../../shared/core-port/rooms.ts";
import type { SessionContext } from "../session/session-context.ts";
import { signedInAt } from "../session/signed-in-at.ts";
import type { Database } from "../storage/database.ts";
import type { StoredRoom } from "../storage/room-store.ts";

type Reader = Pick<SessionContext, "database" | "own" | "userId">;

/** The unread counts of a room: what the reader has not read there. */
export interface Unread {
  /** Something waits for them. */
  readonly isUnread: boolean;
  /** What their push rules let through, with the replies in threads that they take part in. */
  readonly messages: number;
  readonly mentions: number;
  /** All of the room's own messages. */
  readonly unseen: number;
}

/**
 * Whether an event is a message, by SQL. Edits, reactions and replies in threads are none of the room's own messages. The
 * index "event_message" has the same words: by it thousands of unread messages are counted without a look at each.
 */
export const IS_MESSAGE = `(type IN ('m.room.message', 'm.room.encrypted', 'm.sticker', 'm.poll.start',
  'org.matrix.msc3381.poll.start') AND state_key IS NULL
  AND coalesce(relation_type, '') NOT IN ('m.replace', 'm.thread', 'm.annotation', 'm.reference')
  AND event ->> '$.unsigned.redacted_because' IS NULL) IS TRUE`;

/** A sender's clock may be ahead by a time zone. What is later than this by its reader's receipt was not sent then. */
const AHEAD_MS = 24 * 3_600_000;

/** An event up to which nothing is news to the reader: they have read it, or came with it. */
export interface Stand {
  readonly eventId: string;
  readonly time: number;
  /** Where it is stored, if it is. */
  readonly segment: number | null;
  readonly position: number;
}

/** Where the reader stands in a room's live history. */
interface ReadPosition {
  readonly segment: number;
  /** The reader has read up to this position. */
  readonly position: number;
  /** Up to when the reader has read, for what lies in no live history; endless once what was read last lies in it. */
  readonly time: number;
  /** Whether the live history reaches back to what was read last; else messages may lie in a gap that nobody counted. */
  readonly isExact: boolean;
}

/** A room with more unread messages remembers what was found of them: to look at half a million takes most of a second. */
const LONG_RUN = 5000;

/**
 * What is known of a room's events up to a position, for as long as its reader reads nothing there and no gap comes. That
 * one of thousands was deleted meanwhile goes unnoticed until then.
 */
interface LongRun {
  readonly standing: string;
  readonly upTo: number;
  readonly read: number | undefined;
  counted?: { readonly of: string; readonly upTo: number; readonly messages: number; readonly silent: number };
}
const longRuns = new WeakMap<Database, Map<number, LongRun>>();

/**
 * Where the reader has read up to: their newest receipt, from any device, or their arrival. What they wrote tells nothing:
 * others' messages may stand before it that came later. None for a room without a history.
 */
export function readPositionOf(database: Database, userId: string, room: number): ReadPosition | undefined {
  const segment = database.value<number>(
    "SELECT segment FROM segment WHERE room = ? AND after IS NULL ORDER BY segment DESC",
    room,
  );
  if (segment === undefined) return undefined;
  const receipts = database.all<Stand>(
    `SELECT receipt.event_id AS eventId, event.segment, event.position,
       CASE WHEN event.time <= receipt.time + ${AHEAD_MS} THEN event.time ELSE receipt.time END AS time FROM receipt
     LEFT JOIN event ON event.event_id = receipt.event_id AND event.room = receipt.room
     WHERE receipt.room = ? AND user_id = ? AND thread IN ('', 'main')`,
    room,
    userId,
  );
  const arrival = arrivalOf(database, userId, room);
  const stands = arrival ? [...receipts, arrival] : receipts;
  const inLive = stands.filter((stand) => stand.segment === segment).map((stand) => stand.position);
  const time = Math.max(0, ...stands.map((stand) => stand.time));
  const runs = longRuns.get(database) ?? new Map<number, LongRun>();
  longRuns.set(database, runs);
  const standing = JSON.stringify([userId, segment, stands]);
  const before = runs.get(room)?.standing === standing ? runs.get(room) : undefined;
  const upTo = before?.upTo ?? Number.MIN_SAFE_INTEGER;
  const known =
    inLive.length > 0
      ? Math.max(...inLive)
      : (database.value<number>(
          "SELECT max(position) FROM event WHERE room = ? AND segment = ? AND position > ? AND time <= ?",
          room,
          segment,
          upTo,
          time,
        ) ?? before?.read);
  const position = known ?? Number.MIN_SAFE_INTEGER;
  const { newest, oldest } = ends(database, room, segment);
  if (newest - Math.max(position, oldest) <= LONG_RUN) runs.delete(room);
  else runs.set(room, { ...before, standing, upTo: newest, read: known });
  // Whoever reads on their phone may leave it at a message that newer ones already follow: of these its time tells nothing.
  const isExact = inLive.length > 0 || (receipts.length === 0 && known !== undefined);
  const readTime = inLive.length > 0 ? Number.POSITIVE_INFINITY : time;
  return { segment, position, time: readTime, isExact };
}

/** The positions of a segment's first and last event. */
function ends(database: Database, room: number, segment: number): { readonly oldest: number; readonly newest: number } {
  const end = (which: "min" | "max"): number =>
    database.value(`SELECT ${which}(position) FROM event WHERE room = ? AND segment = ?`, room, segment) ?? 0;
  return { oldest: end("min"), newest: end("max") };
}

/** Whether a receipt of the reader's, from any device, stands at a message or after it. */
export function hasReceipt(database: Database, userId: string, eventId: string): boolean {
  const receipt = database.get(
    `SELECT 1 FROM event JOIN receipt ON receipt.room = event.room AND user_id = ?
       AND thread IN ('', CASE WHEN event.relation_type = 'm.thread' THEN event.relation ELSE 'main' END)
     JOIN event AS seen ON seen.event_id = receipt.event_id AND seen.segment = event.segment
     WHERE event.event_id = ?
       AND CASE WHEN event.segment > 0 THEN seen.position >= event.position ELSE seen.time >= event.time END`,
    userId,
    eventId,
  );
  return receipt !== undefined;
}

/**
 * Whether the reader has yet to read a thread's reply, by SQL over `event` and `own`. What they read in the room shows them
 * no replies; a receipt for the whole room, as of one that was marked as read, counts for each of its threads. Of replies
 * from before `since` the room's own receipt tells too, until the thread is opened: else a new device would find every
 * thread of the last years new. Those from before the reader `came` are no news.
 */
const IS_REPLY_UNREAD = `(relation_type = 'm.thread' AND event.time > came AND NOT EXISTS (
  SELECT 1 FROM receipt LEFT JOIN event AS seen ON seen.event_id = receipt.event_id AND seen.room = receipt.room
  WHERE receipt.room = event.room AND user_id = reader
    AND (thread IN ('', event.relation) OR (event.time <= since AND NOT EXISTS (
      SELECT 1 FROM receipt WHERE room = event.room AND user_id = reader AND thread = event.relation)))
    AND CASE WHEN seen.segment = event.segment AND seen.segment > 0 THEN seen.position >= event.position
      ELSE coalesce(seen.time, receipt.time) >= event.time END))`;

/** The reader, and since when they are in a room and read it on this device. */
const OWN = "(SELECT ? AS reader, ? AS came, ? AS since) AS own";
function ownIn({ database, own, userId }: Reader, room: number) {
  const came = arrivalOf(database, userId, room)?.time ?? 0;
  return [userId, came, Math.max(signedInAt(own), came)] as const;
}

/** Since when the reader reads a room on this device. */
export const readSince = (reader: Reader, room: number): number => ownIn(reader, room)[2];

export function isReplyUnread(reader: Reader, room: number, eventId: string): boolean {
  const unread = reader.database.get(
    `SELECT 1 FROM ${OWN}, event WHERE event_id = ? AND ${IS_REPLY_UNREAD}`,
    ...ownIn(reader, room),
    eventId,
  );
  return unread !== undefined;
}

/**
 * How the reader came to a room, or came back, and when. What others wrote before that is no news to them, also where the
 * room shows it to newcomers. A new name or picture is a member event too, and the join lies before those: none where it isn't
 * stored, as in a room that was joined long before its reader signed in here.
 */
export function arrivalOf(database: Database, userId: string, room: number): Stand | undefined {
  return database.get(
    `WITH RECURSIVE own (event) AS (
       SELECT event FROM state WHERE room = ? AND type = 'm.room.member' AND state_key = ?
       UNION SELECT event.event FROM own JOIN event ON event.event_id = own.event ->> '$.unsigned.replaces_state'
       WHERE own.event ->> '$.unsigned.prev_content.membership' = 'join')
     SELECT own.event ->> '$.event_id' AS eventId, own.event ->> '$.origin_server_ts' AS time, segment, position
     FROM own LEFT JOIN event AS stored ON stored.event_id = own.event ->> '$.event_id'
     WHERE own.event ->> '$.unsigned.prev_content.membership' IS NOT 'join'`,
    room,
    userId,
  );
}

/**
 * What people wrote whom the reader ignores now waits for nobody: it isn't shown. In a room that is to tell of mentions alone
 * nothing else waits, whatever was let through before, and in a muted one no mention.
 */
export function unreadOf(reader: Reader, room: StoredRoom, ignored: ReadonlySet<string>, mode?: RoomMode): Unread {
  const { database, userId } = reader;
  const read = readPositionOf(database, userId, room.number);
  if (!read) return { isUnread: false, messages: 0, mentions: 0, unseen: 0 };
  const { number } = room;
  // Most readers ignore nobody, and a list takes twice as long.
  const [isHeard, unheard] =
    ignored.size === 0
      ? ["sender <> ?", userId]
      : ["sender NOT IN (SELECT value FROM json_each(?))", JSON.stringify([userId, ...ignored])];
  const run = longRuns.get(database)?.get(number);
  const of = JSON.stringify([read.position, unheard]);
  const before = run?.counted?.of === of ? run.counted : undefined;
  const countSince = (which: string): number =>
    database.value(
      `SELECT count(*) FROM event WHERE room = ? AND segment = ? AND position > ? AND ${isHeard} AND ${which}`,
      number,
      read.segment,
      before?.upTo ?? read.position,
      unheard,
    ) ?? 0;
  const known = countSince(IS_MESSAGE) + (before?.messages ?? 0);
  const silent = (known > 0 ? countSince("waits = 0") : 0) + (before?.silent ?? 0);
  if (run) run.counted = { of, upTo: run.upTo, messages: known, silent };
  // Most rooms have none, and for the others it must be known since when the reader reads there.
  const isMentioned = database.get("SELECT 1 FROM mention WHERE room = ? LIMIT 1", number) !== undefined;
  const found = isMentioned ? mentionsSince(reader, number, read, isHeard, unheard) : 0;
  // Across a gap only the homeserver counted; where it can't read the messages, it counts no mentions.
  const told = read.isExact ? 0 : room.notificationCount;
  const toldInThreads = read.isExact ? 0 : room.threadNotificationCount;
  const mentions = mode === "Muted" ? 0 : Math.max(found, read.isExact ? 0 : room.highlightCount);
  const others =
    mode === "MentionsOnly"
      ? 0
      : Math.max(known - silent + newReplies(reader, number, isHeard, unheard), told + toldInThreads);
  const messages = Math.max(others, mentions);
  return { isUnread: messages > 0, messages, mentions, unseen: Math.max(known, told) };
}

/** The unread replies in threads that the reader takes part in. */
function newReplies(reader: Reader, room: number, isHeard: string, unheard: string): number {
  const { database } = reader;
  // Most rooms have none.
  if (!database.get("SELECT 1 FROM event WHERE room = ? AND waits = 1", room)) return 0;
  const sql = `SELECT count(*) FROM ${OWN}, event WHERE room = ? AND waits = 1 AND ${isHeard} AND ${IS_REPLY_UNREAD}`;
  return database.value(sql, ...ownIn(reader, room), room, unheard) ?? 0;
}

/** Forgets of the replies that waited those that were read: they would be looked at with each count. */
export function forgetReadReplies(reader: Reader, room: number): void {
  const { database } = reader;
  if (!database.get("SELECT 1 FROM event WHERE room = ? AND waits IN (1, 2)", room)) return;
  database.run(
    `UPDATE event SET waits = NULL FROM ${OWN} WHERE room = ? AND waits IN (1, 2) AND NOT ${IS_REPLY_UNREAD}`,
    ...ownIn(reader, room),
    room,
  );
}

/** How often the reader is mentioned behind what they have read, in the room and in its threads, but by nobody banned. */
function mentionsSince(reader: Reader, room: number, read: ReadPosition, isHeard: string, unheard: string): number {
  const found = reader.database.value<number>(
    `SELECT count(*) FROM ${OWN}, mention JOIN event USING (event_id)
     WHERE mention.room = ? AND ${isHeard}
     AND NOT EXISTS (SELECT 1 FROM state WHERE state.room = event.room AND state.type = 'm.room.member'
       AND state.state_key = event.sender AND state.membership = 'ban')
     AND (relation_type IS NOT 'm.thread' OR ${IS_REPLY_UNREAD})
     AND CASE WHEN relation_type = 'm.thread' AND event.time > since THEN 1
       WHEN event.segment = ? THEN event.position > ? ELSE event.time > ? END`,
    ...ownIn(reader, room),
    room,
    unheard,
    read.segment,
    read.position,
    read.time,
  );
  return found ?? 0;
}
