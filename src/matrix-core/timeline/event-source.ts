import { within } from "../../shared/within.ts";
import { atOnce } from "../at-once.ts";
import { readPositionOf, readSince } from "../attention/unread.ts";
import { isRedacted } from "../events/event-kinds.ts";
import { type MatrixEvent, MESSAGES, relationOf, text } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import type { HistoryPage, RelationsPage } from "../session/answers.ts";
import { changesOf, roomChange } from "../session/changes.ts";
import type { Questions } from "../session/homeserver.ts";
import { HomeserverError, whereNotOffered, whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { IncomingEvent, Segment } from "../storage/event-store.ts";
import { takeOwnStep } from "../sync/own-step.ts";

/** Senders' names come along with a page, not the whole member list. */
const FILTER = JSON.stringify({ lazy_load_members: true });

/**
 * So many events are looked at for those that came late in a gap. They come first: where the last of these are known, the
 * others are no late ones.
 */
const LATE_AMONG = [100, 1000];
const KNOWN_ENOUGH = 10;

const NOTHING: HistoryPage = { chunk: [], state: [] };

/** How much of a history is read for what relates to one event, where there is no shorter way. */
const PAGES_SINCE = 10;
const PAGE_SINCE = 100;

const MATCHING_PAGE = 100;
/** Whoever was away, or ignored somebody, for years is not to wait for every word. */
const MOST_MATCHING_PAGES = 10;
/** The rest before each such page, which takes a while to decrypt: whatever the reader does goes before. */
const REST_MS = 300;

/** How long events wait for the names of who wrote them. */
const NAMES_MS = 1000;
const NAMES_AT_ONCE = 8;

/** A part of a room's history, by its events' ids in the order in which it was read. */
interface Stretch {
  readonly eventIds: readonly string[];
  /** Where the next one begins; none at the history's end. */
  readonly next: string | undefined;
}

/** Events of a kind out of a room's history. */
interface MatchingPage {
  readonly eventIds: readonly string[];
  /** The time of the oldest of them. */
  readonly since: number;
  /** Where the next page begins. */
  readonly next: string | undefined;
}

/**
 * Brings older events from the homeserver into the store: a room's history by pagination, threads, and single events.
 * Whoever asks reads them out of the store afterwards.
 */
export class EventSource {
  readonly #context: SessionContext;
  readonly #asked = new Map<string, Promise<boolean>>();
  readonly #whole = new Set<string>();
  /** Who was asked for by themselves, by room and id. */
  readonly #met = new Map<string, Promise<void>>();
  readonly #inTurn = atOnce(NAMES_AT_ONCE);

  constructor(context: SessionContext) {
    this.#context = context;
  }

  /**
   * Loads the page before the beginning of a room's live run. Where that meets the run before a gap, the two become one. Nothing
   * is taken in when there is another beginning meanwhile: whoever asked looks again.
   */
  async page(roomId: string, run: Segment, limit: number): Promise<void> {
    const { rooms, events } = this.#context;
    const room = rooms.ensure(roomId);
    const { chunk, state, end } = await this.#page(roomId, "b", run.before, limit);
    const older = events.runBefore(room, run.segment);
    const isOlder = ({ event_id: id }: MatrixEvent): boolean => (events.runOf(room, id) ?? run.segment) < run.segment;
    const meeting = chunk.findIndex(isOlder);
    const missed = meeting === -1 ? chunk : chunk.slice(0, meeting);
    const isMet = older !== undefined && (meeting !== -1 || end === undefined);
    const late = isMet ? await this.#cameLate(roomId, older.after, missed) : [];
    // Where nobody can say what came late, the older run is read anew, in the homeserver's order.
    const isReadAnew = late === undefined && meeting !== -1;
    const incoming = await this.#incoming(roomId, isReadAnew ? chunk : [...missed, ...(late ?? [])]);
    this.#write(roomId, incoming, () => {
      const now = events.live(room);
      if (now?.segment !== run.segment || now.before !== run.before) return;
      this.#learnMembers(room, state);
      if (isReadAnew && older) events.giveUp(room, older.segment);
      events.addPage(room, run.segment, incoming, isMet && !isReadAnew ? older : end);
    });
  }

  /**
   * Finds what came in a gap of the sync and has its place far before it, as what another server could not hand on for hours.
   * Whoever reads the gap backwards has met what they knew before they would come to it. `missed` is what they have just read.
   * Gives the newest first; nothing where there are more of them than a page holds.
   */
  async #cameLate(
    roomId: string,
    since: string | undefined,
    missed: readonly MatrixEvent[],
  ): Promise<readonly MatrixEvent[] | undefined> {
    const { rooms, events } = this.#context;
    const room = rooms.ensure(roomId);
    const read = new Set(missed.map(({ event_id: id }) => id));
    const isKnown = ({ event_id: id }: MatrixEvent): boolean => read.has(id) || events.runOf(room, id) !== undefined;
    let late: readonly MatrixEvent[] | undefined;
    for (const limit of LATE_AMONG) {
      const { chunk } = await this.#page(roomId, "f", since, limit).catch(whereRefusedForGood(() => NOTHING));
      // Behind all that is known lies only what the sync has yet to tell.
      const last = chunk.findLastIndex(isKnown);
      late = last === -1 && chunk.length > 0 ? undefined : chunk.slice(0, last + 1).filter((event) => !isKnown(event));
      if (chunk.slice(-KNOWN_ENOUGH).every(isKnown)) break;
    }
    return late?.toReversed();
  }

  /**
   * The position of an event in its room's history: after it, so that paging backwards gives it too. Fails with kind "NotFound"
   * when there is none.
   */
  async positionOf(roomId: string, eventId = ""): Promise<string> {
    const { homeserver, rooms, events } = this.#context;
    const { event, end } = await homeserver.context(roomId, eventId, { limit: 0, filter: FILTER });
    await this.keep(roomId, [event]);
    if (end !== undefined && events.placeOf(eventId)?.room === rooms.ensure(roomId)) return end;
    throw new HomeserverError({ kind: "NotFound", message: "the event is not in this room" });
  }

  /** Loads a stretch of a room's history by itself; gives its events' ids, and where the next one begins. */
  async stretch(roomId: string, dir: "b" | "f", from: string, limit: number): Promise<Stretch> {
    const { rooms, events } = this.#context;
    const room = rooms.ensure(roomId);
    const { chunk, state, end } = await this.#page(roomId, dir, from, limit);
    const incoming = await this.#incoming(roomId, chunk);
    this.#write(roomId, incoming, () => {
      this.#learnMembers(room, state);
      events.addLoose(room, incoming);
    });
    return { eventIds: chunk.map(({ event_id: id }) => id), next: end };
  }

  async #page(roomId: string, dir: "b" | "f", from: string | undefined, limit: number): Promise<HistoryPage> {
    const page = await this.#context.homeserver.messages(roomId, { dir, limit, filter: FILTER, from });
    // A page that ends where it began would be asked for again and again.
    return page.end === from ? { ...page, end: undefined } : page;
  }

  /**
   * Writes a stretch of the history. In a gap of the sync it may delete, edit or answer what was known before, which every
   * view of that has to hear, or mention the reader.
   */
  #write(roomId: string, incoming: readonly IncomingEvent[], write: () => void): void {
    const { rooms, events, database, userId } = this.#context;
    const room = rooms.ensure(roomId);
    const news = incoming.map(({ event }) => event).filter((event) => !events.placeOf(event.event_id)?.segment);
    const deletions = news.filter((event) => {
      const deleted = events.byId(event.redacts ?? text(event.content.redacts) ?? "");
      return event.type === "m.room.redaction" && deleted?.room === room && !isRedacted(deleted);
    });
    const told = news.flatMap(({ content }) => relationOf(content)?.target ?? []);
    const known = [...new Set(told)].filter((eventId) => events.placeOf(eventId)?.room === room);
    // Until the history reaches back to what was read last, all of it may wait. Later what is older than this device, or than
    // its reader's coming, was in no sync's gap.
    const mayWait = readPositionOf(database, userId, room)?.isExact === false;
    const since = mayWait ? 0 : readSince(this.#context, room);
    const missed = news.filter(({ type, origin_server_ts: time }) => MESSAGES.has(type) && time > since);
    const changed = [...known, ...missed.map(({ event_id: eventId }) => eventId)];
    if (deletions.length === 0 && changed.length === 0) {
      database.transaction(write);
      return;
    }
    takeOwnStep(this.#context, () => {
      write();
      const deleted = deletions.flatMap((event) => events.redact(room, event)?.event_id ?? []);
      return changesOf(roomChange({ room, roomId, changedEvents: [...changed, ...deleted] }));
    });
  }

  /** Loads older replies of a thread; gives where the next page begins, and the time of the oldest one loaded. */
  async thread(
    roomId: string,
    rootId: string,
    from: string | undefined,
    limit: number,
  ): Promise<{ readonly next: string | undefined; readonly since: number }> {
    const page = await this.#relations(roomId, rootId, "m.thread", { limit, from });
    await this.take(roomId, page.chunk.toReversed());
    if (page.next_batch === undefined) this.#whole.add(`m.thread ${rootId}`);
    return { next: page.next_batch, since: Math.min(...page.chunk.map((event) => event.origin_server_ts)) };
  }

  /** Whether all of a thread's replies were loaded, and no gap came since. */
  isThreadWhole(rootId: string): boolean {
    return this.#whole.has(`m.thread ${rootId}`);
  }

  /** Loads a page of the room's threads, those with the newest replies first; gives where the next one begins. */
  async threads(roomId: string, from: string | undefined, limit: number): Promise<string | undefined> {
    const page = await this.#context.homeserver
      .threads(roomId, { limit, from })
      .catch(whereNotOffered(() => this.#rootsOfReplies(roomId, limit)));
    await this.take(roomId, page.chunk);
    return page.next_batch;
  }

  /** The threads that have replies in the store, as far as their first messages are missing there. */
  async #rootsOfReplies(roomId: string, limit: number): Promise<RelationsPage> {
    const { database, rooms, homeserver } = this.#context;
    const roots = database.column<string>(
      `SELECT relation FROM event AS reply WHERE room = ? AND relation_type = 'm.thread'
       AND NOT EXISTS (SELECT 1 FROM event WHERE event_id = reply.relation)
       GROUP BY relation ORDER BY max(time) DESC LIMIT ?`,
      rooms.ensure(roomId),
      limit,
    );
    const found = await Promise.all(roots.map((root) => homeserver.event(roomId, root).catch(() => undefined)));
    return { chunk: found.filter((root) => root !== undefined) };
  }

  /**
   * Loads a page of a plain room's messages that carry files, the newest first; gives them and where the next begins.
   */
  files(roomId: string, from: string | undefined, limit: number): Promise<MatchingPage> {
    return this.matching(roomId, { types: ["m.room.message", "m.sticker"], contains_url: true }, from, limit);
  }

  /**
   * Loads what a filter lets through back to some time, as far as some pages reach. It is for what nobody waits for. Gives its
   * events' ids, the newest first, and where the rest begins if there is more.
   */
  async matchingSince(roomId: string, filter: object, since: number, from?: string): Promise<Stretch> {
    const { homeserver, closing } = this.#context;
    const found: string[] = [];
    let next = from;
    for (let count = 0; count < MOST_MATCHING_PAGES; count += 1) {
      await pause(REST_MS, closing);
      closing.throwIfAborted();
      const page = await this.matching(roomId, filter, next, MATCHING_PAGE, homeserver.background);
      found.push(...page.eventIds);
      next = page.next;
      if (next === undefined || page.since < since) return { eventIds: found, next: undefined };
    }
    return { eventIds: found, next };
  }

  /** Loads a page of what a filter of the homeserver's lets through. */
  async matching(
    roomId: string,
    filter: object,
    from: string | undefined,
    limit: number,
    homeserver: Questions["background"] = this.#context.homeserver,
  ): Promise<MatchingPage> {
    const { rooms, database } = this.#context;
    const page = await homeserver.messages(roomId, {
      dir: "b",
      limit,
      filter: JSON.stringify({ lazy_load_members: true, ...filter }),
      from,
    });
    // Whoever the page names needs not be asked for.
    database.transaction(() => this.#learnMembers(rooms.ensure(roomId), page.state));
    await this.take(roomId, page.chunk);
    return {
      eventIds: page.chunk.map((event) => event.event_id),
      since: Math.min(...page.chunk.map((event) => event.origin_server_ts)),
      next: page.end,
    };
  }

  /** Keeps events that an answer brought outside of a room's history, once it is known who wrote them. */
  async take(roomId: string, found: readonly MatrixEvent[]): Promise<void> {
    const senders = found.flatMap((event) => [event, ...attachedTo(event)]);
    await Promise.all([this.keep(roomId, found), this.meet(roomId, senders)]);
  }

  /** Stores what was found, also what may never be shown. */
  async keep(roomId: string, found: readonly MatrixEvent[]): Promise<void> {
    const { rooms, events, database } = this.#context;
    const incoming = await this.#incoming(roomId, found);
    database.transaction(() => events.addLoose(rooms.ensure(roomId), incoming));
  }

  /**
   * Learns how the room shows whoever wrote these messages, if that can be had soon. The sync tells only of those who spoke
   * since.
   */
  async meet(roomId: string, found: readonly MatrixEvent[]): Promise<void> {
    const writers = found.filter(({ type }) => MESSAGES.has(type)).map(({ sender }) => sender);
    await within(NAMES_MS, Promise.all(writers.map((person) => this.learnName(roomId, person))));
  }

  /** Learns the name of one person, however long it takes. */
  learnName(roomId: string, person: string): Promise<void> {
    const { rooms } = this.#context;
    const room = rooms.room(roomId);
    if (!room || room.wholeMembers || rooms.member(room.number, person)) return Promise.resolve();
    const who = `${roomId} ${person}`;
    const learning = this.#met.get(who) ?? this.#learnName(room.number, roomId, person);
    this.#met.set(who, learning);
    return learning;
  }

  async #learnName(room: number, roomId: string, person: string): Promise<void> {
    const { homeserver } = this.#context;
    const member = await this.#inTurn(() => homeserver.member(roomId, person)).catch(() => undefined);
    if (member) this.#learnMembers(room, [member]);
  }

  /**
   * The sync has left something out, as it does where the reader comes back to a room: what was whole before may not be any
   * more, and what was given or refused may be gone, or to be had.
   */
  gapCame(): void {
    for (const known of [this.#whole, this.#asked, this.#met]) known.clear();
  }

  /** Loads what relates to an event, such as the votes of a poll; once, since the sync tells the rest. */
  async related(roomId: string, eventId: string, relationType: string): Promise<boolean> {
    const what = `${relationType} ${eventId}`;
    if (this.#whole.has(what)) return false;
    this.#whole.add(what);
    try {
      await this.#related(roomId, eventId, relationType);
      return true;
    } catch (error) {
      this.#whole.delete(what);
      throw error;
    }
  }

  async #related(roomId: string, eventId: string, relationType: string): Promise<void> {
    let from: string | undefined;
    do {
      const page = await this.#relations(roomId, eventId, relationType, { limit: 100, from });
      await this.take(roomId, page.chunk.toReversed());
      from = page.next_batch;
    } while (from !== undefined);
  }

  /** Where the homeserver doesn't tell what relates to an event, the room's history after it holds that too. */
  #relations(
    roomId: string,
    eventId: string,
    relationType: string,
    query: { readonly from: string | undefined; readonly limit: number },
  ): Promise<RelationsPage> {
    const readHistory = async (): Promise<RelationsPage> => {
      await this.#historySince(roomId, eventId);
      return { chunk: [] };
    };
    return this.#context.homeserver.relations(roomId, eventId, relationType, query).catch(whereNotOffered(readHistory));
  }

  /** Loads the room's history from an event on, as far as a few pages reach. */
  async #historySince(roomId: string, eventId: string): Promise<void> {
    let from: string | undefined = await this.positionOf(roomId, eventId);
    for (let page = 0; from !== undefined && page < PAGES_SINCE; page += 1) {
      from = (await this.stretch(roomId, "f", from, PAGE_SINCE)).next;
    }
  }

  /**
   * Loads a single event; gives whether it is in the store then. One that can't be had is asked for again after a gap.
   */
  single(roomId: string, eventId: string): Promise<boolean> {
    const known = this.#asked.get(eventId);
    if (known) return known;
    const asked = this.#single(roomId, eventId).catch((error: unknown) => {
      if (error instanceof HomeserverError && error.mayPass) this.#asked.delete(eventId);
      return false;
    });
    this.#asked.set(eventId, asked);
    return asked;
  }

  /** Whether the homeserver has given the event, or refused it for good. */
  isSettled(eventId: string): boolean {
    return this.#asked.has(eventId);
  }

  /**
   * Brings in what the homeserver sent along with events: a message's last edit, a thread's last reply. Gives the ids of
   * the events that it belongs to.
   */
  async sentAlong(roomId: string, holders: readonly MatrixEvent[]): Promise<readonly string[]> {
    const { events, rooms, database } = this.#context;
    const found = holders.flatMap((holder) =>
      attachedTo(holder).flatMap((event) => (events.byId(event.event_id) ? [] : [{ holder, event }])),
    );
    if (found.length === 0) return [];
    const incoming = await this.#decrypted(
      roomId,
      found.map(({ event }) => event),
    );
    database.transaction(() => events.addLoose(rooms.ensure(roomId), incoming));
    return found.map(({ holder }) => holder.event_id);
  }

  async #single(roomId: string, eventId: string): Promise<boolean> {
    const { homeserver, events } = this.#context;
    if (!events.placeOf(eventId)) await this.take(roomId, [await homeserver.event(roomId, eventId)]);
    return true;
  }

  async #incoming(roomId: string, events: readonly MatrixEvent[]): Promise<readonly IncomingEvent[]> {
    await this.sentAlong(roomId, events);
    return this.#decrypted(roomId, events);
  }

  #decrypted(roomId: string, events: readonly MatrixEvent[]): Promise<readonly IncomingEvent[]> {
    return Promise.all(
      events.map(async (event) => {
        const isLocked = event.type === "m.room.encrypted" && event.state_key === undefined;
        if (!isLocked || event.unsigned?.redacted_because) return { event };
        return { event, clear: await this.#context.encryption.decrypt(roomId, event) };
      }),
    );
  }

  /** Takes the members in whom the room's state does not know: the page's own state is an old one. */
  #learnMembers(room: number, state: HistoryPage["state"]): void {
    const { rooms } = this.#context;
    for (const event of state) {
      if (event.type !== "m.room.member" || event.state_key === undefined) continue;
      if (!rooms.member(room, event.state_key)) rooms.setState(room, event);
    }
  }
}

function attachedTo(holder: MatrixEvent): readonly MatrixEvent[] {
  const relations = holder.unsigned?.["m.relations"];
  return [relations?.["m.replace"], relations?.["m.thread"]?.latest_event].filter((event) => event !== undefined);
}
