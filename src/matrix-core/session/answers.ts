import { present } from "../../shared/core-port/present.ts";
import { readBareEvent, readEvent, readList, readStrippedEvent, readTime } from "../event-reader.ts";
import {
  type BareEvent,
  type Content,
  count,
  type MatrixEvent,
  record,
  type StrippedEvent,
  text,
  texts,
} from "../matrix-event.ts";
import { HomeserverError } from "./homeserver-error.ts";

export interface SyncAnswer {
  readonly next_batch: string;
  readonly rooms?: {
    readonly join?: Readonly<Record<string, JoinedRoomSync>>;
    readonly invite?: Invitations;
    readonly knock?: Readonly<Record<string, { readonly knock_state?: StrippedState }>>;
    readonly leave?: Readonly<Record<string, JoinedRoomSync>>;
  };
  readonly presence?: { readonly events?: readonly BareEvent[] };
  readonly account_data?: { readonly events?: readonly BareEvent[] };
  readonly to_device?: { readonly events?: readonly BareEvent[] };
  readonly device_lists?: { readonly changed?: readonly string[]; readonly left?: readonly string[] };
  readonly device_one_time_keys_count?: Readonly<Record<string, number>>;
  readonly device_unused_fallback_key_types?: readonly string[];
}

/** By the rooms to which they lead. */
export type Invitations = Readonly<Record<string, { readonly invite_state?: StrippedState }>>;

interface StrippedState {
  readonly events?: readonly StrippedEvent[];
}

export interface JoinedRoomSync {
  readonly summary?: {
    readonly "m.heroes"?: readonly string[];
    readonly "m.joined_member_count"?: number;
    readonly "m.invited_member_count"?: number;
  };
  readonly state?: { readonly events?: readonly MatrixEvent[] };
  readonly timeline?: {
    readonly events?: readonly MatrixEvent[];
    readonly limited?: boolean;
    readonly prev_batch?: string;
  };
  readonly ephemeral?: { readonly events?: readonly BareEvent[] };
  readonly account_data?: { readonly events?: readonly BareEvent[] };
  readonly unread_notifications?: UnreadNotifications;
  /** By the threads' first messages. Older homeservers count them among the others. */
  readonly unread_thread_notifications?: Readonly<Record<string, UnreadNotifications>>;
}

interface UnreadNotifications {
  readonly notification_count?: number;
  readonly highlight_count?: number;
}

/** A part of a room's history, in the order that was asked for. */
export interface HistoryPage {
  readonly chunk: readonly MatrixEvent[];
  readonly state: readonly MatrixEvent[];
  /** None at the end of the history. */
  readonly end?: string | undefined;
}

interface EventContext {
  readonly event: MatrixEvent;
  /** Where the room's history goes on, next to the event. */
  readonly end?: string;
}

export interface RelationsPage {
  readonly chunk: readonly MatrixEvent[];
  readonly next_batch?: string;
}

export interface PublicRoom {
  readonly room_id: string;
  readonly name?: string;
  readonly topic?: string;
  readonly canonical_alias?: string;
  readonly avatar_url?: string;
  readonly num_joined_members: number;
  readonly join_rule?: string;
  /** The rooms whose members may join. Not every answer tells them. */
  readonly allowed_room_ids?: readonly string[];
  readonly room_type?: string;
}

export interface HierarchyRoom extends PublicRoom {
  readonly children_state: readonly StrippedEvent[];
}

/** An event with the room that it stands in, which the homeserver tells where it looked in several. */
interface FoundEvent {
  readonly roomId: string;
  readonly event: MatrixEvent;
}

interface SearchPage {
  readonly found: readonly FoundEvent[];
  /** Where the next page begins; none on the last one. */
  readonly next_batch?: string;
}

interface FoundPerson {
  readonly user_id: string;
  readonly display_name?: string;
  readonly avatar_url?: string;
}

/** Who is signed in, on which device. Fails when the answer doesn't say: nobody could go on as them. */
export function readSignedIn(answer: unknown): { readonly userId: string; readonly deviceId: string } {
  const { user_id, device_id } = record(answer) ?? {};
  const [userId, deviceId] = [text(user_id), text(device_id)];
  return userId && /^@[^:]*:./.test(userId) && deviceId ? { userId, deviceId } : noAnswer("sign-in");
}

/** What signs a new session's requests. Fails when there is nothing that does. */
export function readTokens(answer: unknown): { readonly accessToken: string; readonly refreshToken?: string } {
  const { access_token, refresh_token } = record(answer) ?? {};
  return present({ accessToken: text(access_token) ?? noAnswer("token"), refreshToken: text(refresh_token) });
}

