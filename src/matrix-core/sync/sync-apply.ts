import { present } from "../../shared/core-port/present.ts";
import { Logger } from "../../shared/log.ts";
import { readTime } from "../event-reader.ts";
import {
  type BareEvent,
  type Content,
  isArrivalOf,
  type MatrixEvent,
  MESSAGES,
  record,
  type StrippedEvent,
  text,
  texts,
  typeOf,
} from "../matrix-event.ts";
import { isEmpty, type JoinedRoomSync, type SyncAnswer } from "../session/answers.ts";
import { type ChangeFeed, type Changes, type NewEvent, type RoomChange, roomChange } from "../session/changes.ts";
import type { Decrypted } from "../session/session-context.ts";
import type { Database } from "../storage/database.ts";
import type { EventStore, IncomingEvent } from "../storage/event-store.ts";
import type { Membership, RoomStore } from "../storage/room-store.ts";

const log = new Logger("matrix-core/sync/sync-apply");

export interface SyncStores {
  readonly userId: string;
  readonly database: Database;
  readonly rooms: RoomStore;
  readonly events: EventStore;
  readonly changes: ChangeFeed;
}

/** The part of the encryption that one sync answer goes through, in the order of its methods. */
export interface SyncEncryption {
  /**
   * Takes the keys and device lists of the answer. When it completes, they are on the disk. An answer that tells the `whole`
   * account names no devices that changed before it.
   */
  takeKeys(answer: SyncAnswer, whole: boolean): Promise<void>;
  decrypt(roomId: string, event: MatrixEvent): Promise<Decrypted>;
  /** The answer is in the store: sends what the encryption layer wants to send. */
  afterSync(changes: Changes): void;
}

type RoomEntry =
  | { readonly kind: "joined" | "left"; readonly roomId: string; readonly room: JoinedRoomSync }
  | { readonly kind: "invite" | "knock"; readonly roomId: string; readonly state: readonly StrippedEvent[] };

/** Rooms written in one transaction while an account is filled for the first time. */
const FIRST_BATCH = 100;

const POSITION = "sync/position";

/** Where the next sync goes on; none before the first. */
export function syncPosition(rooms: RoomStore): string | undefined {
  return rooms.kept<string>(POSITION);
}

/**
 * Brings one sync answer into the store. The keys come first and are durable before the position moves: after a crash in
 * between, the homeserver sends the same answer again. The other order would lose keys for good. `since` is the position
 * that the answer goes on from; without one it tells the whole account, of which the store may know much already.
 * `missed` tells that none had come for a while.
 */
export async function applySync(
  answer: SyncAnswer,
  since: string | undefined,
  stores: SyncStores,
  encryption: SyncEncryption,
  missed = false,
): Promise<void> {
  await encryption.takeKeys(answer, since === undefined);
  const entries = roomEntries(answer);
  if (!isEmpty(answer)) {
    const events = Object.values(answer.rooms?.join ?? {}).flatMap(({ timeline }) => timeline?.events ?? []).length;
    log.debug("a sync brought news", { rooms: entries.length, events, presence: answer.presence?.events?.length ?? 0 });
  }
  const batchSize = since === undefined ? FIRST_BATCH : Math.max(1, entries.length);
  let start = 0;
  do {
    const batch = entries.slice(start, start + batchSize);
    // The rooms are judged by the reader's rules and lists, so these go first.
    const accountData = start === 0 ? (answer.account_data?.events ?? []) : [];
    start += batchSize;
    const end = start >= entries.length ? answer : undefined;
    await applyBatch(batch, accountData, end, since, stores, encryption, missed);
    if (start < entries.length) await new Promise(setImmediate);
  } while (start < entries.length);
}

function roomEntries({ rooms = {} }: SyncAnswer): RoomEntry[] {
  const entries: RoomEntry[] = [];
  for (const [roomId, room] of Object.entries(rooms.join ?? {})) entries.push({ kind: "joined", roomId, room });
  for (const [roomId, room] of Object.entries(rooms.leave ?? {})) entries.push({ kind: "left", roomId, room });
  for (const [roomId, { invite_state }] of Object.entries(rooms.invite ?? {})) {
    entries.push({ kind: "invite", roomId, state: invite_state?.events ?? [] });
  }
  for (const [roomId, { knock_state }] of Object.entries(rooms.knock ?? {})) {
    entries.push({ kind: "knock", roomId, state: knock_state?.events ?? [] });
  }
  return entries;
}

