import {
  type Content,
  contentOf,
  type MatrixEvent,
  type Relation,
  record,
  relationOf,
  text,
  typeOf,
} from "../matrix-event.ts";
import type { Vault } from "../secrets/vault.ts";
import type { Database, Value } from "./database.ts";
import { redactedContent } from "./redaction.ts";
import { messageIndexOf } from "./session-tables.ts";

/**
 * Why an event can't be read: its key has not come ("keys"), its sender keeps it from devices that are not verified
 * ("unverified") or from this one ("withheld"), or no key helps ("broken"). When a key comes after all, the event is
 * reported as changed. An event can also be kept from the reader because nobody can say that it is its sender's: its key
 * belongs to somebody else ("forged"), the sender is verified and never signed the device that wrote it ("device") or has
 * another identity since ("identity"), or the same message came under another event before ("repeated").
 */
export type Lock = "keys" | "unverified" | "withheld" | "broken" | "forged" | "device" | "identity" | "repeated";

/** What stays locked whatever comes. */
const isFinal = (lock: Lock): boolean => lock === "broken" || lock === "repeated";

/** An event on its way into the store. */
export interface IncomingEvent {
  readonly event: MatrixEvent;
  /** An encrypted event's clear type and content, or why it is still locked. */
  readonly clear?: { readonly type: string; readonly content: Content } | { readonly locked: Lock };
}

export interface StoredEvent {
  readonly room: number;
  readonly segment: number;
  readonly position: number;
  /** The event by its clear type and content; an event that is still locked keeps "m.room.encrypted". */
  readonly event: MatrixEvent;
  /** Whether it came encrypted. */
  readonly encrypted: boolean;
  readonly locked: Lock | undefined;
  /** The transaction id of an event that this device sent. */
  readonly transactionId: string | undefined;
  /** What it relates to, also when it was redacted since. An answered message relates as "m.in_reply_to". */
  readonly relation: Relation | undefined;
}

/** An unbroken run of a room's history. Positions grow with time and may be negative. */
export interface Segment {
  readonly segment: number;
  /** Where paging backwards goes on; none at the room's beginning. */
  readonly before: string | undefined;
  /**
   * The position of the sync at the gap that follows; none for the live segment. It is empty where nobody knows it: such a
   * segment is never joined on to a later one, which takes its events over instead.
   */
  readonly after: string | undefined;
}

interface EventRow {
  room: number;
  segment: number;
  position: number;
  event: string;
  clear: Uint8Array | null;
  undecrypted: Lock | null;
  transaction_id: string | null;
  relation: string | null;
  relation_type: string | null;
}

const EVENT_COLUMNS = "room, segment, position, event, clear, undecrypted, transaction_id, relation, relation_type";
const PURPOSE = "messages";

/** Holds for events that relate to a given one, the first value: of the same room, or of any while that one is not known. */
const RELATED = "relation = ?1 AND room = coalesce((SELECT room FROM event WHERE event_id = ?1), room)";

/** Stands for no segment: the event was asked for by itself, and no run of the history has reached it yet. */
export const LOOSE = 0;

/**
 * Rooms' histories. A history lies in segments: the sync lays on at the end of the live one, and begins a new one behind a
 * gap. Only the live one is read further back; where it meets the one before the gap, the two become one. What was asked for by
 * itself waits until it is reached. Writing methods expect to run in a transaction of the caller's.
 */
export class EventStore {
  readonly #database: Database;
  readonly #vault: Vault;
  #onLocked: (room: number, sessionId: string) => void = () => undefined;

  constructor(database: Database, vault: Vault) {
    this.#database = database;
    this.#vault = vault;
  }

  // Reading

  byId(eventId: string): StoredEvent | undefined {
    return this.#found("event_id = ?", eventId)[0];
  }

  #found(where: string, ...values: Value[]): StoredEvent[] {
    return this.#database
      .all<EventRow>(`SELECT ${EVENT_COLUMNS} FROM event WHERE ${where}`, ...values)
      .map((row) => this.#stored(row));
  }

