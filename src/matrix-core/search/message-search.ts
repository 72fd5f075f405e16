import { present } from "../../shared/core-port/present.ts";
import type { RoomHits, SearchHit, SearchResults } from "../../shared/core-port/reading.ts";
import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import { folded } from "../../shared/folded.ts";
import { Logger } from "../../shared/log.ts";
import { isRedacted } from "../events/event-kinds.ts";
import { ignoredPeople } from "../events/ignored.ts";
import { type RoomView, viewRoom } from "../events/room-view.ts";
import { texts } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventSource } from "../timeline/event-source.ts";
import { type Found, findMessages, type MessageQuery } from "./find-messages.ts";
import { HomeserverSearch, type MessageSearch } from "./homeserver-search.ts";
import { hitOf } from "./search-hit.ts";
import type { SearchIndex } from "./search-index.ts";

const log = new Logger("matrix-core/search/message-search");

/** As many as are shown before the reader asks for more. */
const MOST_HITS = 100;
/** Of several rooms none has more among them, so that the next one is not far down. */
const MOST_OF_ROOM = 20;
/** However much another room has, so many of each are there. */
const HITS_OF_EACH = 3;

/** So much is asked of the homeserver before the reader says that it should go on: it counts every request. */
const MOST_ANSWERS = 10;
/** And so much where there is enough to show, to count the rest if it is not far more. */
const ANSWERS_TO_COUNT = 3;
const LONGEST_MS = 10_000;

/**
 * Searches the messages that this device has seen, encrypted ones too, and then on the homeserver. What is found first comes
 * first; the next results have it all, with what has been found since.
 */
export class MessageSearching {
  readonly #context: SessionContext;
  readonly #source: EventSource;
  readonly #index: SearchIndex;
  readonly #search: MessageSearch;
  readonly #end: AbortSignal;
  readonly #places = new Map<number, { readonly summary: RoomSummary; readonly view: RoomView }>();
  readonly #words: readonly string[];
  #results: AsyncGenerator<SearchResults, undefined>;
  #found: readonly Found[] = [];
  /** How many hits of a room the reader has. */
  readonly #given = new Map<number, number>();

  constructor(
    context: SessionContext,
    source: EventSource,
    index: SearchIndex,
    search: MessageSearch,
    end: AbortSignal,
  ) {
    this.#context = context;
    this.#source = source;
    this.#index = index;
    this.#search = search;
    this.#end = end;
    const { rooms } = context;
    for (const summary of search.rooms) {
      const room = rooms.numberOf(summary.roomId);
      if (room !== undefined) this.#places.set(room, { summary, view: viewRoom(context, room, summary.roomId) });
    }
    this.#words = folded(search.words).match(/\S+/g) ?? [];
    this.#results = this.#run();
  }