/** Fails when the answer gives no position to go on from. */
export function readSync(answer: unknown): SyncAnswer {
  const sync = record(answer) ?? {};
  const position = text(sync.next_batch);
  if (position === undefined) noAnswer("sync");
  const { join, invite, knock, leave } = record(sync.rooms) ?? {};
  const { changed, left } = record(sync.device_lists) ?? {};
  const { device_unused_fallback_key_types: fallbackKeys } = sync;
  return present({
    next_batch: position,
    rooms: {
      join: readEach(join, readRoom),
      invite: readEach(invite, (room) => present({ invite_state: eventsIn(room.invite_state, readStrippedEvent) })),
      knock: readEach(knock, (room) => present({ knock_state: eventsIn(room.knock_state, readStrippedEvent) })),
      leave: readEach(leave, readRoom),
    },
    presence: eventsIn(sync.presence, readBareEvent),
    account_data: eventsIn(sync.account_data, readBareEvent),
    to_device: eventsIn(sync.to_device, readBareEvent),
    device_lists: { changed: texts(changed), left: texts(left) },
    device_one_time_keys_count: counts(sync.device_one_time_keys_count),
    device_unused_fallback_key_types: fallbackKeys == null ? undefined : texts(fallbackKeys),
  });
}

/** The invitations in an answer that lists rooms of one kind alone. */
export function readInvitations(answer: unknown): Invitations {
  return readEach(record(answer)?.rooms, ({ invite_state: state }) => ({
    invite_state: { events: readList(state, readStrippedEvent) },
  }));
}

/** Whether the answer tells of nothing that happened. */
export function isEmpty({ rooms = {}, device_lists: devices, ...others }: SyncAnswer): boolean {
  const { presence, account_data, to_device } = others;
  const lists = [presence?.events, account_data?.events, to_device?.events, devices?.changed, devices?.left];
  return (
    lists.every((list) => !list || list.length === 0) &&
    Object.values(rooms).every((some) => Object.keys(some).length === 0)
  );
}

function readRoom(room: Content): JoinedRoomSync {
  const summary = record(room.summary);
  const timeline = record(room.timeline);
  const threads = record(room.unread_thread_notifications);
  const heroes = summary?.["m.heroes"];
  return present({
    summary:
      summary &&
      present({
        "m.heroes": heroes == null ? undefined : texts(heroes),
        "m.joined_member_count": count(summary["m.joined_member_count"]),
        "m.invited_member_count": count(summary["m.invited_member_count"]),
      }),
    state: eventsIn(room.state, readEvent),
    timeline:
      timeline &&
      present({
        events: readList(timeline.events, readEvent),
        limited: timeline.limited === true,
        prev_batch: placeOf(timeline.prev_batch),
      }),
    ephemeral: eventsIn(room.ephemeral, readBareEvent),
    account_data: eventsIn(room.account_data, readBareEvent),
    unread_notifications: readUnread(room.unread_notifications),
    unread_thread_notifications:
      threads && Object.fromEntries(Object.entries(threads).map(([root, unread]) => [root, readUnread(unread) ?? {}])),
  });
}

function readUnread(told: unknown): UnreadNotifications | undefined {
  const unread = record(told);
  return (
    unread &&
    present({
      notification_count: count(unread.notification_count),
      highlight_count: count(unread.highlight_count),
    })
  );
}

export function readHistory(answer: unknown): HistoryPage {
  const { chunk, state, end } = record(answer) ?? {};
  return present({ chunk: readList(chunk, readEvent), state: readList(state, readEvent), end: placeOf(end) });
}

/** Fails when the event itself can't be read. */
export function readContext(answer: unknown): EventContext {
  const { event, start, end } = record(answer) ?? {};
  return present({ event: readSingle(event), end: placeOf(end) ?? placeOf(start) });
}

export function readRelations(answer: unknown): RelationsPage {
  const { chunk, next_batch } = record(answer) ?? {};
  return present({ chunk: readList(chunk, readEvent), next_batch: placeOf(next_batch) });
}

/** Fails when the answer is no event. */
export function readSingle(answer: unknown): MatrixEvent {
  return readEvent(answer) ?? noAnswer("event");
}

/** Fails when the answer is no record. */
export function readContent(answer: unknown): Content {
  return record(answer) ?? noAnswer("record");
}

