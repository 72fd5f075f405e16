import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import type { RoomsPlacement } from "../../../shared/core-port/settings.ts";
import type { RememberedPlaces } from "../page-records.ts";
import { HOME, isSamePlace, placeOfRoomsInNoSpace, ROOMS, roomOf } from "./places.ts";

/** Where the reader is: a place, and the room open in it, if any. */
export interface ChosenPlace {
  readonly place: Place;
  readonly roomId?: RoomId;
  /** The room was open already when the reader chose it: they look for its messages, and for its own message box. */
  readonly isAgain?: boolean;
  /** The reader chose the place alone, and came to the room last open there or to the first one. */
  readonly isLed?: boolean;
  /** The room that the reader has just left there. Its list may hold it for a moment yet. */
  readonly left?: RoomId;
}

/** The lists of rooms, as far as the page has them. */
export interface RoomLists {
  /** Where the rooms outside the spaces are listed; none until that is read. */
  readonly placement: RoomsPlacement | undefined;
  /** The spaces of the rail; none until it has come. */
  readonly spaces: readonly SpaceId[] | undefined;
  /** The rooms of a place in the order of its list; none until that has come. */
  readonly roomsOf: (place: Place) => readonly RoomId[] | undefined;
}

/** What has become of an open room that the lists lack, or of its place. */
export interface Whereabouts {
  /** The place that lists the room now; none where the reader is not in it any more. */
  readonly room: Place | undefined;
  /** What shows the place now: itself, the space that has taken it in, or Home where it is gone. */
  readonly place: Place;
  /** The reader asked for the room or has read it there. */
  readonly isSought: boolean;
  /** The reader is in the middle of a sentence there. */
  readonly isWriting: boolean;
}

/** The place whose list has the room: the shown one where it does, as a channel may stand in several spaces. */
export function placeWith({ spaces = [], roomsOf }: RoomLists, roomId: RoomId, shown: Place): Place | undefined {
  const places = [shown, HOME, ROOMS, ...spaces.map((spaceId): Place => ({ kind: "Space", spaceId }))];
  return places.find((place) => roomsOf(place)?.includes(roomId));
}

/** The place on the room last open in it. */
export function lastOpenIn(history: RememberedPlaces, place: Place): ChosenPlace {
  const roomId = roomOf(history, place);
  return roomId === undefined ? { place } : { place, roomId, isLed: true };
}

/**
 * Decides which room is open: for every choice of the reader's, and again whenever the lists change. A choice stands for
 * as long as nothing is known against it, so that a list that is late moves nobody.
 */
export function openRoom(
  lists: RoomLists,
  chosen: ChosenPlace,
  history: RememberedPlaces,
  whereabouts?: Whereabouts,
): ChosenPlace {
  const { place, roomId, left } = chosen;
  if (place.kind === "Rooms" && placeOfRoomsInNoSpace(lists.placement).kind === "Home") {
    return roomId === undefined ? lastOpenIn(history, HOME) : { place: HOME, roomId };
  }
  if (whereabouts) return roomAfter(lists, chosen, history, whereabouts);
  if (roomId !== undefined || place.kind === "Home") return chosen;
  const rooms = lists.roomsOf(place);
  const first = rooms?.find((id) => id !== left);
  if (first !== undefined) return { place, roomId: first, isLed: true };
  // Once the list has let go of it, the room may come back.
  return left !== undefined && rooms?.includes(left) === false ? { place } : chosen;
}

/** Leads on from a room or space that is not where it was, be it moved or left on another device. */
function roomAfter(
  lists: RoomLists,
  chosen: ChosenPlace,
  history: RememberedPlaces,
  { room, place: shownIn, isSought, isWriting }: Whereabouts,
): ChosenPlace {
  const { place, roomId } = chosen;
  const isPlaceGone = !isSamePlace(shownIn, place);
  if (room && roomId !== undefined) {
    // The list is still to come.
    if (isSamePlace(room, place)) return chosen;
    // Whoever came to the place alone stays there: the room that was open there once says nothing to them.
    if (isPlaceGone || isSought || isWriting) return { place: room, roomId };
  } else if (isWriting) {
    // The rest of the sentence would go to other people. The Friends page has no message box.
    return { place: HOME };
  }
  if (isPlaceGone) return openRoom(lists, lastOpenIn(history, shownIn), history);
  return roomId === undefined ? chosen : openRoom(lists, { place, left: roomId }, history);
}

/** Whether the lists lack what is open, so that only the core can tell its whereabouts. */
export function isMissing({ spaces, roomsOf }: RoomLists, { place, roomId }: ChosenPlace): boolean {
  if (place.kind === "Space" && spaces?.includes(place.spaceId) === false) return true;
  return roomId !== undefined && roomsOf(place)?.includes(roomId) === false;
}