  /** Waits for the next results; nothing where the last ones had it all. After a failure it begins anew. */
  async next(): Promise<SearchResults | undefined> {
    try {
      return (await this.#results.next()).value;
    } catch (error) {
      this.#results = this.#run();
      throw error;
    }
  }

  /** The next hits of a room, after those that were given. */
  async moreIn(roomId: string): Promise<readonly SearchHit[]> {
    const room = this.#context.rooms.numberOf(roomId);
    if (room === undefined) return [];
    const from = this.#given.get(room) ?? 0;
    const more = this.#found.filter((one) => one.room === room).slice(from, from + MOST_HITS);
    this.#given.set(room, from + more.length);
    await this.#meetWriters(more);
    return more.flatMap((one) => this.#hitOf(one) ?? []);
  }

  async *#run(): AsyncGenerator<SearchResults, undefined> {
    const homeserver = new HomeserverSearch(this.#context, this.#source, this.#search, this.#end);
    // The oldest messages that are here are not the oldest ones.
    const isOldest = this.#search.sort === "Oldest";
    if (!(await this.#find(MOST_HITS))) {
      if (!isOldest || !homeserver.hasMore) yield this.#told("Coming");
      await this.#find();
    }
    const hasMore = (): boolean => homeserver.hasMore && !this.#end.aborted;
    for (let enough = MOST_HITS; hasMore(); enough = this.#found.length + MOST_HITS) {
      const limit = performance.now() + LONGEST_MS;
      for (let answers = 0; answers < MOST_ANSWERS && hasMore() && performance.now() < limit; answers += 1) {
        if (!isOldest && this.#found.length >= enough && answers >= ANSWERS_TO_COUNT) break;
        if (!isOldest) yield this.#told("Coming");
        try {
          if (!(await homeserver.step(limit - performance.now()))) break;
        } catch (error) {
          log.debug("the homeserver did not search along", { error });
          break;
        }
        await this.#find();
        await this.#meetWriters(this.#found.slice(0, MOST_HITS));
      }
      if (hasMore()) yield this.#told("OnHomeserver");
    }
    yield this.#told();
    return undefined;
  }

  /** Looks through what is here; gives whether that was all of it. */
  async #find(most?: number): Promise<boolean> {
    const { filters, sort } = this.#search;
    const query: MessageQuery = {
      rooms: new Set(this.#places.keys()),
      words: this.#words,
      filters,
      pinned: filters.pinned === undefined ? new Set() : pinnedIn(this.#context, this.#places.keys()),
      ignored: ignoredPeople(this.#context.rooms),
      sort,
    };
    const { found, isWhole } = await findMessages(this.#index, query, this.#end, most);
    this.#found = found;
    return isWhole;
  }

  #told(left?: SearchResults["left"]): SearchResults {
    const mostOfRoom = this.#places.size > 1 ? MOST_OF_ROOM : MOST_HITS;
    const rooms = new Map<number, { count: number; readonly hits: SearchHit[] }>();
    for (const [place, one] of this.#found.entries()) {
      const of = rooms.get(one.room) ?? { count: 0, hits: [] };
      rooms.set(one.room, of);
      const most = place < MOST_HITS ? mostOfRoom : HITS_OF_EACH;
      const isShown = of.count < Math.max(most, this.#given.get(one.room) ?? 0);
      const hit = isShown ? this.#hitOf(one) : undefined;
      if (hit) of.hits.push(hit);
      if (hit || !isShown) of.count += 1;
    }
    const told = [...rooms].flatMap(([room, { count, hits }]): RoomHits[] => {
      const place = this.#places.get(room);
      this.#given.set(room, hits.length);
      return place && count > 0 ? [{ room: place.summary, count, hits }] : [];
    });
    return present({ rooms: told, left });
  }

  /** None where the message was deleted since it was found. */
  #hitOf({ number, room }: Found): SearchHit | undefined {
    const { events } = this.#context;
    const stored = events.byId(this.#index.eventId(number) ?? "");
    const view = this.#places.get(room)?.view;
    return stored && view && !isRedacted(stored) ? hitOf(stored, this.#words, view, events) : undefined;
  }

  async #meetWriters(found: readonly Found[]): Promise<void> {
    const { events } = this.#context;
    const messages = found.flatMap(({ number }) => events.byId(this.#index.eventId(number) ?? "") ?? []);
    const byRoom = Map.groupBy(messages, ({ room }) => this.#places.get(room)?.summary.roomId ?? "");
    const met = [...byRoom].map(([roomId, some]) =>
      this.#source.meet(
        roomId,
        some.map(({ event }) => event),
      ),
    );
    await Promise.all(met);
  }
}

/** The numbers of the messages that are pinned in these rooms. */
function pinnedIn({ database, rooms }: SessionContext, searched: Iterable<number>): ReadonlySet<number> {
  const ids = [...searched].flatMap((room) => texts(rooms.stateContent(room, "m.room.pinned_events").pinned));
  const rows = database.all<{ number: number }>(
    "SELECT number FROM event WHERE event_id IN (SELECT value FROM json_each(?))",
    JSON.stringify(ids),
  );
  return new Set(rows.map(({ number }) => number));
}
