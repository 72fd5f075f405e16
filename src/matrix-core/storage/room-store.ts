import type { Content, MatrixEvent, StrippedEvent } from "../matrix-event.ts";
import type { Database } from "./database.ts";
import { keepValue, keptValue } from "./kept-values.ts";

/** The one way in which rooms are encrypted. */
export const MEGOLM = "m.megolm.v1.aes-sha2";

export type Membership = "join" | "invite" | "knock" | "leave" | "ban";

/** What the homeserver tells of a room beside its state. */
export interface StoredRoom {
  readonly number: number;
  readonly roomId: string;
  readonly membership: Membership;
  readonly lastActivity: number;
  /** Those of threads apart, where the homeserver tells them apart. */
  readonly threadNotificationCount: number;
  readonly notificationCount: number;
  readonly highlightCount: number;
  readonly joinedCount: number | null;
  readonly invitedCount: number | null;
  readonly heroes: readonly string[];
  /**
   * The content of the first m.room.encryption that can be followed, else of the last one: it is empty when that was
   * redacted. A room never becomes unencrypted again.
   */
  readonly encryption: Content | undefined;
  readonly wholeMembers: boolean;
}

export interface Member {
  readonly userId: string;
  readonly membership: Membership;
  readonly event: MatrixEvent;
}

/** How far somebody has read. */
interface Receipt {
  readonly type: "m.read" | "m.read.private";
  /** The root of a thread, "main" for what lies in none, or nothing between the quotes for the whole room. */
  readonly thread: string;
  readonly eventId: string;
  readonly time: number;
}

/** A change of account data, or of a room's state. */
interface ExpectedContent {
  readonly type: string;
  readonly change: (content: Content) => Content;
}

/** A piece of the account's data, of a room's, or of a room's state. */
export interface Piece {
  readonly type: string;
  readonly roomId?: string;
  readonly isState?: boolean;
}

const ROOM_COLUMNS = `number, room_id AS roomId, membership, last_activity AS lastActivity,
  notification_count AS notificationCount, thread_notification_count AS threadNotificationCount,
  highlight_count AS highlightCount, joined_count AS joinedCount, invited_count AS invitedCount, heroes, encryption,
  whole_members AS wholeMembers`;

interface RoomRow extends Omit<StoredRoom, "heroes" | "encryption" | "wholeMembers"> {
  readonly heroes: string | null;
  readonly encryption: string | null;
  readonly wholeMembers: number;
}

/** Rooms, their state, members, account data and receipts, as last heard from the homeserver. */
export class RoomStore {
  readonly #database: Database;
  readonly #numbers = new Map<string, number>();
  readonly #expected = new Map<number, readonly ExpectedContent[]>();
  /** When pieces were written last since this store was opened. */
  readonly #writtenAt = new Map<string, number>();
  /** All that comes to an empty store was there before: what was known earlier says nothing of it. */
  readonly #knownFrom: number;
  readonly #expectedMembers = new Set<{ readonly room: number; readonly member: Member }>();

  constructor(database: Database) {
    this.#database = database;
    this.#knownFrom = database.get("SELECT 1 FROM room LIMIT 1") ? 0 : Date.now();
  }