/** The id of an event that the reader has written. Fails when the answer has none: nobody knows then what became of it. */
export function readWritten(answer: unknown): { readonly event_id: string } {
  return { event_id: text(record(answer)?.event_id) ?? noAnswer("event's id") };
}

/** The room that the reader has made or joined. Fails when the answer names none. */
export function readEntered(answer: unknown): { readonly room_id: string } {
  return { room_id: text(record(answer)?.room_id) ?? noAnswer("room's id") };
}

/** The address of a file that was uploaded. Fails when the answer has none: nobody could find the file. */
export function readUploaded(answer: unknown): string {
  const address = text(record(answer)?.content_uri);
  return address?.startsWith("mxc://") ? address : noAnswer("file's address");
}

export function readMembers(answer: unknown): readonly MatrixEvent[] {
  return readList(record(answer)?.chunk, readEvent).filter((event) => event.type === "m.room.member");
}

export function readSearch(answer: unknown): SearchPage {
  const { results, next_batch } = record(record(record(answer)?.search_categories)?.room_events) ?? {};
  const found = readList(results, (one) => {
    const result = record(one)?.result;
    return readFound(result, record(result)?.room_id);
  });
  return present({ found, next_batch: placeOf(next_batch) });
}

/** The messages that alerted the reader, each with when it did. */
export function readNotifications(answer: unknown) {
  const { notifications, next_token } = record(answer) ?? {};
  const found = readList(notifications, (notification) => {
    const { event, room_id, ts } = record(notification) ?? {};
    const found = readFound(event, room_id);
    return found && { ...found, time: readTime(ts) };
  });
  return present({ notifications: found, next_token: placeOf(next_token) });
}

function readFound(value: unknown, roomId: unknown): FoundEvent | undefined {
  const event = readEvent(value);
  return event && typeof roomId === "string" ? { roomId, event } : undefined;
}

/** Fails when the answer tells of no room. */
export function readRoomSummary(answer: unknown): PublicRoom {
  return readPublicRoom(answer) ?? noAnswer("room");
}

export function readPublicRooms(answer: unknown) {
  const { chunk, next_batch } = record(answer) ?? {};
  return present({ chunk: readList(chunk, readPublicRoom), next_batch: placeOf(next_batch) });
}

export function readHierarchy(answer: unknown) {
  const { rooms, next_batch } = record(answer) ?? {};
  const found = readList(rooms, (value): HierarchyRoom | undefined => {
    const room = readPublicRoom(value);
    const { children_state } = record(value) ?? {};
    return room && { ...room, children_state: readList(children_state, readStrippedEvent) };
  });
  return present({ rooms: found, next_batch: placeOf(next_batch) });
}

function readPublicRoom(value: unknown): PublicRoom | undefined {
  const room = record(value) ?? {};
  const roomId = text(room.room_id);
  if (roomId === undefined) return undefined;
  return present({
    room_id: roomId,
    name: text(room.name),
    topic: text(room.topic),
    canonical_alias: text(room.canonical_alias),
    avatar_url: text(room.avatar_url),
    num_joined_members: count(room.num_joined_members) ?? 0,
    join_rule: text(room.join_rule),
    allowed_room_ids: room.allowed_room_ids == null ? undefined : texts(room.allowed_room_ids),
    room_type: text(room.room_type),
  });
}

export function readPeople(answer: unknown): readonly FoundPerson[] {
  return readList(record(answer)?.results, (person) => {
    const { user_id, display_name, avatar_url } = record(person) ?? {};
    if (typeof user_id !== "string") return undefined;
    return present({ user_id, display_name: text(display_name), avatar_url: text(avatar_url) });
  });
}

/** Where a list goes on. Some homeservers write "null" where it doesn't, or nothing between the quotes. */
const placeOf = (value: unknown): string | undefined => text(value) || undefined;

function noAnswer(what: string): never {
  throw new HomeserverError({ kind: "Server", message: `what the homeserver answered is no ${what}` });
}

function eventsIn<Event>(part: unknown, read: (value: unknown) => Event | undefined) {
  const list = record(part);
  return list && { events: readList(list.events, read) };
}

function readEach<Value>(values: unknown, read: (value: Content) => Value): Readonly<Record<string, Value>> {
  return Object.fromEntries(Object.entries(record(values) ?? {}).map(([id, value]) => [id, read(record(value) ?? {})]));
}

function counts(values: unknown): Readonly<Record<string, number>> {
  const known = Object.entries(record(values) ?? {}).map(([name, value]) => [name, count(value)] as const);
  return Object.fromEntries(known.filter((entry): entry is [string, number] => entry[1] !== undefined));
}