/** Writes some account data and rooms, and with the answer itself the rest and the new position: all of it or nothing. */
async function applyBatch(
  entries: readonly RoomEntry[],
  accountData: readonly BareEvent[],
  answer: SyncAnswer | undefined,
  since: string | undefined,
  stores: SyncStores,
  encryption: SyncEncryption,
  missed: boolean,
): Promise<void> {
  const clear = await decryptAll(entries, encryption);
  const changes = stores.database.transaction(() => {
    const rooms = new Map<string, RoomChange>();
    const types = accountData.map((event) => writeAccountData(0, event, stores));
    for (const entry of entries) {
      const change =
        "room" in entry
          ? writeRoom(entry.roomId, entry.kind, entry.room, clear, since, stores)
          : writeInvitation(entry.roomId, entry.kind, entry.state, stores);
      rooms.set(entry.roomId, change);
    }
    if (answer && since === undefined) {
      for (const change of leaveOthers(answer, stores)) rooms.set(change.roomId, change);
    }
    const changes: Changes = {
      rooms,
      accountData: types,
      presence: answer?.presence?.events ?? [],
      initial: since === undefined,
      missed,
    };
    // The disk may rest while nothing happens.
    if (answer && (since === undefined || !isEmpty(answer))) stores.rooms.keep(POSITION, answer.next_batch);
    stores.changes.runDerivers(changes);
    return changes;
  });
  encryption.afterSync(changes);
  stores.changes.publish(changes);
}

async function decryptAll(
  entries: readonly RoomEntry[],
  encryption: SyncEncryption,
): Promise<ReadonlyMap<string, Decrypted>> {
  const clear = new Map<string, Decrypted>();
  const work: Promise<void>[] = [];
  for (const entry of entries) {
    if (!("room" in entry)) continue;
    for (const event of entry.room.timeline?.events ?? []) {
      if (event.type !== "m.room.encrypted" || event.state_key !== undefined) continue;
      work.push(encryption.decrypt(entry.roomId, event).then((result) => void clear.set(event.event_id, result)));
    }
  }
  await Promise.all(work);
  return clear;
}

