import type { Core } from "../../../common/core/core.ts";
import type { AvatarImages } from "../../../common/core/pictures/avatar-images.ts";
import type { EventId, RoomId } from "../../../shared/core-port/identifiers.ts";
import type { SearchQuery } from "../../../shared/core-port/reading.ts";
import type { SearchFieldState } from "../field/use-search-field-state.ts";
import type { SearchOrigin } from "../search-origin.ts";
import type { SearchRun, SearchSorting } from "./use-search-run.ts";

interface ResultsPanelProps {
  readonly core: Core;
  readonly search: { readonly origin: SearchOrigin; readonly query: SearchQuery };
  readonly roomId: RoomId;
  readonly field: SearchFieldState;
  readonly sort: SearchSorting;
  readonly run: SearchRun;
  readonly avatars: AvatarImages;
  readonly clock: () => number;
  readonly onSearch: (query: SearchQuery) => void;
  readonly onJump: (roomId: RoomId, eventId: EventId) => void;
}

/** Stands in for the results of a search. */
export function ResultsPanel(_: ResultsPanelProps) {
  return null;
}