  /** The event that this device sent under a transaction id, once a sync has brought it. */
  sentAs(room: number, transactionId: string): string | undefined {
    const sql = "SELECT event_id FROM event WHERE room = ? AND transaction_id = ?";
    return this.#database.value(sql, room, transactionId);
  }

  /**
   * Events that relate to another one ("m.replace", "m.annotation", "m.thread", "m.in_reply_to"), oldest first, those
   * that were redacted included. An event of another room relates to nothing here.
   */
  related(eventId: string, relationType?: string): StoredEvent[] {
    return relationType === undefined
      ? this.#found(`${RELATED} ORDER BY time, number`, eventId)
      : this.#found(`${RELATED} AND relation_type = ?2 ORDER BY time, number`, eventId, relationType);
  }

  /** The newest run of the room's history; none for a room without one. */
  live(room: number): Segment | undefined {
    return this.#segmentRow("SELECT * FROM segment WHERE room = ? AND after IS NULL ORDER BY segment DESC", room);
  }

  segment(room: number, segment: number): Segment | undefined {
    return this.#segmentRow("SELECT * FROM segment WHERE room = ? AND segment = ?", room, segment);
  }

  /** Where an event lies, without reading it. */
  placeOf(eventId: string): Pick<StoredEvent, "room" | "segment" | "position"> | undefined {
    return this.#database.get("SELECT room, segment, position FROM event WHERE event_id = ?", eventId);
  }