function writeRoom(
  roomId: string,
  kind: "joined" | "left",
  sync: JoinedRoomSync,
  clear: ReadonlyMap<string, Decrypted>,
  since: string | undefined,
  { userId, database, rooms, events }: SyncStores,
): RoomChange {
  const room = rooms.ensure(roomId);
  const before = rooms.room(roomId);
  // The state of a room that is joined anew comes whole. What was known of it, from its invitation too, is out of date.
  if (kind === "joined" && before?.membership !== "join") rooms.clearState(room);

  const state = new Map<string, { type: string; state_key: string }>();
  const setState = (event: MatrixEvent): void => {
    if (event.state_key === undefined) return;
    rooms.setState(room, event);
    state.set(`${event.type} ${event.state_key}`, { type: event.type, state_key: event.state_key });
  };
  const goesOn = since !== undefined && before?.membership === "join";
  for (const event of sync.state?.events ?? []) {
    if (!goesOn || !hasReplaced(rooms.state(room, event.type, event.state_key), event, events)) setState(event);
  }

  const timeline = sync.timeline?.events ?? [];
  for (const event of timeline) setState(event);
  const incoming = timeline.map((event): IncomingEvent => {
    const opened = clear.get(event.event_id);
    return opened ? events.unlessRepeated({ event, clear: opened }) : { event };
  });
  const isLimited = sync.timeline?.limited === true;
  // Whoever was out of the room has missed more than what came since the last answer, also if they are back by now.
  const wasOut = since !== undefined && !goesOn;
  const arrivals = timeline.filter((event) => isArrivalOf(userId, event)).length;
  const missing = { before: sync.timeline?.prev_batch, since: wasOut || arrivals > 0 ? "" : since };
  const gap =
    (incoming.length > 0 || isLimited) && events.appendLive(room, incoming, isLimited || wasOut ? missing : undefined);
  const redacted = timeline
    .filter(({ type }) => type === "m.room.redaction")
    .flatMap((event) => events.redact(room, event) ?? []);
  for (const { event_id, type, state_key: key, content } of redacted) {
    const current = key === undefined ? undefined : rooms.state(room, type, key);
    if (current?.event_id === event_id) setState({ ...current, content });
  }

  const membership: Membership = kind === "joined" ? "join" : leftMembership(rooms, room, userId);
  const [first] = timeline;
  // Whoever made the room and has been there ever since has seen everybody come.
  const isWhole = first?.type === "m.room.create" && first.sender === userId && arrivals === 1;
  // Lazily loaded members who came or went within the gap are not told.
  const mayHideMembers = isLimited || since === undefined || before?.membership !== membership;
  // What the reader has read goes before what waits.
  const passing = passingNews(room, sync.ephemeral?.events ?? [], rooms);
  const { summary = {}, unread_notifications: unread } = sync;
  const inThreads = Object.values(sync.unread_thread_notifications ?? {});
  const countIn = (threads: typeof inThreads, which: keyof (typeof inThreads)[number]): number =>
    threads.reduce((count, thread) => count + (thread[which] ?? 0), 0);
  const waiting = (told: number | undefined, known = 0): number =>
    told === undefined || (known > told && isCountedAnew(userId, room, { database, rooms })) ? known : told;
  database.run(
    `UPDATE room SET membership = ?, last_activity = ?, notification_count = ?, thread_notification_count = ?,
     highlight_count = ?, joined_count = coalesce(?, joined_count), invited_count = coalesce(?, invited_count), heroes = coalesce(?, heroes),
     whole_members = ? OR (whole_members AND NOT ?) WHERE number = ?`,
    membership,
    activityAfter(before?.lastActivity ?? 0, incoming, since !== undefined),
    waiting(unread?.notification_count, before?.notificationCount),
    waiting(unread && countIn(inThreads, "notification_count"), before?.threadNotificationCount),
    waiting(unread && countIn([unread, ...inThreads], "highlight_count"), before?.highlightCount),
    summary["m.joined_member_count"] ?? null,
    summary["m.invited_member_count"] ?? null,
    summary["m.heroes"] ? JSON.stringify(summary["m.heroes"]) : null,
    Number(isWhole),
    Number(mayHideMembers),
    room,
  );

  return {
    room,
    roomId,
    events: incoming.map(({ event, clear }): NewEvent => {
      const live = since !== undefined;
      return clear && "content" in clear ? { event, clear, live } : { event, live };
    }),
    state: [...state.values()],
    gap,
    summary: before?.membership !== membership || sync.summary !== undefined || sync.unread_notifications !== undefined,
    accountData: (sync.account_data?.events ?? []).map((event) => writeAccountData(room, event, { rooms })),
    ...passing,
    changedEvents: redacted.map(({ event_id }) => event_id),
  };
}

/**
 * Whether the homeserver counts what waits from the reader's new name or picture on. In a room where they have yet to read
 * anything it takes that for their coming.
 */
function isCountedAnew(userId: string, room: number, { database, rooms }: Pick<SyncStores, "database" | "rooms">) {
  const own = rooms.state(room, "m.room.member", userId);
  if (own?.unsigned?.prev_content?.membership !== "join") return false;
  const receipt = "SELECT 1 FROM receipt WHERE room = ? AND user_id = ? AND thread IN ('', 'main')";
  return database.get(receipt, room, userId) === undefined;
}

/** Writes how far people have read, and tells who types; nobody knows that where the answer says nothing of it. */
function passingNews(
  room: number,
  news: readonly BareEvent[],
  rooms: RoomStore,
): Pick<RoomChange, "receipts" | "typing"> {
  const receipts = news.filter(({ type }) => type === "m.receipt");
  const typing = news.findLast(({ type }) => type === "m.typing");
  return present({
    receipts: receipts.flatMap(({ content }) => writeReceipts(room, content, rooms)),
    typing: typing && texts(typing.content.user_ids),
  });
}

