import { CoreError } from "../../shared/core-error.ts";
import type { Place, RememberedPlaces } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import { texts } from "../matrix-event.ts";
import type { AppDatabase } from "./app-database.ts";

const log = new Logger("matrix-core/app/places");

const NAME = "rememberedPlaces";
const RECENT = "recentRooms";
const MOST_RECENT = 30;
const FIRST: RememberedPlaces = { shown: { kind: "Home" }, spaceRooms: {} };

/**
 * Where the reader was, so that the next start shows it again. A write that the disk does not take holds for this run,
 * and fails with "Store".
 */
export function openPlaces(database: AppDatabase) {
  let places = kept(database.settings.get(NAME));
  let recent = keptRooms(database.settings.get(RECENT));
  const set = (next: RememberedPlaces, nextRecent?: readonly string[]): void => {
    places = next;
    recent = nextRecent ?? recent;
    database.keepSetting(NAME, JSON.stringify(places));
    if (nextRecent) database.keepSetting(RECENT, JSON.stringify(recent));
  };
  const withLatest = (roomId: string): readonly string[] =>
    [roomId, ...recent.filter((other) => other !== roomId)].slice(0, MOST_RECENT);
  return {
    read: (): RememberedPlaces => places,
    rememberPlace(place: Place): void {
      // A place opens on the room last open in it, of which nobody tells.
      const left = roomOf(places);
      set({ ...places, shown: checked(place) }, left === undefined ? undefined : withLatest(left));
    },
    rememberRoom(place: Place, roomId: string): void {
      set({ ...places, ...roomIn(checked(place), roomId, places) }, withLatest(roomId));
    },
    forgetHomeRoom(): void {
      const { homeRoomId: _, ...rest } = places;
      set(rest);
    },
    /** The rooms that were open, the latest first. */
    recentRooms: (): readonly string[] => recent,
    /** For another account: its places are others. Never fails. */
    forget(): void {
      try {
        set(FIRST, []);
      } catch (error) {
        log.warn("the places of the account before could not be forgotten for the next start", { error });
      }
    },
  };
}

/** The room that is open in the place shown. */
function roomOf({ shown, homeRoomId, roomsRoomId, spaceRooms }: RememberedPlaces): string | undefined {
  if (shown.kind === "Space") return spaceRooms[shown.spaceId];
  return shown.kind === "Home" ? homeRoomId : roomsRoomId;
}

/** What changes in the remembered places with the room that was open last in a place. */
function roomIn(place: Place, roomId: string, { spaceRooms }: RememberedPlaces): Partial<RememberedPlaces> {
  switch (place.kind) {
    case "Home":
      return { homeRoomId: roomId };
    case "Rooms":
      return { roomsRoomId: roomId };
    case "Space":
      return { spaceRooms: { ...spaceRooms, [place.spaceId]: roomId } };
  }
}

function checked(place: Place): Place {
  if (place.kind === "Home" || place.kind === "Rooms") return { kind: place.kind };
  if (place.kind === "Space" && typeof place.spaceId === "string") return { kind: "Space", spaceId: place.spaceId };
  throw new CoreError({ kind: "InvalidSetting", message: "that is no place" });
}

function kept(text: string | undefined): RememberedPlaces {
  try {
    const places = JSON.parse(text ?? "") as RememberedPlaces;
    return { ...places, shown: checked(places.shown), spaceRooms: { ...places.spaceRooms } };
  } catch {
    return FIRST;
  }
}

function keptRooms(text: string | undefined): readonly string[] {
  try {
    return texts(JSON.parse(text ?? ""));
  } catch {
    return [];
  }
}