  /** The number of a room in every table; none for a room never heard of. */
  numberOf(roomId: string): number | undefined {
    const known = this.#numbers.get(roomId);
    if (known !== undefined) return known;
    const number = this.#database.value<number>("SELECT number FROM room WHERE room_id = ?", roomId);
    // Until then the row may still be taken back.
    if (number !== undefined && !this.#database.isInTransaction) this.#numbers.set(roomId, number);
    return number;
  }

  /** The number of a room, which gets its row now if it has none. For the writing side. */
  ensure(roomId: string): number {
    const known = this.numberOf(roomId);
    if (known !== undefined) return known;
    return this.#database.insert("INSERT INTO room (room_id) VALUES (?)", roomId);
  }

  idOf(room: number): string | undefined {
    return this.#database.value("SELECT room_id FROM room WHERE number = ?", room);
  }

  room(roomId: string): StoredRoom | undefined {
    const row = this.#database.get<RoomRow>(`SELECT ${ROOM_COLUMNS} FROM room WHERE room_id = ?`, roomId);
    return row && storedRoom(row);
  }

  /**
   * The settings by which everything written in a room must be encrypted; none for a plain room. Fails where nothing is
   * known of them: only of a room that the reader is in can be said that it is plain, and not while it is still being made.
   */
  encryptionOf(roomId: string): Content | undefined {
    const room = this.room(roomId);
    if (room?.encryption) return room.encryption;
    if (room?.membership === "join" && this.state(room.number, "m.room.power_levels")) return undefined;
    throw new Error("nobody knows whether the room is encrypted");
  }

  /** Every room with one of the memberships, in no order. */
  rooms(...memberships: readonly Membership[]): StoredRoom[] {
    return this.#database
      .all<RoomRow>(
        `SELECT ${ROOM_COLUMNS} FROM room WHERE membership IN (SELECT value FROM json_each(?))`,
        JSON.stringify(memberships),
      )
      .map(storedRoom);
  }

  // State

  /** A current state event; of a room that the reader was only invited to it is a stripped one. */
  state(room: number, type: string, key = ""): MatrixEvent | undefined {
    const sql = "SELECT event FROM state WHERE room = ? AND type = ? AND state_key = ?";
    const event = this.#database.value<string>(sql, room, type, key);
    return event === undefined ? undefined : JSON.parse(event);
  }

  /** The content of a current state event, with what the homeserver has yet to take; empty when there is none. */
  stateContent(room: number, type: string, key = ""): Content {
    const told = this.state(room, type, key)?.content;
    return (key === "" ? this.#withExpected(room, type, told) : told) ?? {};
  }

  /** The same for the id of a room, which may be unknown here. */
  contentIn(roomId: string, type: string, key?: string): Content {
    return this.stateContent(this.numberOf(roomId) ?? 0, type, key);
  }

  /** Every current state event of a type. */
  states(room: number, type: string): MatrixEvent[] {
    return this.#database
      .column<string>("SELECT event FROM state WHERE room = ? AND type = ?", room, type)
      .map((event) => JSON.parse(event));
  }

  setState(room: number, told: MatrixEvent | StrippedEvent): void {
    const event = isRemoval(told) ? withLastFace(told, this.state(room, told.type, told.state_key)) : told;
    if (!event.state_key) this.#writtenAt.set(`${room} ${event.type} true`, Date.now());
    const membership = event.type === "m.room.member" ? (event.content.membership ?? "leave") : null;
    this.#database.run(
      `INSERT INTO state (room, type, state_key, event, membership) VALUES (?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET event = excluded.event, membership = excluded.membership`,
      room,
      event.type,
      event.state_key ?? "",
      JSON.stringify(event),
      typeof membership === "string" ? membership : null,
    );
    if (event.type === "m.room.encryption" && event.state_key === "") {
      this.#database.run(
        "UPDATE room SET encryption = ? WHERE number = ? AND encryption ->> '$.algorithm' IS NOT ?",
        JSON.stringify(event.content),
        room,
        MEGOLM,
      );
    }
  }

  /** Forgets what is known of a room's state, before it comes whole. */
  clearState(room: number): void {
    this.#database.run("DELETE FROM state WHERE room = ?", room);
  }

  // Members. Unless `wholeMembers` is true for the room, only those are here that some event needed.

  member(room: number, userId: string): Member | undefined {
    const event = this.state(room, "m.room.member", userId);
    return event && { userId, membership: membershipOf(event), event };
  }

  /** A member of the room with that id, which may be unknown here. */
  memberIn(roomId: string, userId: string): Member | undefined {
    const room = this.numberOf(roomId);
    return room === undefined ? undefined : this.member(room, userId);
  }

