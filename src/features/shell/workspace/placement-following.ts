import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { HOME, placeOfRoomsInNoSpace, ROOMS } from "../../../common/core/places/places.ts";
import { placeOfListing } from "../../../common/core/places/room-opener.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { Place, RoomListing } from "../../../shared/core-port/rooms.ts";
import type { RoomsPlacement } from "../../../shared/core-port/settings.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/shell/workspace/placement-following");

/** Keeps the open room in view when the reader has the rooms outside spaces listed in another place. */
export class PlacementFollowing {
  readonly #core: Pick<Core, "roomPlace" | "setting">;
  readonly #chosen: ChosenPlaceStore;
  #seen: RoomsPlacement | undefined;
  /** Moves on with every move, start and stop, so that an earlier answer moves nothing. */
  #run = 0;

  constructor(core: Pick<Core, "roomPlace" | "setting">, chosen: ChosenPlaceStore) {
    this.#core = core;
    this.#chosen = chosen;
  }

  /** Gives what stops it. */
  start(): () => void {
    this.#run += 1;
    this.#seen = undefined;
    const look = (): void => this.#look();
    const ends = [this.#core.setting("roomsPlacement").subscribe(look), this.#chosen.subscribe(look)];
    look();
    return () => {
      this.#run += 1;
      for (const end of ends) end();
    };
  }

  #look(): void {
    const placement = this.#core.setting("roomsPlacement").snapshot();
    const chosen = this.#chosen.snapshot();
    if (placement === undefined || !chosen) return;
    const changed = this.#seen !== undefined && this.#seen !== placement;
    this.#seen = placement;
    if (chosen.place.kind === "Rooms" && placeOfRoomsInNoSpace(placement).kind === "Home") {
      this.#run += 1;
      this.#show(HOME, chosen.roomId);
    } else if (changed && chosen.place.kind === "Home" && chosen.roomId !== undefined) {
      this.#run += 1;
      void this.#moveOut(chosen.roomId, placement);
    }
  }

  /** Only a room in no space leaves Home; a conversation and a space's room stay where the reader opened them. */
  async #moveOut(roomId: RoomId, placement: RoomsPlacement): Promise<void> {
    const run = this.#run;
    let listing: RoomListing | undefined;
    try {
      listing = await this.#core.roomPlace(roomId);
    } catch (error) {
      logger.warn("where the lists show the open room could not be read", { roomId, error });
      return;
    }
    const chosen = this.#chosen.snapshot();
    if (run !== this.#run || chosen?.place.kind !== "Home" || chosen.roomId !== roomId || !listing) return;
    if (placeOfListing(listing, placement).kind === "Rooms") this.#show(ROOMS, roomId);
  }

  #show(place: Place, roomId: RoomId | undefined): void {
    const kept = roomId === undefined ? this.#chosen.choosePlace(place) : this.#chosen.chooseRoomIn(place, roomId);
    kept.catch((error) => logger.warn("the place that draws the open room could not be kept", { place, error }));
  }
}
