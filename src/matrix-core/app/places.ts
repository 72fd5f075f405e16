import { CoreError } from "../../shared/core-error.ts";
import type { Place, RememberedPlaces } from "../../shared/core-port/rooms.ts";
import { texts } from "../matrix-event.ts";
import type { AppDatabase } from "./app-database.ts";

const NAME = "rememberedPlaces";
const RECENT = "recentRooms";
const MOST_RECENT = 30;
const FIRST: RememberedPlaces = { shown: { kind: "Home" }, spaceRooms: {} };

/** Where the reader was, so that the next start shows it again. Each write fails with "Store" when it is not kept. */
interface Places {
  read(): RememberedPlaces;
  rememberPlace(place: Place): void;
  rememberRoom(place: Place, roomId: string): void;
  forgetHomeRoom(): void;
  /** The rooms that were open, the latest first. */
  recentRooms(): readonly string[];
  /** For another account: its places are others. */
  forget(): void;
}

export function openPlaces(database: AppDatabase): Places {
  let places = kept(database.settings.get(NAME));
  let recent = keptRooms(database.settings.get(RECENT));
  const setRecent = (next: readonly string[]): void => {
    recent = next;
    database.keepSetting(RECENT, JSON.stringify(recent));
  };
  const set = (next: RememberedPlaces): void => {
    places = next;
    database.keepSetting(NAME, JSON.stringify(places));
  };
  return {
    read: () => places,
    rememberPlace: (place) => set({ ...places, shown: checked(place) }),
    rememberRoom(place, roomId) {
      const { kind } = checked(place);
      if (kind === "Home") set({ ...places, homeRoomId: roomId });
      else if (kind === "Rooms") set({ ...places, roomsRoomId: roomId });
      else if (place.kind === "Space")
        set({ ...places, spaceRooms: { ...places.spaceRooms, [place.spaceId]: roomId } });
      setRecent([roomId, ...recent.filter((other) => other !== roomId)].slice(0, MOST_RECENT));
    },
    forgetHomeRoom() {
      const { homeRoomId: _, ...rest } = places;
      set(rest);
    },
    recentRooms: () => recent,
    forget() {
      set(FIRST);
      setRecent([]);
    },
  };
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
