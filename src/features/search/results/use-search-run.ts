import type { Core } from "../../../common/core/core.ts";
import type { SearchQuery, SearchSort } from "../../../shared/core-port/reading.ts";
import type { SearchOrigin } from "../search-origin.ts";

interface AskedSearch {
  readonly origin: SearchOrigin;
  readonly query: SearchQuery;
  readonly sort: SearchSort;
}

/** Stands in for the run of a search. */
export interface SearchRun {
  readonly results?: never;
}

export interface SearchSorting {
  readonly sort: SearchSort;
  readonly choose: (sort: SearchSort) => void;
}

const NO_RUN: SearchRun = {};
const NEWEST: SearchSorting = { sort: "Newest", choose: () => {} };

export function useSearchRun(_core: Core, _asked: AskedSearch | undefined): SearchRun {
  return NO_RUN;
}

export function useSearchSort(): SearchSorting {
  return NEWEST;
}
