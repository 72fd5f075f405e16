import type { SearchFilters, SearchSort } from "../../shared/core-port/reading.ts";
import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import { within } from "../../shared/within.ts";
import { MESSAGES } from "../events/event-kinds.ts";
import { texts } from "../matrix-event.ts";
import { whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventSource } from "../timeline/event-source.ts";

const HITS_A_PAGE = 100;
const EVENTS_A_PAGE = 250;
const PINS_AT_ONCE = 8;

/** What the reader searches for, and where. */
export interface MessageSearch {
  readonly rooms: readonly RoomSummary[];
  readonly words: string;
  readonly filters: SearchFilters;
  readonly sort: SearchSort;
}

/** Brings in one answer of the homeserver's; gives whether there is more to ask for. */
type Ask = () => Promise<boolean>;

/**
 * What only the homeserver has of a search: it is asked step by step for rooms whose history is not all here. Where there are
 * no words to look for, or it can't read them, it gives the history itself.
 */
export class HomeserverSearch {
  readonly #context: SessionContext;
  readonly #source: EventSource;
  readonly #search: MessageSearch;
  readonly #end: AbortSignal;
  #asks: readonly Ask[];
  /** An answer came when nobody waited for it any more: what it brought is still to be looked through. */
  #cameLate = false;

  constructor(context: SessionContext, source: EventSource, search: MessageSearch, end: AbortSignal) {
    this.#context = context;
    this.#source = source;
    this.#search = search;
    this.#end = end;
    const { words, filters } = search;
    const plain = this.#roomIds("Plain");
    const sealed = this.#roomIds("Encrypted").map((roomId) => () => this.#history(roomId));
    if (filters.pinned) this.#asks = this.#missingPins();
    else if (words === "") this.#asks = [...this.#histories(plain), ...sealed];
    else this.#asks = [...(plain.length > 0 ? [this.#wordsAsked(plain)] : []), ...sealed];
  }

  get hasMore(): boolean {
    return this.#asks.length > 0 || this.#cameLate;
  }

  /**
   * Brings in the next answer, of each room in turn; gives whether it came in time. After a failure that may pass, and a
   * silence, the same is asked again.
   */
  async step(limitMs: number): Promise<boolean> {
    if (this.#cameLate) {
      this.#cameLate = false;
      return true;
    }
    let isWaitedFor = true;
    const answer = this.#next().then(() => {
      this.#cameLate ||= !isWaitedFor;
    });
    isWaitedFor = await within(limitMs, answer);
    return isWaitedFor;
  }

  async #next(): Promise<void> {
    const [ask] = this.#asks;
    if (!ask) return;
    const hasMore = await ask().catch(whereRefusedForGood(() => false));
    this.#asks = [...this.#asks.filter((one) => one !== ask), ...(hasMore ? [ask] : [])];
  }

  #roomIds(kind: "Plain" | "Encrypted"): readonly string[] {
    const { rooms, events } = this.#context;
    return this.#search.rooms.flatMap(({ roomId }) => {
      const room = rooms.room(roomId);
      if (!room || (room.encryption === undefined) !== (kind === "Plain")) return [];
      return events.live(room.number)?.before === undefined ? [] : [roomId];
    });
  }

  /** The messages that hold the words, as the homeserver finds them. */
  #wordsAsked(roomIds: readonly string[]): Ask {
    const { words, filters, sort } = this.#search;
    const isRanked = sort === "MostRelevant";
    const senders = filters.from.length > 0 ? { senders: filters.from } : {};
    const criteria = {
      search_term: words,
      keys: ["content.body"],
      order_by: isRanked ? "rank" : "recent",
      filter: { rooms: roomIds, limit: HITS_A_PAGE, ...senders },
    };
    let from: string | undefined;
    return async () => {
      const asked = from;
      const page = await this.#context.homeserver
        .search(criteria, asked, this.#end)
        .catch(whereRefusedForGood(() => undefined));
      // Not every homeserver searches.
      if (!page) {
        this.#asks = [...this.#asks, ...this.#histories(roomIds)];
        return false;
      }
      const byRoom = Map.groupBy(page.found, ({ roomId }) => roomId);
      for (const [roomId, found] of byRoom) {
        if (!roomIds.includes(roomId)) continue;
        await this.#source.keep(
          roomId,
          found.map(({ event }) => event),
        );
      }
      const isPast = !isRanked && this.#isPast(Math.min(...page.found.map(({ event }) => event.origin_server_ts)));
      const hasMore = page.next_batch !== undefined && page.next_batch !== asked && !isPast;
      from = page.next_batch;
      return hasMore;
    };
  }

  #histories(roomIds: readonly string[]): readonly Ask[] {
    const { from, has } = this.#search.filters;
    const isOfFiles = has.length > 0 && !has.includes("Link");
    if (from.length === 0 && !isOfFiles) return roomIds.map((roomId) => () => this.#history(roomId));
    const filter = {
      types: [...MESSAGES],
      ...(from.length > 0 ? { senders: from } : {}),
      ...(isOfFiles ? { contains_url: true } : {}),
    };
    return roomIds.map((roomId) => this.#filtered(roomId, filter));
  }

  /** The part of a room's history that a filter of the homeserver's lets through. */
  #filtered(roomId: string, filter: object): Ask {
    const { rooms, events } = this.#context;
    let from = events.live(rooms.ensure(roomId))?.before;
    return async () => {
      const asked = from;
      const page = await this.#source.matching(roomId, filter, asked, HITS_A_PAGE);
      const hasMore = page.next !== undefined && page.next !== asked && !this.#isPast(page.since);
      from = page.next;
      return hasMore;
    };
  }

  /** The next older part of a room's history. It stays: the next search begins behind it. */
  async #history(roomId: string): Promise<boolean> {
    const { rooms, events } = this.#context;
    const room = rooms.ensure(roomId);
    const run = events.live(room);
    if (run?.before === undefined) return false;
    await this.#source.page(roomId, run, EVENTS_A_PAGE);
    const [oldest] = events.page(room, run.segment, 1, Number.MIN_SAFE_INTEGER);
    return events.live(room)?.before !== undefined && !this.#isPast(oldest?.event.origin_server_ts ?? 0);
  }

  #missingPins(): readonly Ask[] {
    const { rooms, events } = this.#context;
    const missing = this.#search.rooms.flatMap(({ roomId }) => {
      const pinned = texts(rooms.stateContent(rooms.ensure(roomId), "m.room.pinned_events").pinned);
      return pinned.filter((eventId) => !events.placeOf(eventId)).map((eventId) => ({ roomId, eventId }));
    });
    return Array.from({ length: Math.ceil(missing.length / PINS_AT_ONCE) }, (_, part) => async () => {
      const some = missing.slice(part * PINS_AT_ONCE, (part + 1) * PINS_AT_ONCE);
      await Promise.all(some.map(({ roomId, eventId }) => this.#source.single(roomId, eventId)));
      return false;
    });
  }

  /** Whether messages of that time, and so all older ones, are too old for the search. */
  #isPast(time: number): boolean {
    return time < (this.#search.filters.fromMs ?? 0);
  }
}
