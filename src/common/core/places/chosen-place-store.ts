import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../core.ts";
import type { RememberedPlaces } from "../page-records.ts";
import type { ReadableStore } from "../readable-store.ts";
import { Subscribers } from "../subscribers.ts";
import { ExploreShown } from "./explore-shown.ts";
import { HOME, roomOf, withoutRoom, withRoom } from "./places.ts";

const logger = new Logger("common/core/places/chosen-place-store");

/** Where the reader is: a place, and the room open in it, if any. */
export interface ChosenPlace {
  readonly place: Place;
  readonly roomId?: RoomId;
  /** The room was open already when the reader chose it in the list: they look for its messages. */
  readonly isAgain?: boolean;
  /** The reader came to the place, where the room was open last. */
  readonly isLastOpen?: boolean;
}

const FIRST_RUN: RememberedPlaces = { shown: HOME, spaceRooms: new Map() };

/**
 * The place that the workspace shows and the room chosen in it; none until the remembered places are read. Every choice
 * shows at once and stands, also when the core can't keep it: then the call fails with the core's error.
 */
export class ChosenPlaceStore implements ReadableStore<ChosenPlace | undefined> {
  readonly #core: Core;
  /** What the core remembers, with every choice since. */
  #remembered: RememberedPlaces | undefined;
  #chosen: ChosenPlace | undefined;
  readonly #subscribers = new Subscribers<RememberedPlaces>(
    (arrived) => this.#readRemembered(arrived),
    (places) => {
      const since = this.#remembered;
      if (!since) return this.#take(places);
      // What was chosen before they arrived is newer than they are.
      this.#remembered = { ...places, ...since, spaceRooms: new Map([...places.spaceRooms, ...since.spaceRooms]) };
    },
    () => {
      this.#remembered = undefined;
      this.#chosen = undefined;
    },
  );
  readonly subscribe = this.#subscribers.add;
  readonly explore = new ExploreShown(this);

  constructor(core: Core) {
    this.#core = core;
  }

  readonly snapshot = (): ChosenPlace | undefined => this.#chosen;

  /** Goes to a place, and there to the room last open in it. */
  async choosePlace(place: Place): Promise<void> {
    this.#take({ ...this.#places(), shown: place }, { isLastOpen: true });
    await this.#core.rememberPlace(place);
  }

  /** Opens a room in the place shown. */
  async chooseRoom(roomId: RoomId): Promise<void> {
    const { shown } = this.#places();
    this.#take(withRoom(this.#places(), shown, roomId), this.#chosen?.roomId === roomId ? { isAgain: true } : {});
    await this.#core.rememberRoom(shown, roomId);
  }

  /** Goes to a place and opens a room there, as one choice. */
  async chooseRoomIn(place: Place, roomId: RoomId): Promise<void> {
    this.#take(withRoom({ ...this.#places(), shown: place }, place, roomId));
    await this.#core.rememberPlace(place);
    await this.#core.rememberRoom(place, roomId);
  }

  /** Leaves the place shown without an open room. Only for Home does the core remember that. */
  dropRoom(): void {
    const { shown } = this.#places();
    this.#take(withoutRoom(this.#places(), shown));
    if (shown.kind !== "Home") return;
    this.#core.forgetHomeRoom().catch((error) => logger.warn("Home's room could not be forgotten", { error }));
  }

  #places(): RememberedPlaces {
    return this.#remembered ?? FIRST_RUN;
  }

  #take(places: RememberedPlaces, how?: Pick<ChosenPlace, "isAgain" | "isLastOpen">): void {
    const place = places.shown;
    const roomId = roomOf(places, place);
    this.#remembered = places;
    this.#chosen = roomId === undefined ? { place } : { place, roomId, ...how };
    this.#subscribers.notify();
  }

  #readRemembered(arrived: (places: RememberedPlaces) => void): () => void {
    let isOpen = true;
    const hand = (places: RememberedPlaces): void => {
      if (isOpen) arrived(places);
    };
    this.#core.rememberedPlaces().then(hand, (error) => {
      logger.warn("the remembered places could not be read", { error });
      hand(FIRST_RUN);
    });
    return () => {
      isOpen = false;
    };
  }
}
