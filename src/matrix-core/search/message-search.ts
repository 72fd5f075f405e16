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
import { type MessageSearch, searchOnHomeserver } from "./homeserver-search.ts";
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
export function openSearch(
  context: SessionContext,
  source: EventSource,
  index: SearchIndex,
  search: MessageSearch,
  end: AbortSignal,
) {
  const { rooms, events } = context;
  const { filters, sort } = search;
  const words: readonly string[] = folded(search.words).match(/\S+/g) ?? [];
  const places = new Map<number, { readonly summary: RoomSummary; readonly view: RoomView }>();
  for (const summary of search.rooms) {
    const room = rooms.numberOf(summary.roomId);
    if (room !== undefined) places.set(room, { summary, view: viewRoom(context, room, summary.roomId) });
  }
  let found: readonly Found[] = [];
  /** How many hits of a room the reader has. */
  const given = new Map<number, number>();

  /** Looks through what is here; gives whether that was all of it. */
  const find = async (most?: number): Promise<boolean> => {
    const query: MessageQuery = {
      rooms: new Set(places.keys()),
      words,
      filters,
      pinned: filters.pinned === undefined ? new Set() : pinnedIn(context, places.keys()),
      ignored: ignoredPeople(rooms),
      sort,
    };
    const looked = await findMessages(index, query, end, most);
    found = looked.found;
    return looked.isWhole;
  };

  /** None where the message was deleted since it was found. */
  const shown = ({ number, room }: Found): SearchHit | undefined => {
    const stored = events.byId(index.eventId(number) ?? "");
    const view = places.get(room)?.view;
    return stored && view && !isRedacted(stored) ? hitOf(stored, words, view, events) : undefined;
  };

  const meetWriters = async (some: readonly Found[]): Promise<void> => {
    const messages = some.flatMap(({ number }) => events.byId(index.eventId(number) ?? "") ?? []);
    const byRoom = Map.groupBy(messages, ({ room }) => places.get(room)?.summary.roomId ?? "");
    const met = [...byRoom].map(([roomId, ofRoom]) =>
      source.meet(
        roomId,
        ofRoom.map(({ event }) => event),
      ),
    );
    await Promise.all(met);
  };

  const told = (left?: SearchResults["left"]): SearchResults => {
    const mostOfRoom = places.size > 1 ? MOST_OF_ROOM : MOST_HITS;
    const hitsIn = new Map<number, { count: number; readonly hits: SearchHit[] }>();
    for (const [place, one] of found.entries()) {
      const of = hitsIn.get(one.room) ?? { count: 0, hits: [] };
      hitsIn.set(one.room, of);
      const most = place < MOST_HITS ? mostOfRoom : HITS_OF_EACH;
      const isShown = of.count < Math.max(most, given.get(one.room) ?? 0);
      const hit = isShown ? shown(one) : undefined;
      if (hit) of.hits.push(hit);
      if (hit || !isShown) of.count += 1;
    }
    const all = [...hitsIn].flatMap(([room, { count, hits }]): RoomHits[] => {
      const place = places.get(room);
      given.set(room, hits.length);
      return place && count > 0 ? [{ room: place.summary, count, hits }] : [];
    });
    return present({ rooms: all, left });
  };

  async function* run(): AsyncGenerator<SearchResults, undefined> {
    const homeserver = searchOnHomeserver(context, source, search, end);
    // The oldest messages that are here are not the oldest ones.
    const isOldest = sort === "Oldest";
    if (!(await find(MOST_HITS))) {
      if (!isOldest || !homeserver.hasMore) yield told("Coming");
      await find();
    }
    const hasMore = (): boolean => homeserver.hasMore && !end.aborted;
    for (let enough = MOST_HITS; hasMore(); enough = found.length + MOST_HITS) {
      const limit = performance.now() + LONGEST_MS;
      for (let answers = 0; answers < MOST_ANSWERS && hasMore() && performance.now() < limit; answers += 1) {
        if (!isOldest && found.length >= enough && answers >= ANSWERS_TO_COUNT) break;
        if (!isOldest) yield told("Coming");
        try {
          if (!(await homeserver.step(limit - performance.now()))) break;
        } catch (error) {
          log.debug("the homeserver did not search along", { error });
          break;
        }
        await find();
        await meetWriters(found.slice(0, MOST_HITS));
      }
      if (hasMore()) yield told("OnHomeserver");
    }
    yield told();
    return undefined;
  }
  let results = run();

  return {
    /** Waits for the next results; nothing where the last ones had it all. After a failure it begins anew. */
    async next(): Promise<SearchResults | undefined> {
      try {
        return (await results.next()).value;
      } catch (error) {
        results = run();
        throw error;
      }
    },

    /** The next hits of a room, after those that were given. */
    async moreIn(roomId: string): Promise<readonly SearchHit[]> {
      const room = rooms.numberOf(roomId);
      if (room === undefined) return [];
      const from = given.get(room) ?? 0;
      const more = found.filter((one) => one.room === room).slice(from, from + MOST_HITS);
      given.set(room, from + more.length);
      await meetWriters(more);
      return more.flatMap((one) => shown(one) ?? []);
    },
  };
}

/** The numbers of the messages that are pinned in these rooms. */
function pinnedIn({ database, rooms }: SessionContext, searched: Iterable<number>): ReadonlySet<number> {
  const ids = [...searched].flatMap((room) => texts(rooms.stateContent(room, "m.room.pinned_events").pinned));
  const sql = "SELECT number FROM event WHERE event_id IN (SELECT value FROM json_each(?))";
  return new Set(database.column(sql, JSON.stringify(ids)));
}
