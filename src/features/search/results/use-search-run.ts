import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import type { Core } from "../../../common/core/core.ts";
import type { OnPage } from "../../../common/core/page-records.ts";
import type { EventId, RoomId } from "../../../shared/core-port/identifiers.ts";
import type { SearchHit, SearchQuery, SearchResults, SearchSort } from "../../../shared/core-port/reading.ts";
import { Logger } from "../../../shared/log.ts";
import type { SearchOrigin } from "../search-origin.ts";

const logger = new Logger("features/search/results/use-search-run");

/** Two searches are the same only if their records are: whoever enters the same words twice searches twice. */
interface AskedSearch {
  readonly origin: SearchOrigin;
  readonly query: SearchQuery;
  readonly sort: SearchSort;
}

/** How the search stands. Every answer is a record of its own. */
export type SearchRunState =
  | { readonly kind: "Searching" | "Failed" }
  | {
      readonly kind: "Found";
      readonly results: OnPage<SearchResults>;
      /** More has come to what was shown before. */
      readonly hasGrown: boolean;
    };

type FoundState = SearchRunState & { readonly kind: "Found" };

export interface SearchRun {
  readonly state: SearchRunState;
  /** Searches for the same once more, after a change that the core knows of. */
  readonly searchAgain: () => void;
  /** Has the homeserver go on where it was left. */
  readonly searchOn: () => void;
  /** Adds the next hits of a room. */
  readonly loadMore: (roomId: RoomId) => Promise<void>;
  /** Where the reader has scrolled the results to. */
  readonly scrollTop: () => number;
  readonly keepScrollTop: (top: number) => void;
}

export interface SearchSorting {
  readonly sort: SearchSort;
  readonly choose: (sort: SearchSort) => void;
}

const SEARCHING: SearchRunState = { kind: "Searching" };
const FAILED: SearchRunState = { kind: "Failed" };

/** Runs what the right column asks for, once for each change of it. Only the newest run's answer counts. */
export function useSearchRun(
  core: Pick<Core, "searchMessages" | "moreSearchResults" | "moreSearchHits" | "followDeletions">,
  asked: AskedSearch | undefined,
): SearchRun {
  const { origin, query, sort } = asked ?? {};
  const [scopesKept, setScopesKept] = useState(0);
  const search = useMemo(
    () => origin && query && sort && { origin, query, sort, scopesKept },
    [origin, query, sort, scopesKept],
  );
  const [answer, setAnswer] = useState<{ readonly search: typeof search; readonly state: SearchRunState }>();
  const running = useRef<typeof search>(undefined);
  const top = useRef(0);

  /** Changes what the newest run has found. */
  const change = useCallback((of: typeof search, next: (results: FoundState["results"]) => FoundState["results"]) => {
    setAnswer((last) => {
      if (last?.search !== of || last?.state.kind !== "Found") return last;
      const results = next(last.state.results);
      return results === last.state.results ? last : { search: of, state: { kind: "Found", results, hasGrown: true } };
    });
  }, []);
  const failed = useCallback((of: NonNullable<typeof search>, error: unknown): void => {
    const { origin, sort, scopesKept } = of;
    logger.warn("the search could not be run", { roomId: origin.room.roomId, sort, scopesKept, error });
  }, []);
  /** Takes what comes by itself. */
  const takeMore = useCallback(
    async (of: NonNullable<typeof search>): Promise<void> => {
      try {
        for (let left: SearchResults["left"] = "Coming"; left === "Coming" && running.current === of; ) {
          const more = await core.moreSearchResults();
          if (running.current === of) change(of, ({ rooms }) => more ?? { rooms });
          left = more?.left;
        }
      } catch (error) {
        failed(of, error);
        // What was found stays, and the reader can try again.
        change(of, (results) => ({ ...results, left: "OnHomeserver" }));
      }
    },
    [core, change, failed],
  );

  useEffect(() => {
    running.current = search;
    if (!search) return;
    const { place, room } = search.origin;
    const { words, filters } = search.query;
    const run = async (): Promise<void> => {
      try {
        const results = await core.searchMessages(place, room.roomId, words, filters, search.sort);
        if (running.current !== search) return;
        setAnswer({ search, state: { kind: "Found", results, hasGrown: false } });
        if (results.left === "Coming") await takeMore(search);
      } catch (error) {
        failed(search, error);
        if (running.current === search) setAnswer({ search, state: FAILED });
      }
    };
    top.current = 0;
    void run();
    const endDeletions = core.followDeletions((eventIds) => change(search, (results) => without(results, eventIds)));
    return () => {
      running.current = undefined;
      endDeletions();
    };
  }, [core, search, change, takeMore, failed]);

  const searchAgain = useCallback(() => setScopesKept((count) => count + 1), []);
  return {
    state: search && answer?.search === search ? answer.state : SEARCHING,
    searchAgain,
    searchOn: () => {
      if (!search) return;
      change(search, (results) => ({ ...results, left: "Coming" }));
      void takeMore(search);
    },
    loadMore: async (roomId) => {
      if (!search) return;
      try {
        const more = await core.moreSearchHits(roomId);
        change(search, (results) => withHits(results, roomId, more));
      } catch (error) {
        failed(search, error);
      }
    },
    scrollTop: () => top.current,
    keepScrollTop: (next) => {
      top.current = next;
    },
  };
}

/** The results with more hits of a room. Some may have come with other results meanwhile. */
function withHits(results: OnPage<SearchResults>, roomId: RoomId, more: readonly SearchHit[]): OnPage<SearchResults> {
  const rooms = results.rooms.map((entry) => {
    if (entry.room.roomId !== roomId) return entry;
    const known = new Set(entry.hits.map(({ eventId }) => eventId));
    const hits = [...entry.hits, ...more.filter(({ eventId }) => !known.has(eventId))];
    // Where none came there are none: some were deleted since they were counted.
    return { ...entry, hits, count: more.length === 0 ? hits.length : entry.count };
  });
  return { ...results, rooms };
}

/** The results without messages that were deleted; the same record where none of them is there. */
function without(results: OnPage<SearchResults>, eventIds: readonly EventId[]): OnPage<SearchResults> {
  const rooms = results.rooms.map((entry) => {
    const hits = entry.hits.filter(({ eventId }) => !eventIds.includes(eventId));
    const gone = entry.hits.length - hits.length;
    return gone === 0 ? entry : { ...entry, hits, count: entry.count - gone };
  });
  if (rooms.every((entry, at) => entry === results.rooms[at])) return results;
  return { ...results, rooms: rooms.filter(({ count }) => count > 0) };
}

/** The order of the results; it stays from one search to the next. */
export function useSearchSort(): SearchSorting {
  const [sort, choose] = useState<SearchSort>("Newest");
  return useMemo(() => ({ sort, choose }), [sort]);
}
