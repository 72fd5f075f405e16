import type { Core } from "../../../common/core/core.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { SearchQuery } from "../../../shared/core-port/reading.ts";
import { Logger } from "../../../shared/log.ts";
import { EMPTY_FIELD, fieldWords, type SearchFieldValue, searchable, withChip } from "./field-value.ts";
import type { SearchFieldState } from "./use-search-field-state.ts";

const logger = new Logger("features/search/field/search-enter");

type ParsingCore = Pick<Core, "parseSearchWords">;

/** What it takes to search from the field. */
export interface SearchSources {
  readonly core: ParsingCore;
  /** The room that the field searches. */
  readonly roomId: RoomId;
  readonly search: SearchFieldState;
  readonly onSearch: (query: SearchQuery) => void;
}

/**
 * Has the core take the field apart, so that the filters that were typed become chips, and searches. What was typed
 * meanwhile stays as it is, without a search. Never fails.
 */
async function enter({ core, roomId, search, onSearch }: SearchSources, value: SearchFieldValue): Promise<void> {
  const revision = search.revision();
  try {
    const { chips, ...query } = await core.parseSearchWords(roomId, fieldWords(value).join(" "));
    const next = chips.reduce((held, chip) => withChip(held, chip, held.text), { ...EMPTY_FIELD, text: query.words });
    if (search.settle(revision, next)) onSearch(query);
  } catch (error) {
    logger.warn("the search field's words could not be parsed", { roomId, error });
  }
}

/** Searches for what stands in the field, if there is anything. */
export function searchField(sources: SearchSources): void {
  const field = sources.search.snapshot();
  if (searchable(field)) void enter(sources, field);
}

/** Puts the text into the field in place of all that is there, and searches for it. */
export function searchText(sources: SearchSources, text: string): void {
  const value = { text, chips: [] };
  sources.search.set(value);
  if (searchable(value)) void enter(sources, value);
}