  members(room: number, ...memberships: readonly Membership[]): Member[] {
    return this.#database
      .all<Omit<Member, "event"> & { readonly event: string }>(
        `SELECT state_key AS userId, membership, event FROM state WHERE room = ? AND type = 'm.room.member'
         AND membership IN (SELECT value FROM json_each(?))`,
        room,
        JSON.stringify(memberships),
      )
      .map(({ event, ...member }) => ({ ...member, event: JSON.parse(event) }));
  }

  /** As the reader has them, with what they have decided about people and the homeserver has yet to take. */
  shownMembers(room: number, ...memberships: readonly Membership[]): Member[] {
    const expected = this.#expectedIn(room);
    const told = this.members(room, ...memberships).filter(({ userId }) => !expected.has(userId));
    return [...told, ...[...expected.values()].filter(({ membership }) => memberships.includes(membership))];
  }

  shownMember(room: number, userId: string): Member | undefined {
    return this.#expectedIn(room).get(userId) ?? this.member(room, userId);
  }

  /** What was decided last about somebody counts. */
  #expectedIn(room: number): ReadonlyMap<string, Member> {
    const expected = [...this.#expectedMembers].filter((one) => one.room === room);
    return new Map(expected.map(({ member }) => [member.userId, member]));
  }

  /** Those members' ids alone, without a look into their events: a large room has thousands. */
  memberIds(room: number, ...memberships: readonly Membership[]): string[] {
    return this.#database.column(
      `SELECT state_key FROM state WHERE room = ? AND type = 'm.room.member'
       AND membership IN (SELECT value FROM json_each(?))`,
      room,
      JSON.stringify(memberships),
    );
  }

  /** Those members' ids with the names that they gave themselves. */
  memberNames(room: number, membership: Membership): { readonly userId: string; readonly name: unknown }[] {
    return this.#database.all(
      `SELECT state_key AS userId, event ->> '$.content.displayname' AS name FROM state
       WHERE room = ? AND type = 'm.room.member' AND membership = ?`,
      room,
      membership,
    );
  }

  /** The names of people, each in a room by its id, as far as they and the reader are there. */
  namesIn(places: readonly (readonly [userId: string, roomId: string])[]): { userId: string; name: unknown }[] {
    return this.#database.all(
      `SELECT state_key AS userId, event ->> '$.content.displayname' AS name FROM json_each(?) AS place
       JOIN room ON room_id = place.value ->> 1 AND room.membership = 'join'
       JOIN state ON room = number AND state.type = 'm.room.member' AND state_key = place.value ->> 0
       AND state.membership IN ('join', 'invite')`,
      JSON.stringify(places),
    );
  }

  /** The rooms whose known member list has somebody in them, by their numbers. */
  roomsOf(userId: string): number[] {
    return this.#database.column("SELECT room FROM state WHERE state_key = ? AND membership = 'join'", userId);
  }

  /** Whether somebody is known to be in a room that the reader is in too. */
  isMet(userId: string): boolean {
    const shared = this.#database.get(
      `SELECT 1 FROM state JOIN room ON number = room
       WHERE state_key = ? AND state.membership = 'join' AND room.membership = 'join' LIMIT 1`,
      userId,
    );
    return shared !== undefined;
  }

  // Account data; `room` 0 is the account's own

  /** As the reader has it, with what the homeserver has yet to take. */
  accountData(room: number, type: string): Content | undefined {
    return this.#withExpected(room, type, this.toldAccountData(room, type));
  }

  #withExpected(room: number, type: string, told: Content | undefined): Content | undefined {
    const expected = this.#expected.get(room)?.filter((one) => one.type === type) ?? [];
    return expected.length === 0 ? told : expected.reduce((content, { change }) => change(content), told ?? {});
  }

  toldAccountData(room: number, type: string): Content | undefined {
    const sql = "SELECT content FROM account_data WHERE room = ? AND type = ?";
    const content = this.#database.value<string>(sql, room, type);
    return content === undefined ? undefined : JSON.parse(content);
  }

  /** What the homeserver has told of something last. */
  told({ type, roomId, isState }: Piece): Content {
    const room = roomId === undefined ? 0 : this.ensure(roomId);
    return (isState ? this.state(room, type)?.content : this.toldAccountData(room, type)) ?? {};
  }

  /** Whether something was written since then, also where it says the same as before. */
  isWrittenSince(time: number, { type, roomId, isState = false }: Piece): boolean {
    const room = roomId === undefined ? 0 : this.ensure(roomId);
    return time >= this.#knownFrom && (this.#writtenAt.get(`${room} ${type} ${isState}`) ?? 0) > time;
  }

  setAccountData(room: number, type: string, content: Content): void {
    this.#writtenAt.set(`${room} ${type} false`, Date.now());
    this.#database.run(
      `INSERT INTO account_data (room, type, content) VALUES (?, ?, ?)
       ON CONFLICT DO UPDATE SET content = excluded.content`,
      room,
      type,
      JSON.stringify(content),
    );
  }

  /** Nobody unreads a message: what is told late of an earlier one changes nothing. */
  setReceipt(room: number, userId: string, { type, thread, eventId, time }: Receipt): void {
    this.#database.run(
      `INSERT INTO receipt (room, user_id, type, thread, event_id, time) VALUES (?, ?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET event_id = excluded.event_id, time = excluded.time WHERE NOT EXISTS (
         SELECT 1 FROM event AS told JOIN event AS known USING (room, segment)
         WHERE told.event_id = excluded.event_id AND known.event_id = receipt.event_id
           AND segment <> 0 AND told.position < known.position)`,
      room,
      userId,
      type,
      thread,
      eventId,
      time,
    );
  }

  /** Shows a change of account data, or of a room's state, until the function is called that this gives. */
  expectContent(room: number, type: string, change: (content: Content) => Content): () => void {
    const expected = { type, change };
    this.#expected.set(room, [...(this.#expected.get(room) ?? []), expected]);
    return () => {
      const others = this.#expected.get(room)?.filter((one) => one !== expected) ?? [];
      if (others.length > 0) this.#expected.set(room, others);
      else this.#expected.delete(room);
    };
  }

  /** Shows somebody by a member event that the homeserver has yet to make, until the function is called that this gives. */
  expectMember(room: number, userId: string, made: MatrixEvent): () => void {
    const event = withLastFace(made, this.member(room, userId)?.event);
    const expected = { room, member: { userId, membership: membershipOf(event), event } };
    this.#expectedMembers.add(expected);
    return () => void this.#expectedMembers.delete(expected);
  }

  /** Whether the room shows something that the homeserver has yet to take. */
  isExpecting(room: number): boolean {
    return this.#expected.has(room) || this.#expected.has(0);
  }

  // Small values of a family, which it can make anew when they are gone

  kept<Value>(name: string): Value | undefined {
    return keptValue(this.#database, name);
  }

  keep(name: string, value: unknown): void {
    keepValue(this.#database, name, value);
  }
}

const storedRoom = ({ heroes, encryption, wholeMembers, ...room }: RoomRow): StoredRoom => ({
  ...room,
  heroes: heroes === null ? [] : JSON.parse(heroes),
  encryption: encryption === null ? undefined : JSON.parse(encryption),
  wholeMembers: wholeMembers === 1,
});

function membershipOf(event: MatrixEvent): Membership {
  const { membership } = event.content;
  return membership === "join" || membership === "invite" || membership === "knock" || membership === "ban"
    ? membership
    : "leave";
}

const isRemoval = ({ type, content }: MatrixEvent | StrippedEvent): boolean =>
  type === "m.room.member" && (content.membership === "leave" || content.membership === "ban");

/**
 * A kick, a ban and its end name nobody. The event before them does, unless it was another of them: then the name and
 * picture stay by which the room knew the person.
 */
function withLastFace<Event extends MatrixEvent | StrippedEvent>(
  removal: Event,
  known: MatrixEvent | undefined,
): Event {
  const unsigned = "unsigned" in removal ? removal.unsigned : undefined;
  const last = known && isRemoval(known) ? known.unsigned?.prev_content : known?.content;
  return { ...removal, unsigned: { ...unsigned, prev_content: { ...last, ...unsigned?.prev_content } } };
}
