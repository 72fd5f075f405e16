import type { MessageItem } from "../../shared/core-port/messages.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import type { Batch } from "../../shared/list-diff.ts";
import { atTime } from "../at-time.ts";
import { answeredBy, POLL_END, threadRootOf } from "../events/event-kinds.ts";
import type { RoomView } from "../events/room-view.ts";
import type { Follower } from "../interface.ts";
import { isUploading, type Outbox, type OutgoingMessage } from "../sending/outbox.ts";
import { relationTo } from "../sending/outgoing-content.ts";
import type { RoomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import type { History } from "./history.ts";
import { itemOf, type OwnItem } from "./item-builder.ts";
import type { ItemSources } from "./item-sources.ts";
import { type Entry, type Layout, rowsOf } from "./layout.ts";
import { pollEnder, pollEndOf } from "./polls.ts";
import { FULLY_READ } from "./reading.ts";
import type { RelationLookup } from "./relation-lookup.ts";
import { rowChanges } from "./row-changes.ts";

interface RowsFollower {
  readonly onChanges: (changes: Batch<MessageItem>) => void;
  /** What it was told last; none before the first time. */
  rows: readonly MessageItem[] | undefined;
}

interface TimelineRowsOptions {
  readonly context: SessionContext;
  readonly sources: ItemSources;
  readonly lookup: RelationLookup;
  readonly history: History;
  readonly outbox: Outbox;
  /** The root of the thread that the timeline shows. */
  readonly threadRootId: string | undefined;
  /** The event that a room's timeline was opened for: it is shown even when it lies in a thread. */
  readonly aroundEventId: string | undefined;
  /** A poll is shown for the first time: votes from outside of the loaded history may be missing. */
  readonly onPoll: (eventId: string) => void;
  /** Somebody wrote here, or is quoted, whom the room does not know so far. */
  readonly onStranger: (userId: string) => void;
  /** The event that the reader has read last, on whichever device. */
  readonly readUpTo: () => string | undefined;
  /** The event that they have read last in this timeline, since it is open. */
  readonly seenUpTo: () => string | undefined;
}

/** With fewer rows a live timeline reaches further back in the store, this many events at a time. */
export const FIRST_ROWS = 30;
export const PAGE_EVENTS = 50;
const MOST_PAGES = 8;

let markers = 0;

/**
 * The rows of an open timeline. Each event's row is memoised: built once and kept until something touches it, so a new
 * message costs its own row and those that it changes.
 */
export class TimelineRows {
  readonly #options: TimelineRowsOptions;
  readonly #entries = new Map<string, Entry>();
  readonly #plainRows = new Map<string, OwnItem>();
  /** The rows of messages that no sync has brought back. They are few: whatever touches a row has them built anew. */
  #built = new WeakMap<OutgoingMessage, OwnItem>();
  readonly #followers = new Set<RowsFollower>();
  #rows: readonly MessageItem[] = [];
  /** The event that each of the others has read last, by their ids; whoever read last comes last. */
  readonly #receipts = new Map<string, string>();
  #readers: ReadonlyMap<string, readonly PersonFace[]> = new Map();
  #marker: Layout["marker"];
  /** The event whose marker still has to be placed, once it is loaded. */
  #markerDue: string | undefined;
  /** Ends the wait for the next poll whose time runs out. */
  #endWait: (() => void) | undefined;
  #isClosed = false;
  /** The transactions of this timeline's messages that were on their way out at the last look. */
  #lastOutgoing: ReadonlySet<string> = new Set();

  constructor(options: TimelineRowsOptions) {
    this.#options = options;
    this.#markerDue = options.readUpTo();
    this.#readReceipts();
    this.refresh();
  }

  get rows(): readonly MessageItem[] {
    return this.#rows;
  }

  follow(onChanges: RowsFollower["onChanges"]): Follower {
    const follower: RowsFollower = { onChanges, rows: undefined };
    this.#followers.add(follower);
    // Nobody is called back before the call has returned.
    queueMicrotask(() => this.#tell());
    return { close: () => void this.#followers.delete(follower) };
  }

  /** Takes in what a step changed in the room. What came out of its reader's sight stands under a line. */
  take(change: RoomChange, isOutOfSight = false): void {
    const { context, sources, threadRootId } = this.#options;
    const people = sources.view.take(change);
    if (people === "everybody" || people.size > 0) {
      this.#entries.clear();
      this.#built = new WeakMap();
      this.#placeReaders();
    }
    for (const { event, live } of change.events) {
      // What was kept from the reader until now may be quoted already.
      if (!live) this.touch(event.event_id);
      this.#touchRelated(context.events.byId(event.event_id));
    }
    for (const eventId of change.changedEvents) {
      this.touch(eventId);
      this.#touchRelated(context.events.byId(eventId));
    }
    if (change.receipts.length > 0) {
      this.#readReceipts(change.receipts);
      if (threadRootId === undefined && change.receipts.includes(context.userId)) {
        for (const [id, { item }] of this.#entries) if (item?.thread) this.#entries.delete(id);
      }
    }
    const isReadOn = change.accountData.includes(FULLY_READ) || this.#isReadElsewhere(change);
    if (isReadOn) this.#marker &&= { ...this.#marker, after: undefined };
    if (isReadOn || isOutOfSight) this.#markerDue = this.#options.readUpTo();
    this.refresh();
  }

  /** What is read here leaves the line where it was found. */
  #isReadElsewhere({ receipts }: RoomChange): boolean {
    const { context, readUpTo, seenUpTo } = this.#options;
    return receipts.includes(context.userId) && readUpTo() !== seenUpTo();
  }

  /** The row of an event, and those that quote it or tell of its end, have to be built anew. */
  touch(eventId: string): void {
    this.#entries.delete(eventId);
    this.#built = new WeakMap();
    for (const [id, { item, endedPollId }] of this.#entries) {
      if (item?.replyEventId === eventId || endedPollId === eventId) this.#entries.delete(id);
    }
  }

  /** The rows that pass have to be built anew. */
  touchAll(passes: (item: OwnItem) => boolean): void {
    for (const [id, { item }] of this.#entries) if (!item || passes(item)) this.#entries.delete(id);
    this.#built = new WeakMap();
    this.refresh();
  }

  /** Brings the rows up to date and tells the followers what changed. */
  refresh(): void {
    const { history, sources, threadRootId } = this.#options;
    const outgoing = this.#outgoing();
    // Whoever writes looks for their message at the room's end.
    if (outgoing.some(({ transactionId }) => !this.#lastOutgoing.has(transactionId))) history.toPresent();
    this.#lastOutgoing = new Set(outgoing.map(({ transactionId }) => transactionId));
    let ids = history.ids();
    let entries = this.#entriesOf(ids);
    // The last events may all be reactions, or replies in threads, which show no rows here.
    for (let page = 0; page < MOST_PAGES && history.isLive && isShort(entries); page += 1) {
      if (!history.reachBack(PAGE_EVENTS)) break;
      ids = history.ids();
      entries = this.#entriesOf(ids);
    }
    if (threadRootId !== undefined) entries = this.#withPollEnds(entries);
    const shown = new Set(entries.map(({ eventId }) => eventId));
    // What the history has let go of is built anew for a reader who comes back to it.
    if (this.#entries.size > shown.size) {
      for (const id of this.#entries.keys()) if (!shown.has(id)) this.#entries.delete(id);
    }
    if (history.isLive) entries.push(...this.#outgoingEntries(outgoing, shown));
    this.#placeMarker(entries);
    this.#rows = rowsOf(
      {
        entries,
        startId: threadRootId === undefined && history.isComplete ? `start ${sources.view.roomId}` : undefined,
        gapId: history.isBehind ? `gap after ${ids.at(-1)}` : undefined,
        marker: this.#marker,
        readers: this.#readers,
      },
      this.#plainRows,
    );
    this.#awaitPollEnd();
    this.#tell();
  }

  close(): void {
    this.#isClosed = true;
    this.#endWait?.();
    this.#followers.clear();
  }

  /** A poll whose time is over shows its end, whether or not its maker is there to send one. */
  #awaitPollEnd(): void {
    this.#endWait?.();
    // A page may come after its reader has gone.
    if (this.#isClosed) return;
    const running = this.#rows.filter(({ poll }) => poll?.endsAtMs !== undefined && !poll.hasEnded);
    const next = Math.min(...running.map(({ poll }) => poll?.endsAtMs ?? Number.POSITIVE_INFINITY));
    if (running.length > 0) this.#endWait = atTime(next, () => this.touchAll(({ poll }) => poll !== undefined));
  }

  #tell(): void {
    for (const follower of [...this.#followers]) {
      const { rows } = follower;
      if (rows === this.#rows) continue;
      const changes = rows ? rowChanges(rows, this.#rows) : [{ kind: "Reset" as const, values: this.#rows }];
      follower.rows = this.#rows;
      if (changes.length > 0) follower.onChanges(changes);
    }
  }

  #entriesOf(ids: readonly string[]): Entry[] {
    const missing = ids.filter((id) => !this.#entries.has(id));
    return this.#options.lookup.during(missing, () => ids.map((id) => this.#entry(id)));
  }

  /** A thread's history holds its replies alone, and not what ends a poll among them. */
  #withPollEnds(entries: readonly Entry[]): Entry[] {
    const { context, history, sources } = this.#options;
    const all = [...entries];
    for (const { eventId, item } of entries) {
      const poll = item?.poll?.hasEnded ? context.events.byId(eventId) : undefined;
      const ender = poll && pollEnder(poll, sources)?.event.event_id;
      if (!ender) continue;
      const end = this.#entry(ender);
      const later = all.findIndex(({ time }) => time > end.time);
      if (later >= 0 || history.isLive) all.splice(later < 0 ? all.length : later, 0, end);
    }
    return all;
  }

  #entry(eventId: string): Entry {
    const known = this.#entries.get(eventId);
    if (known) return known;
    const { context, sources, onPoll, onStranger } = this.#options;
    const stored = context.events.byId(eventId);
    const shown = stored && this.#shown(stored);
    const endedPollId = stored && POLL_END.includes(stored.event.type) ? stored.relation?.target : undefined;
    const endedPoll = endedPollId === undefined ? undefined : context.events.byId(endedPollId);
    const endsHere = endedPoll && threadRootOf(endedPoll) === this.#options.threadRootId;
    const item = shown && itemOf(shown, sources);
    const entry: Entry = {
      eventId,
      time: stored?.event.origin_server_ts ?? 0,
      position: stored?.position,
      item,
      pollEnd: stored && endsHere ? pollEndOf(stored, sources) : undefined,
      endedPollId,
    };
    this.#entries.set(eventId, entry);
    if (item?.poll) onPoll(eventId);
    for (const person of [item?.senderId, item?.reply?.senderId, item?.thread?.latest?.senderId]) {
      if (person !== undefined && sources.view.nameOf(person) === undefined) onStranger(person);
    }
    if (endedPollId !== undefined) {
      // It may have begun long before what is loaded.
      if (!endedPoll) sources.missing(endedPollId);
      onPoll(endedPollId);
    }
    return entry;
  }

  /** The event as this timeline shows it; none for one that belongs into another timeline of the room. */
  #shown(stored: StoredEvent): StoredEvent | undefined {
    const { threadRootId, aroundEventId } = this.#options;
    const { event } = stored;
    const rootId = threadRootOf(stored);
    if (rootId === threadRootId || event.event_id === threadRootId) return stored;
    if (rootId === undefined || event.event_id !== aroundEventId) return undefined;
    if (answeredBy(event.content) !== undefined) return stored;
    // Away from its thread a reply quotes the message that the thread hangs on, which leads the reader there.
    return { ...stored, event: { ...event, content: { ...event.content, ...relationTo({ answers: rootId }) } } };
  }

  #outgoing(): readonly OutgoingMessage[] {
    const { outbox, sources, threadRootId } = this.#options;
    return outbox.of(sources.view.roomId).filter(({ thread }) => thread === threadRootId);
  }

  /** What this device has sent and no sync has brought back yet. */
  #outgoingEntries(outgoing: readonly OutgoingMessage[], known: ReadonlySet<string>): readonly Entry[] {
    return outgoing
      .filter(({ eventId }) => !(eventId !== undefined && known.has(eventId)))
      .map((message) => ({
        eventId: message.eventId ?? message.transactionId,
        time: message.time,
        item: this.#outgoingItem(message),
      }));
  }

  #outgoingItem(message: OutgoingMessage): OwnItem | undefined {
    const built = this.#built.get(message);
    if (built) return built;
    const { sources } = this.#options;
    const item = itemOf(outgoingEvent(message, sources.view), sources, {
      sendState: message.state,
      uploadPercent: message.uploadPercent,
      isUploading: isUploading(message),
      failure: message.failure,
    });
    if (item) this.#built.set(message, item);
    return item;
  }

  /** An event that belongs to another one changes that one's row, and an edited reply the line under its thread's first. */
  #touchRelated(stored: StoredEvent | undefined): void {
    const { type, target } = stored?.relation ?? {};
    if (target === undefined || type === "m.in_reply_to") return;
    this.touch(target);
    if (type === "m.replace") this.#touchRelated(this.#options.context.events.byId(target));
  }

  /**
   * The line is drawn once, above the first message of others that was unread then, and below the reader's own before that. It
   * moves only as they read on elsewhere.
   */
  #placeMarker(entries: readonly Entry[]): void {
    const readUpTo = this.#markerDue;
    if (readUpTo === undefined) return;
    const index = entries.findIndex(({ eventId }) => eventId === readUpTo);
    if (index === -1) return;
    const later = entries.slice(index + 1);
    const first = later.findIndex(({ item }) => item && !item.isOwn && item.kind !== "System");
    const isUnread = first !== -1;
    // What came may lie behind the loaded rows.
    if (isUnread || this.#options.history.isLive) this.#markerDue = undefined;
    if (!isUnread) {
      if (this.#marker?.after === undefined) this.#marker = undefined;
      return;
    }
    if (!this.#marker) markers += 1;
    const itemId = this.#marker?.itemId ?? `read marker ${markers}`;
    const own = later.slice(0, first).findLast(({ item }) => item?.isOwn && item.kind !== "System");
    this.#marker = { itemId, after: own?.eventId ?? readUpTo };
  }

  /** Takes in the newest receipts for this timeline, of some people or of everybody. */
  #readReceipts(people?: readonly string[]): void {
    const { context, sources, threadRootId } = this.#options;
    const receipts = context.database.all<{ user_id: string; event_id: string }>(
      `SELECT user_id, event_id, max(time) FROM receipt
       WHERE room = ? AND type = 'm.read' AND thread IN (?, ?) AND user_id <> ?
       ${people ? "AND user_id IN (SELECT value FROM json_each(?))" : ""} GROUP BY user_id ORDER BY time`,
      sources.view.room,
      threadRootId ?? "main",
      threadRootId ?? "",
      context.userId,
      ...(people ? [JSON.stringify(people)] : []),
    );
    for (const { user_id: userId, event_id: eventId } of receipts) {
      this.#receipts.delete(userId);
      this.#receipts.set(userId, eventId);
    }
    this.#placeReaders();
  }

  /** Who has read up to which event and no further; whoever read last comes first. */
  #placeReaders(): void {
    const readers = new Map<string, PersonFace[]>();
    for (const [userId, eventId] of [...this.#receipts].reverse()) {
      const face = this.#options.sources.view.face(userId);
      const known = readers.get(eventId);
      if (known) known.push(face);
      else readers.set(eventId, [face]);
    }
    this.#readers = readers;
  }
}

const isShort = (entries: readonly Entry[]): boolean => entries.filter(({ item }) => item).length < FIRST_ROWS;

/** A message on its way out as the event that it will be. */
export function outgoingEvent(message: OutgoingMessage, view: RoomView): StoredEvent {
  const { type, content, thread, time, eventId, transactionId } = message;
  return {
    room: view.room,
    segment: 0,
    position: 0,
    event: { event_id: eventId ?? "", type, sender: view.userId, origin_server_ts: time, content },
    encrypted: false,
    locked: undefined,
    transactionId,
    relation: thread === undefined ? undefined : { type: "m.thread", target: thread },
  };
}
