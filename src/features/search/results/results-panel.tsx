/*
 * Shows how a search stands and what it has found, from the state that the search run hands in.
 * The title, the notices and the list are all derived from that one state, so they change
 * together. A new answer is drawn in two steps, a few hits first and the rest in a deferred
 * render, unless the list is already scrolled or has only grown. The panel also opens the dialogue
 * of filters and gives the list's scroll position to the run, which keeps it.
 */
import { useDeferredValue, useRef, useState } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import { GrowingRows } from "../../../common/controls/growing-rows.tsx";
import type { Core } from "../../../common/core/core.ts";
import type { Jump } from "../../../common/core/places/room-opener.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { SearchQuery } from "../../../shared/core-port/reading.ts";
import type { SearchFieldState } from "../field/use-search-field-state.ts";
import { FiltersDialog } from "../filters/filters-dialog.tsx";
import type { SearchOrigin } from "../search-origin.ts";
import { NoResultsPicture } from "./no-results-picture.tsx";
import { ResultGroup } from "./result-group.tsx";
import { ResultsHeader } from "./results-header.tsx";
import styles from "./results-panel.module.css";
import { useListPlace } from "./use-list-place.ts";
import type { SearchRun, SearchRunState, SearchSorting } from "./use-search-run.ts";
import { scopeChoicesOf, useSearchScope } from "./use-search-scope.ts";

const SEARCHING_TITLE = "Searching…";
const SEARCH_NOTE =
  "Searches this device, then your homeserver, which gets your words for rooms that aren't encrypted.";
const SEARCH_PROBLEM = "The search could not be run.";

const NOTHING_YET = "Nothing Found Yet";
const LEFT_ON_HOMESERVER = "Not all older messages on the homeserver were searched.";

/**
 * Adds up the rooms' counts, not the hits at hand: rooms with counts 12 and 3 give 15, even if
 * only 8 hits are loaded.
 */
const matchCount = (state: SearchRunState): number =>
  state.kind === "Found" ? state.results.rooms.reduce((sum, { count }) => sum + count, 0) : 0;

/** Says no more than is known: a count that may grow has a plus. */
function resultsTitle(state: SearchRunState): string {
  if (state.kind === "Searching") return SEARCHING_TITLE;
  const count = matchCount(state);
  const left = state.kind === "Found" ? state.results.left : undefined;
  // While something is left to search, 7 matches read "7+ Results". With none so far, it is still
  // "Searching…" if more is coming by itself, and "Nothing Found Yet" if the reader has to ask for
  // more.
  if (left) {
    if (count > 0) return `${count}+ Results`;
    return left === "Coming" ? SEARCHING_TITLE : NOTHING_YET;
  }
  if (count === 0) return "No Results";
  return count === 1 ? "1 Result" : `${count} Results`;
}

type FoundRooms = Extract<SearchRunState, { readonly kind: "Found" }>["results"]["rooms"];

/** As many hits as a high window shows. They are drawn at once, the others right after them. */
const HITS_AT_ONCE = 16;

function firstHits(rooms: FoundRooms): FoundRooms {
  // Rooms with 10, 10 and 5 hits: the first keeps 10 and leaves 6, the second keeps 6 and leaves
  // -4, and the third is dropped. Math.max is needed because a negative end would make slice count
  // from the back.
  let left = HITS_AT_ONCE;
  return rooms.flatMap((entry) => {
    const hits = entry.hits.slice(0, Math.max(0, left));
    left -= entry.hits.length;
    // The count is cut down to the hits shown, so that no button for more flashes up in the short
    // first draw.
    return hits.length > 0 ? [{ ...entry, hits, count: hits.length }] : [];
  });
}

interface ResultsPanelProps {
  readonly core: Core;
  readonly search: { readonly origin: SearchOrigin; readonly query: SearchQuery };
  /** The room beside which the results stand. */
  readonly roomId: RoomId;
  readonly field: SearchFieldState;
  readonly sort: SearchSorting;
  readonly run: SearchRun;
  readonly clock: () => number;
  readonly onSearch: (query: SearchQuery) => void;
  readonly onJump: (message: Jump) => void;
}

/** What a search has found, room by room. */
export function ResultsPanel(props: ResultsPanelProps) {
  const { core, search, roomId, field, sort, run, clock, onSearch, onJump } = props;
  const { state } = run;
  const list = useRef<HTMLDivElement>(null);
  // The clock is read once, when the panel mounts, so all hits are dated against the same moment
  // and later renders do not shift their times.
  const [now] = useState(clock);
  const [filtersOpen, setFiltersOpen] = useState(false);
  const { scope, choose } = useSearchScope(core, run.searchAgain);
  // Any state but Found gives no rooms and an undefined left, which hides the list and the offer
  // to keep searching.
  const { rooms, left } = state.kind === "Found" ? state.results : { rooms: [] };
  // Lags behind on purpose: it is undefined in the first render, and the former state in the
  // urgent render after a change. React then renders again in the background with the current
  // state, and the two are equal.
  const drawnBefore = useDeferredValue<SearchRunState | undefined>(state, undefined);
  const hasGrown = state.kind === "Found" && state.hasGrown;
  // The short list is only for a fresh answer read from its top. After growth it would take away
  // rows that were already there, and with a kept scroll position it could be too low for
  // useListPlace to scroll back to that place.
  const drawsAll = drawnBefore === state || hasGrown || run.scrollTop() > 0;

  // Sets the scroll position in a layout effect, after the rows are in the document and before the
  // browser paints them.
  useListPlace(list, run);

  return (
    <section aria-label="Search results" className={styles.panel}>
      <ResultsHeader
        title={resultsTitle(state)}
        onFilters={() => setFiltersOpen(true)}
        sort={sort.sort}
        onSort={sort.choose}
        scopeChoices={scopeChoicesOf(search.origin)}
        scope={scope}
        onScope={(choice) => void choose(choice)}
      />
      <p className={styles.note}>{SEARCH_NOTE}</p>
      {state.kind === "Failed" && (
        <p role="alert" className={styles.problem}>
          {SEARCH_PROBLEM}
        </p>
      )}
      {state.kind === "Found" && !left && matchCount(state) === 0 && (
        <div className={styles.nothing}>
          <NoResultsPicture />
          <p>
            No results found. Empathy
            <br />
            banana is here for you.
          </p>
        </div>
      )}
      {rooms.length > 0 && (
        <ScrollArea
          ref={list}
          bar="Thin"
          onScroll={() => run.keepScrollTop(list.current?.scrollTop ?? 0)}
          className={styles.list}
          contentClassName={styles.groups}
        >
          <GrowingRows as="div" rows={drawsAll ? rooms : firstHits(rooms)}>
            {(found) => <ResultGroup key={found.room.roomId} {...{ found, now, onJump }} onMore={run.loadMore} />}
          </GrowingRows>
        </ScrollArea>
      )}
      {left === "OnHomeserver" && (
        <div className={styles.left}>
          <p>{LEFT_ON_HOMESERVER}</p>
          <Button kind="Secondary" type="button" onClick={run.searchOn} className={styles.button}>
            Keep Searching
          </Button>
        </div>
      )}
      {filtersOpen && (
        <FiltersDialog {...{ core, roomId, onSearch }} search={field} onClose={() => setFiltersOpen(false)} />
      )}
    </section>
  );
}
