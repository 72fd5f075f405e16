import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { Place, Rail, RoomListing } from "../../../shared/core-port/rooms.ts";
import { type RoomsPlacement, SETTING_CHOICES } from "../../../shared/core-port/settings.ts";
import type { RememberedPlaces } from "../page-records.ts";

export const HOME: Place = { kind: "Home" };
export const ROOMS: Place = { kind: "Rooms" };
const HOME_TITLE = "Home";
export const ROOMS_SERVER_NAME = "Rooms";

export type RoomListName = "directMessages" | "conversations" | "roomsByName" | "roomsByActivity";

/** The core's room lists that Home and the Rooms place show. */
export interface PlacementLists {
  readonly homeDirect: RoomListName;
  /** A second list on Home. */
  readonly homeRooms?: RoomListName;
  /** The list of the Rooms place, which exists only where this is. */
  readonly roomsServer?: RoomListName;
}

const PLACEMENT_LISTS: Readonly<Record<RoomsPlacement, PlacementLists>> = {
  Server: { homeDirect: "directMessages", roomsServer: "roomsByName" },
  DirectMessages: { homeDirect: "conversations" },
  HomeSection: { homeDirect: "directMessages", homeRooms: "roomsByActivity" },
};

/** The lists under the reader's placement; one that isn't read yet counts as the default. */
export function placementListsOf(placement: RoomsPlacement | undefined): PlacementLists {
  return PLACEMENT_LISTS[placement ?? SETTING_CHOICES.roomsPlacement[0]];
}

export function homeListsOf({ homeDirect, homeRooms }: PlacementLists): readonly RoomListName[] {
  return homeRooms === undefined ? [homeDirect] : [homeDirect, homeRooms];
}

/** The lists that are followed for as long as somebody is signed in: every room outside the spaces is in one of them. */
export function followedListsOf(lists: PlacementLists): readonly RoomListName[] {
  return [...homeListsOf(lists), ...(lists.roomsServer === undefined ? [] : [lists.roomsServer])];
}

export function placeOfRoomsInNoSpace(placement: RoomsPlacement | undefined): Place {
  return placementListsOf(placement).roomsServer === undefined ? HOME : ROOMS;
}

/** The place that shows a listed room. */
export function placeOfListing({ place, isDirect }: RoomListing, placement: RoomsPlacement | undefined): Place {
  if (place) return { kind: "Space", spaceId: place.spaceId };
  return isDirect ? HOME : placeOfRoomsInNoSpace(placement);
}

/** Names a place among texts that are kept for rooms and places. */
export const placeName = (place: Place): string => (place.kind === "Space" ? place.spaceId : place.kind);

/** The remembered places with the room as the one last open in the place. */
export function withRoom(places: RememberedPlaces, place: Place, roomId: RoomId): RememberedPlaces {
  if (place.kind === "Space") return { ...places, spaceRooms: new Map(places.spaceRooms).set(place.spaceId, roomId) };
  return place.kind === "Home" ? { ...places, homeRoomId: roomId } : { ...places, roomsRoomId: roomId };
}

export function withoutRoom(places: RememberedPlaces, place: Place): RememberedPlaces {
  if (place.kind === "Space") {
    const spaceRooms = new Map(places.spaceRooms);
    spaceRooms.delete(place.spaceId);
    return { ...places, spaceRooms };
  }
  const { [place.kind === "Home" ? "homeRoomId" : "roomsRoomId"]: _, ...others } = places;
  return others;
}

/** The room last open in the place. */
export function roomOf(places: RememberedPlaces, place: Place): RoomId | undefined {
  if (place.kind === "Space") return places.spaceRooms.get(place.spaceId);
  return place.kind === "Home" ? places.homeRoomId : places.roomsRoomId;
}

export function isSamePlace(a: Place, b: Place): boolean {
  return a.kind === "Space" ? b.kind === "Space" && a.spaceId === b.spaceId : a.kind === b.kind;
}

function spaceNameOf(rail: Pick<Rail, "spaces"> | undefined, spaceId: SpaceId): string {
  return rail?.spaces.find((space) => space.spaceId === spaceId)?.displayName ?? "";
}

export function listTitleOf(place: Place, rail: Pick<Rail, "spaces"> | undefined): string {
  if (place.kind === "Space") return spaceNameOf(rail, place.spaceId);
  return place.kind === "Home" ? HOME_TITLE : ROOMS_SERVER_NAME;
}