  /**
   * The event that lies `count` events before or after a position, or the last one on the way there; none when nothing
   * lies in that direction. Without a position it counts back from the segment's newest event.
   */
  stepFrom(
    room: number,
    segment: number,
    count: number,
    from: { readonly before?: number; readonly after?: number } = {},
  ): string | undefined {
    const [low, high, near, far] =
      from.after === undefined
        ? [Number.MIN_SAFE_INTEGER, (from.before ?? Number.MAX_SAFE_INTEGER) - 1, "DESC", "ASC"]
        : [from.after + 1, Number.MAX_SAFE_INTEGER, "ASC", "DESC"];
    return this.#database.value(
      `SELECT event_id FROM (SELECT event_id, position FROM event WHERE room = ? AND segment = ?
       AND position BETWEEN ? AND ? ORDER BY position ${near} LIMIT ?) ORDER BY position ${far} LIMIT 1`,
      room,
      segment,
      low,
      high,
      count,
    );
  }

  /** The ids of a stretch of a segment, oldest first. Both ends belong to it; an absent end is the segment's. */
  idsBetween(room: number, segment: number, from: number | undefined, to: number | undefined): readonly string[] {
    return this.#database.column(
      "SELECT event_id FROM event WHERE room = ? AND segment = ? AND position BETWEEN ? AND ? ORDER BY position",
      room,
      segment,
      from ?? Number.MIN_SAFE_INTEGER,
      to ?? Number.MAX_SAFE_INTEGER,
    );
  }

  /** The ids of a thread's known replies from a time on, oldest first. */
  threadIds(rootId: string, from: number): readonly string[] {
    return this.#database.column(
      `SELECT event_id FROM event WHERE ${RELATED} AND relation_type = 'm.thread' AND time >= ?2 ORDER BY time, number`,
      rootId,
      from,
    );
  }

  /** The rooms with events of these people that are kept back, as their identity or their device is not to be trusted. */
  roomsInDoubt(senders: Iterable<string>): readonly number[] {
    return this.#database.column(
      `SELECT DISTINCT room FROM event WHERE undecrypted IN ('identity', 'device')
       AND sender IN (SELECT value FROM json_each(?))`,
      JSON.stringify([...senders]),
    );
  }

  /** Events of the room whose keys are missing so far, newest first; those of one key with its session's id. */
  locked(room: number, limit: number, sessionId?: string): StoredEvent[] {
    const isLocked = "room = ?1 AND undecrypted NOT IN ('broken', 'repeated')";
    return sessionId === undefined
      ? this.#found(`${isLocked} ORDER BY time DESC LIMIT ?2`, room, limit)
      : this.#found(
          `${isLocked} AND event ->> '$.content.session_id' = ?3 ORDER BY time DESC LIMIT ?2`,
          room,
          limit,
          sessionId,
        );
  }

  // Writing

  /**
   * Adds what a sync brought to the end of the live segment, what came late too: its reader looks there. After a gap a new one
   * begins, which pages backwards from `before`. `since` is the position of the sync before the gap; it is empty where more is
   * missing than came since, and none where the whole account is told anew. Gives whether there is a gap.
   */
  appendLive(
    room: number,
    events: readonly IncomingEvent[],
    gap: { readonly before: string | undefined; readonly since: string | undefined } | undefined,
  ): boolean {
    const live = this.live(room)?.segment;
    const goesOn = live !== undefined && (!gap || (gap.since === undefined && this.#goesOnFrom(room, live, events)));
    if (live !== undefined && !goesOn) {
      this.#setEnd(room, live, "after", gap?.since ?? "");
      this.#dropEmpty(room, live);
    }
    const segment = goesOn ? live : this.#newSegment(room, isBeginning(events[0]) ? undefined : gap?.before);
    for (const incoming of events) this.#place(room, segment, this.#edge(room, segment, "max") + 1, incoming);
    return gap !== undefined && !goesOn;
  }

  /** Whether a run holds the older ones of these events. A few that are known could also have come late. */
  #goesOnFrom(room: number, segment: number, events: readonly IncomingEvent[]): boolean {
    const older = events.slice(0, Math.ceil(events.length / 2));
    return older.length > 0 && older.every(({ event }) => this.#segmentOf(room, event.event_id) === segment);
  }

  /**
   * Adds a page that the homeserver gave for the beginning of a segment, the newest event first. It goes on at `end`, or in
   * the segment before the gap: then the two become one.
   */
  addPage(room: number, segment: number, events: readonly IncomingEvent[], end: string | Segment | undefined): void {
    for (const incoming of events) {
      // What came late lies where the sync has told it.
      if (this.runOf(room, incoming.event.event_id) !== undefined) continue;
      this.#place(room, segment, this.#edge(room, segment, "min") - 1, incoming);
    }
    if (typeof end === "object") this.#join(room, end, segment);
    else this.#setEnd(room, segment, "before", isBeginning(events.at(-1)) ? null : (end ?? null));
  }

  /** Leaves a segment's events to the one that is read back to them. */
  giveUp(room: number, segment: number): void {
    this.#setEnd(room, segment, "after", "");
  }

  /** The segment before the gap at the beginning of another one. */
  runBefore(room: number, segment: number): Segment | undefined {
    return this.#segmentRow(
      "SELECT * FROM segment WHERE room = ? AND segment < ? AND after <> '' ORDER BY segment DESC",
      room,
      segment,
    );
  }

  /** The segment in which an event has its place for good. */
  runOf(room: number, eventId: string): number | undefined {
    return this.#database.value(
      `SELECT segment FROM event JOIN segment USING (room, segment) WHERE event_id = ? AND room = ? AND after IS NOT ''`,
      eventId,
      room,
    );
  }

  /**
   * Keeps events that were asked for by themselves, such as an answered message or the replies of a thread. Their positions
   * tell of their order among these alone.
   */
  addLoose(room: number, events: readonly IncomingEvent[]): void {
    for (const [index, incoming] of events.entries()) {
      if (!this.#insert(room, LOOSE, index, incoming)) this.#recount(room, incoming.event);
    }
  }

  /** Hears of each event that is written without its key: the key may have come just before. */
  whenLocked(listener: (room: number, sessionId: string) => void): void {
    this.#onLocked = listener;
  }

  /**
   * The event as the reader may see it. A homeserver can hand an encrypted message on once more, as another event: it is
   * locked wherever it isn't the event under which it was read first.
   */
  unlessRepeated(incoming: IncomingEvent): IncomingEvent {
    const { event, clear } = incoming;
    const [session, ciphertext] = [text(event.content.session_id), text(event.content.ciphertext)];
    if (!clear || "locked" in clear || session === undefined || ciphertext === undefined) return incoming;
    this.#database.run(
      `INSERT OR IGNORE INTO read_message VALUES (?1, ${messageIndexOf("?2")}, ?3)`,
      session,
      ciphertext,
      event.event_id,
    );
    const first = this.#database.value(
      `SELECT event_id FROM read_message WHERE session = ?1 AND message = ${messageIndexOf("?2")}`,
      session,
      ciphertext,
    );
    return first === event.event_id ? incoming : { event, clear: { locked: "repeated" } };
  }

  /** Gives a locked event its clear text, or another reason why it is locked. Says whether it can be read now. */
  unlock(event: MatrixEvent, opened: NonNullable<IncomingEvent["clear"]>): boolean {
    const { clear = opened } = this.unlessRepeated({ event, clear: opened });
    const isOpen = "content" in clear;
    this.#database.run(
      `UPDATE event SET type = coalesce(?, type), clear = ?, undecrypted = ?
       WHERE event_id = ? AND undecrypted IS NOT NULL`,
      isOpen ? typeOf(clear) : null,
      isOpen ? this.#vault.sealJson(PURPOSE, clear) : null,
      isOpen ? null : clear.locked,
      event.event_id,
    );
    return isOpen;
  }

  /**
   * Takes an event's content away for good, as a redaction in the same room asks. Gives what is left of it when it was
   * known. What it related to stays known: a deleted edit is no message, and a deleted reply still lies in its thread.
   */
  redact(room: number, redaction: MatrixEvent): MatrixEvent | undefined {
    const eventId = redaction.redacts ?? text(redaction.content.redacts);
    if (eventId === undefined) return undefined;
    const known = this.#database.value<string>(
      "SELECT event FROM event WHERE event_id = ? AND room = ?",
      eventId,
      room,
    );
    if (known === undefined) return undefined;
    const event = JSON.parse(known) as MatrixEvent;
    const redacted: MatrixEvent = {
      ...event,
      content: redactedContent(event),
      unsigned: { redacted_because: redaction },
    };
    this.#database.run(
      "UPDATE event SET event = ?, clear = NULL, undecrypted = NULL WHERE event_id = ?",
      JSON.stringify(redacted),
      eventId,
    );
    return redacted;
  }

  #place(room: number, segment: number, position: number, incoming: IncomingEvent): void {
    if (!this.#insert(room, segment, position, incoming)) this.#move(room, segment, position, incoming);
  }

  /** Says whether the event was new. */
  #insert(room: number, segment: number, position: number, incoming: IncomingEvent): boolean {
    const { event, clear } = this.unlessRepeated(incoming);
    const open = clear && "content" in clear ? clear : undefined;
    const named = relationOf(event.content) ?? (open && relationOf(open.content));
    // Some servers choose their events' ids, and what answers or edits itself would be nowhere.
    const relation = named?.target === event.event_id ? undefined : named;
    const reply = relation ? undefined : (repliedTo(event.content) ?? (open && repliedTo(open.content)));
    const values: Value[] = [
      room,
      segment,
      position,
      event.event_id,
      event.sender,
      event.origin_server_ts,
      typeOf(open ?? event),
      event.state_key ?? null,
      relation?.target ?? reply ?? null,
      relation?.type ?? (reply === undefined ? null : "m.in_reply_to"),
      event.unsigned?.transaction_id ?? null,
      JSON.stringify(event),
      open ? this.#vault.sealJson(PURPOSE, { type: open.type, content: open.content }) : null,
      clear && "locked" in clear ? clear.locked : null,
    ];
    if (clear && "locked" in clear && !isFinal(clear.locked)) {
      this.#onLocked(room, text(event.content.session_id) ?? "");
    }
    return (
      this.#database.run(
        `INSERT OR IGNORE INTO event (room, segment, position, event_id, sender, time, type, state_key, relation,
         relation_type, transaction_id, event, clear, undecrypted) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        ...values,
      ) > 0
    );
  }

  /** Takes over how many replies the homeserver counts by now in the thread of a known event. */
  #recount(room: number, { event_id: eventId, unsigned }: MatrixEvent): void {
    const relations = unsigned?.["m.relations"];
    if (!relations?.["m.thread"]) return;
    this.#database.run(
      `UPDATE event SET event = json_set(json_insert(event, '$.unsigned', json('{}')), '$.unsigned."m.relations"', json(?))
       WHERE event_id = ? AND room = ?`,
      JSON.stringify(relations),
      eventId,
      room,
    );
  }

  /** Moves a known event. One that was sent from here had the time of our own clock, and has the homeserver's now. */
  #move(room: number, segment: number, position: number, { event }: IncomingEvent): void {
    const left = this.#segmentOf(room, event.event_id) ?? LOOSE;
    this.#database.run(
      `UPDATE event SET segment = ?, position = ?, time = ?, event = json_set(event, '$.origin_server_ts', ?)
       WHERE event_id = ? AND room = ?`,
      segment,
      position,
      event.origin_server_ts,
      event.origin_server_ts,
      event.event_id,
      room,
    );
    this.#dropEmpty(room, left);
  }

  /** Nothing could meet a segment without events. */
  #dropEmpty(room: number, segment: number): void {
    this.#database.run(
      `DELETE FROM segment WHERE room = ?1 AND segment = ?2
       AND NOT EXISTS (SELECT 1 FROM event WHERE room = ?1 AND segment = ?2)`,
      room,
      segment,
    );
  }

  #segmentOf(room: number, eventId: string): number | undefined {
    return this.#database.value("SELECT segment FROM event WHERE event_id = ? AND room = ?", eventId, room);
  }

  /** A new live one. */
  #newSegment(room: number, before: string | undefined): number {
    const last = this.#database.value<number>("SELECT max(segment) FROM segment WHERE room = ?", room) ?? 0;
    const segment = last + 1;
    this.#database.run("INSERT INTO segment (room, segment, before) VALUES (?, ?, ?)", room, segment, before ?? null);
    return segment;
  }

  #segmentRow(sql: string, ...values: number[]): Segment | undefined {
    const row = this.#database.get<{ segment: number; before: string | null; after: string | null }>(sql, ...values);
    return row && { segment: row.segment, before: row.before ?? undefined, after: row.after ?? undefined };
  }

  #setEnd(room: number, segment: number, end: "before" | "after", token: string | null): void {
    this.#database.run(`UPDATE segment SET ${end} = ? WHERE room = ? AND segment = ?`, token, room, segment);
  }

  /** The position at one end of a segment; 0 for an empty one. */
  #edge(room: number, segment: number, end: "min" | "max"): number {
    const sql = `SELECT ${end}(position) FROM event WHERE room = ? AND segment = ?`;
    return this.#database.value(sql, room, segment) ?? 0;
  }

  /** Puts the events of the older segment before those of the newer one, which keeps its number. */
  #join(room: number, older: Segment, newer: number): void {
    const shift = this.#edge(room, newer, "min") - this.#edge(room, older.segment, "max") - 1;
    this.#database.run(
      "UPDATE event SET segment = ?, position = position + ? WHERE room = ? AND segment = ?",
      newer,
      shift,
      room,
      older.segment,
    );
    this.#setEnd(room, newer, "before", older.before ?? null);
    this.#database.run("DELETE FROM segment WHERE room = ? AND segment = ?", room, older.segment);
  }

  #stored(row: EventRow): StoredEvent {
    const event = JSON.parse(row.event) as MatrixEvent;
    const clear = row.clear ? this.#vault.openJson<{ type: string; content: Content }>(PURPOSE, row.clear) : undefined;
    return {
      room: row.room,
      segment: row.segment,
      position: row.position,
      event: { ...event, type: typeOf(clear ?? event), content: contentOf(event, clear) },
      encrypted: event.type === "m.room.encrypted",
      locked: row.undecrypted ?? undefined,
      transactionId: row.transaction_id ?? undefined,
      relation: row.relation === null ? undefined : { target: row.relation, type: row.relation_type ?? "" },
    };
  }
}

/** Nothing lies before a room's creation, whatever token the homeserver gives for it: no page has to be asked for. */
const isBeginning = (incoming: IncomingEvent | undefined): boolean =>
  incoming?.event.type === "m.room.create" && incoming.event.state_key === "";

function repliedTo(content: Content): string | undefined {
  return text(record(record(content["m.relates_to"])?.["m.in_reply_to"])?.event_id);
}
