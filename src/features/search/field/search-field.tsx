import type { RoomDrawing } from "../../../common/controls/room-drawing.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { AvatarImages } from "../../../common/core/pictures/avatar-images.ts";
import type { SearchQuery } from "../../../shared/core-port/reading.ts";
import type { SearchFieldState } from "./use-search-field-state.ts";

interface SearchFieldProps {
  readonly core: Core;
  readonly room: RoomSummary;
  readonly drawing: RoomDrawing;
  readonly search: SearchFieldState;
  readonly resultsOpen: boolean;
  readonly avatars: AvatarImages;
  readonly onSearch: (query: SearchQuery) => void;
  readonly onCloseResults: () => void;
}

/** Stands in for the header's message search. */
export function SearchField(_: SearchFieldProps) {
  return null;
}
