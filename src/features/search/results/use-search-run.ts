import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import type { Core } from "../../../common/core/core.ts";
import type { OnPage } from "../../../common/core/page-records.ts";
import type { SearchQuery, SearchResults, SearchSort } from "../../../shared/core-port/reading.ts";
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

export interface SearchRun {
  readonly state: SearchRunState;
  /** Searches for the same once more, after a change that the core knows of. */
  readonly searchAgain: () => void;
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
  core: Pick<Core, "searchMessages" | "moreSearchResults">,
  asked: AskedSearch | undefined,
): SearchRun {
  const { origin, query, sort } = asked ?? {};
  const [scopesKept, setScopesKept] = useState(0);
  const search = useMemo(
    () => origin && query && sort && { origin, query, sort, scopesKept },
    [origin, query, sort, scopesKept],
  );
  const [answer, setAnswer] = useState<{ readonly search: typeof search; readonly state: SearchRunState }>();
  const top = useRef(0);

  useEffect(() => {
    if (!search) return;
    let isCurrent = true;
    const { place, room } = search.origin;
    const { words, filters } = search.query;
    const found = (results: OnPage<SearchResults>, hasGrown: boolean): void => {
      if (isCurrent) setAnswer({ search, state: { kind: "Found", results, hasGrown } });
    };
    const run = async (): Promise<void> => {
      try {
        const results = await core.searchMessages(place, room.roomId, words, filters, search.sort);
        found(results, false);
        const more = isCurrent && results.mayGrow ? await core.moreSearchResults() : undefined;
        if (more) found(more, true);
      } catch (error) {
        const { sort, scopesKept } = search;
        logger.warn("the search could not be run", { roomId: room.roomId, sort, scopesKept, error });
        // What was found stays.
        if (isCurrent) setAnswer((last) => (last?.search === search ? last : { search, state: FAILED }));
      }
    };
    top.current = 0;
    void run();
    return () => {
      isCurrent = false;
    };
  }, [core, search]);

  const searchAgain = useCallback(() => setScopesKept((count) => count + 1), []);
  return {
    state: search && answer?.search === search ? answer.state : SEARCHING,
    searchAgain,
    scrollTop: () => top.current,
    keepScrollTop: (next) => {
      top.current = next;
    },
  };
}

/** The order of the results; it stays from one search to the next. */
export function useSearchSort(): SearchSorting {
  const [sort, choose] = useState<SearchSort>("Newest");
  return useMemo(() => ({ sort, choose }), [sort]);
}