/** So many changes of one thing may have been made beside another change. */
const MOST_REPLACED = 10;

/**
 * Whether what is known of a room's state took the place of this event. Of two changes made at the same time the
 * homeserver tells one after the other, and before the second the state that it was made in: without the first.
 */
function hasReplaced(known: MatrixEvent | undefined, told: MatrixEvent, events: EventStore): boolean {
  let later = known;
  for (let count = 0; count < MOST_REPLACED; count++) {
    const replaced = later?.unsigned?.replaces_state;
    if (replaced === undefined) return false;
    if (replaced === told.event_id) return true;
    later = events.byId(replaced)?.event;
  }
  return false;
}

/** Takes the reader out of the rooms that an answer about the whole account doesn't name. */
function leaveOthers({ rooms: told = {} }: SyncAnswer, { database, rooms }: SyncStores): readonly RoomChange[] {
  const named = new Set([told.join, told.invite, told.knock].flatMap((each) => Object.keys(each ?? {})));
  const left = rooms.rooms("join", "invite", "knock").filter(({ roomId }) => !named.has(roomId));
  return left.map(({ number: room, roomId }) => {
    database.run("UPDATE room SET membership = 'leave' WHERE number = ?", room);
    return roomChange({ room, roomId, summary: true });
  });
}

/** Writes a room to which the reader is invited, or wants to be. Call it in a transaction. */
export function writeInvitation(
  roomId: string,
  membership: "invite" | "knock",
  state: readonly StrippedEvent[],
  { database, rooms }: Pick<SyncStores, "database" | "rooms">,
): RoomChange {
  const room = rooms.ensure(roomId);
  rooms.clearState(room);
  for (const event of state) rooms.setState(room, event);
  database.run(
    `UPDATE room SET membership = ?, last_activity = max(last_activity, ?), notification_count = 0,
     thread_notification_count = 0, highlight_count = 0, whole_members = 0 WHERE number = ?`,
    membership,
    Date.now(),
    room,
  );
  return roomChange({
    room,
    roomId,
    state: state.map(({ type, state_key }) => ({ type, state_key })),
    summary: true,
  });
}

function writeAccountData(room: number, event: BareEvent, { rooms }: Pick<SyncStores, "rooms">): string {
  rooms.setAccountData(room, event.type, event.content);
  return event.type;
}

function writeReceipts(room: number, content: Content, rooms: RoomStore): string[] {
  const people: string[] = [];
  for (const [eventId, types] of Object.entries(content)) {
    for (const type of ["m.read", "m.read.private"] as const) {
      for (const [userId, receipt] of Object.entries(record(record(types)?.[type]) ?? {})) {
        const { ts, thread_id } = record(receipt) ?? {};
        rooms.setReceipt(room, userId, { type, thread: text(thread_id) ?? "", eventId, time: readTime(ts) });
        people.push(userId);
      }
    }
  }
  return people;
}

/** Whether the reader left, or was banned. */
function leftMembership(rooms: RoomStore, room: number, userId: string): Membership {
  return rooms.member(room, userId)?.membership === "ban" ? "ban" : "leave";
}

/**
 * The time of the newest event that people would call activity; of any event for a room without one so far. The clocks of
 * other servers don't agree: whatever is new counts as later, and nothing has happened in the future.
 */
function activityAfter(known: number, timeline: readonly IncomingEvent[], isNew: boolean): number {
  const now = Date.now();
  const active = timeline.filter(({ event, clear }) =>
    MESSAGES.has(typeOf(clear && "content" in clear ? clear : event)),
  );
  if (known === 0 && active.length === 0) return Math.min(timeline.at(-1)?.event.origin_server_ts ?? 0, now);
  const step = isNew ? 1 : 0;
  return active.reduce((last, { event }) => Math.max(last + step, Math.min(event.origin_server_ts, now)), known);
}
