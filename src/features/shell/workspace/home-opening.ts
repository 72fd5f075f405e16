import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { isOnHome } from "../../../common/core/places/places.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/shell/workspace/home-opening");

/** Opens Home on the Friends page when the conversation remembered there is no longer one of Home's. */
export class HomeOpening {
  readonly #core: Pick<Core, "roomPlace" | "setting">;
  readonly #chosen: ChosenPlaceStore;
  #shown: Place | undefined;
  /** Moves on with every start and stop, so that late answers of an earlier run change nothing. */
  #run = 0;

  constructor(core: Pick<Core, "roomPlace" | "setting">, chosen: ChosenPlaceStore) {
    this.#core = core;
    this.#chosen = chosen;
  }

  /** Gives what stops it. */
  start(): () => void {
    this.#run += 1;
    this.#shown = undefined;
    const look = (): void => this.#look();
    const ends = [this.#core.setting("roomsPlacement").subscribe(look), this.#chosen.subscribe(look)];
    look();
    return () => {
      this.#run += 1;
      for (const end of ends) end();
    };
  }

  #look(): void {
    // Until the placement is read nobody can say what belongs on Home.
    if (this.#core.setting("roomsPlacement").snapshot() === undefined) return;
    const chosen = this.#chosen.snapshot();
    const before = this.#shown;
    this.#shown = chosen?.place;
    if (chosen?.place.kind !== "Home" || before?.kind === "Home" || chosen.roomId === undefined) return;
    void this.#check(chosen.roomId);
  }

  async #check(roomId: RoomId): Promise<void> {
    const run = this.#run;
    try {
      const listing = await this.#core.roomPlace(roomId);
      const chosen = this.#chosen.snapshot();
      const isStillChosen = chosen?.place.kind === "Home" && chosen.roomId === roomId;
      if (run !== this.#run || !isStillChosen || isOnHome(listing, this.#core.setting("roomsPlacement").snapshot()))
        return;
      logger.info("Home's remembered conversation is gone; the Friends page shows", { roomId });
      this.#chosen.dropRoom();
    } catch (error) {
      logger.warn("where the lists show Home's conversation could not be read", { roomId, error });
    }
  }
}
