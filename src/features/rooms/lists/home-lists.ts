import type { Core, RoomListReading } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import { type PlacementLists, placementListsOf } from "../../../common/core/places/places.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { ValueStore } from "../../../common/core/value-store.ts";

/** The list of a section that Home does not have. */
export const NO_ROOMS: RoomListReading = new ValueStore<readonly RoomSummary[]>([]);

/** The lists that Home shows under a placement: the conversations, and the rooms in no space. */
export function homeStoresOf(
  core: Core,
  { homeDirect, homeRooms }: PlacementLists,
): { readonly direct: RoomListReading; readonly rooms: RoomListReading } {
  return { direct: core[homeDirect], rooms: homeRooms === undefined ? NO_ROOMS : core[homeRooms] };
}

/** What Home shows, following the reader's placement and both lists. */
export function useHomeLists(core: Core): {
  readonly lists: PlacementLists;
  readonly direct: readonly RoomSummary[];
  readonly rooms: readonly RoomSummary[];
} {
  const lists = placementListsOf(useStore(core.setting("roomsPlacement")));
  const stores = homeStoresOf(core, lists);
  return { lists, direct: useStore(stores.direct), rooms: useStore(stores.rooms) };
}
