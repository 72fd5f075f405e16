import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { Place, SpaceTree } from "../../../shared/core-port/rooms.ts";
import type { Core } from "../core.ts";
import type { ReadableStore } from "../readable-store.ts";
import type { RoomLists } from "./open-room.ts";
import { HOME, homeListsOf, placementListsOf, placeOfListing, type RoomListName } from "./places.ts";

/** The rooms of a space in the order of its list. */
function treeRoomIds({ rooms, categories }: SpaceTree): readonly RoomId[] {
  return [rooms, ...categories.map((category) => category.rooms)].flat().map(({ roomId }) => roomId);
}

/** The lists as they stand on the page now. */
export function roomListsOf(core: Core): RoomLists {
  const placement = core.setting("roomsPlacement").snapshot();
  const rail = core.rail.snapshot();
  const idsIn = (list: RoomListName): readonly RoomId[] => core[list].snapshot().map(({ roomId }) => roomId);
  return {
    placement,
    spaces: rail?.spaces.map(({ spaceId }) => spaceId),
    roomsOf: (place) => {
      if (place.kind === "Space") {
        const tree = core.spaceTree(place.spaceId).snapshot();
        return tree && treeRoomIds(tree);
      }
      // These lists are empty until they have come, which is with the rail.
      if (!rail) return undefined;
      if (place.kind === "Home") return placement && homeListsOf(placementListsOf(placement)).flatMap(idsIn);
      const rooms = idsIn("roomsByName");
      return rooms.length === 0 && rail.rooms.roomCount > 0 ? undefined : rooms;
    },
  };
}

/** Whether a place's list has come, and is not one from before that was kept for whoever comes back to the space. */
export function isListPresent(core: Core, place: Place): boolean {
  if (place.kind !== "Space") return roomListsOf(core).roomsOf(place) !== undefined;
  const tree = core.spaceTree(place.spaceId).snapshot();
  return tree !== undefined && !tree.isOld;
}

/** What a place's list is read from. */
export function listStoresOf(core: Core, place: Place): readonly ReadableStore<unknown>[] {
  if (place.kind === "Space") return [core.spaceTree(place.spaceId)];
  if (place.kind === "Rooms") return [core.roomsByName];
  return homeListsOf(placementListsOf(core.setting("roomsPlacement").snapshot())).map((list) => core[list]);
}

/** The place whose list has the room; none where no list does. A room that was joined a moment ago is waited for. */
export async function askPlaceOf(core: Core, roomId: RoomId): Promise<Place | undefined> {
  const listing = await core.roomPlace(roomId);
  return listing && placeOfListing(listing, core.setting("roomsPlacement").snapshot());
}

/** What shows a place now: itself, the space that has taken it in as a category, or Home where the reader has left it. */
export async function askPlaceNow(core: Core, place: Place): Promise<Place> {
  if (place.kind !== "Space") return place;
  const spaceId = await core.spacePlace(place.spaceId);
  return spaceId === undefined ? HOME : { kind: "Space", spaceId };
}
