/*
 * Runs the decision about the open room on small fixed lists, with no core or store behind it. The
 * first table gives openRoom a choice and the lists alone; the second first makes sure that
 * isMissing holds, then adds what has been told of the room's whereabouts. Both read the same
 * HISTORY, and the lists differ only by what listsWithout takes away.
 */
import { expect, test } from "vitest";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import type { RememberedPlaces } from "../page-records.ts";
import {
  type ChosenPlace,
  isMissing,
  lastOpenIn,
  openRoom,
  placeWith,
  type RoomLists,
  type Whereabouts,
} from "./open-room.ts";
import { HOME, ROOMS } from "./places.ts";

const GARDEN: Place = { kind: "Space", spaceId: "garden" };
const BOOKS: Place = { kind: "Space", spaceId: "books" };

/**
 * Keyed by space id, or by kind for Home and Rooms. "seeds" stands in both spaces, so that the
 * choice between two places can be tested.
 */
const ROOM_IDS: Readonly<Record<string, readonly RoomId[]>> = {
  Home: ["ada", "bo"],
  Rooms: ["choir"],
  garden: ["welcome", "seeds"],
  books: ["novels", "seeds"],
};

/** The lists without a room or space. */
const listsWithout = (gone?: string): RoomLists => ({
  placement: "Server",
  spaces: ["garden", "books"].filter((spaceId) => spaceId !== gone),
  // Taking a space away leaves its rooms listed, so for "garden" only `spaces` tells that
  // something is missing.
  roomsOf: (place) => ROOM_IDS[place.kind === "Space" ? place.spaceId : place.kind]?.filter((id) => id !== gone),
});
const ALL = listsWithout();
/**
 * Undefined means not known yet. An empty list would instead say that the room is gone.
 */
const NOT_COME: RoomLists = { placement: undefined, spaces: undefined, roomsOf: () => undefined };
/**
 * Its roomsOf still lists "choir" under Rooms, so the move to Home follows from the placement
 * alone.
 */
const ONE_HOME: RoomLists = { ...ALL, placement: "DirectMessages" };

/**
 * Books and Rooms have no remembered room, which makes them fall back on their lists.
 */
const HISTORY: RememberedPlaces = { shown: HOME, homeRoomId: "ada", spaceRooms: new Map([["garden", "seeds"]]) };

const open = (place: Place, roomId: RoomId): ChosenPlace => ({ place, roomId });
const led = (place: Place, roomId: RoomId): ChosenPlace => ({ place, roomId, isLed: true });

// With "welcome" left, the first other id in the garden is "seeds". With "choir" left there is no
// other: the mark stays while the list still holds it, and goes once the list doesn't.
test.each<[string, ChosenPlace, RoomLists, ChosenPlace]>([
  ["a place opens on the room last open in it", lastOpenIn(HISTORY, GARDEN), ALL, led(GARDEN, "seeds")],
  ["else on its first", lastOpenIn(HISTORY, BOOKS), ALL, led(BOOKS, "novels")],
  ["Home without one shows no room", { place: HOME }, ALL, { place: HOME }],
  ["a list that hasn't come moves nobody", open(GARDEN, "seeds"), NOT_COME, open(GARDEN, "seeds")],
  ["nor does it open a room", { place: GARDEN }, NOT_COME, { place: GARDEN }],
  ["a room that was joined a moment ago stands", open(GARDEN, "new"), ALL, open(GARDEN, "new")],
  ["the next follows a room that was left", { place: GARDEN, left: "welcome" }, ALL, led(GARDEN, "seeds")],
  ["the only one isn't opened again", { place: ROOMS, left: "choir" }, ALL, { place: ROOMS, left: "choir" }],
  ["before its list has let go of it", { place: ROOMS, left: "choir" }, listsWithout("choir"), { place: ROOMS }],
  ["Home takes over the rooms that have no place any more", open(ROOMS, "choir"), ONE_HOME, open(HOME, "choir")],
  ["with its own room where none was open", { place: ROOMS }, ONE_HOME, led(HOME, "ada")],
])("%s", (_, chosen, lists, expected) => {
  expect(openRoom(lists, chosen, HISTORY)).toEqual(expected);
});

const isSought = true;
const isWriting = true;

// The fourth column holds only what differs from the defaults in `told`. A move is followed if the
// room was sought, is written in or lost its place; otherwise the garden goes on to "welcome".
test.each<[string, ChosenPlace, string, Partial<Whereabouts>, ChosenPlace]>([
  [
    "still there, as one that goes on elsewhere",
    open(GARDEN, "seeds"),
    "seeds",
    { room: GARDEN },
    open(GARDEN, "seeds"),
  ],
  ["left", open(GARDEN, "seeds"), "seeds", { isSought }, led(GARDEN, "welcome")],
  ["left on Home", open(HOME, "ada"), "ada", { isSought }, { place: HOME, left: "ada" }],
  ["left within a sentence", open(GARDEN, "seeds"), "seeds", { isSought, isWriting }, { place: HOME }],
  ["moved as they read it", open(GARDEN, "seeds"), "seeds", { room: BOOKS, isSought }, open(BOOKS, "seeds")],
  ["moved as they write", led(GARDEN, "seeds"), "seeds", { room: BOOKS, isWriting }, open(BOOKS, "seeds")],
  ["moved before they came", led(GARDEN, "seeds"), "seeds", { room: BOOKS }, led(GARDEN, "welcome")],
  ["left with its space", open(GARDEN, "seeds"), "garden", { place: HOME, isSought }, led(HOME, "ada")],
  ["outside any space now", led(GARDEN, "seeds"), "garden", { place: HOME, room: ROOMS }, open(ROOMS, "seeds")],
  ["in a category now", led(GARDEN, "seeds"), "garden", { place: BOOKS, room: BOOKS }, open(BOOKS, "seeds")],
])("a room that its list lacks, and that is %s", (_, chosen, gone, whereabouts, expected) => {
  const lists = listsWithout(gone);
  expect(isMissing(lists, chosen)).toBe(true);
  // The place defaults to the chosen one, so it counts as gone only where a row names another.
  const told = { room: undefined, place: chosen.place, isSought: false, isWriting: false, ...whereabouts };
  expect(openRoom(lists, chosen, HISTORY, told)).toEqual(expected);
});

test("nothing is missing from a list that has it or hasn't come", () => {
  expect(isMissing(ALL, open(GARDEN, "seeds"))).toBe(false);
  expect(isMissing(NOT_COME, open(GARDEN, "seeds"))).toBe(false);
});

test("a room from a notification, a search or a link opens where it is listed, best in the place shown", () => {
  expect(["seeds", "choir", "bo", "other"].map((roomId) => placeWith(ALL, roomId, BOOKS))).toEqual([
    BOOKS,
    ROOMS,
    HOME,
    undefined,
  ]);
  // Home lacks "seeds", and the garden comes before the books in the spaces.
  expect(placeWith(ALL, "seeds", HOME)).toEqual(GARDEN);
});
