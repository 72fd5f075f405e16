import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { treeRoomIds } from "../../../common/core/places/places.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { JoinedRoom } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/shell/hosts/landing");

/**
 * Takes the reader to what they have just joined. A space opens on the room last open in it, else on its first channel
 * as soon as its rooms are known. The latest landing alone waits for that.
 */
export class Landing {
  readonly #core: Pick<Core, "spaceTree">;
  readonly #chosen: ChosenPlaceStore;
  readonly #opener: Pick<RoomOpener, "open">;
  #stopWaiting = (): void => {};

  constructor(core: Pick<Core, "spaceTree">, chosen: ChosenPlaceStore, opener: Pick<RoomOpener, "open">) {
    this.#core = core;
    this.#chosen = chosen;
    this.#opener = opener;
  }

  async land({ roomId, isSpace }: JoinedRoom): Promise<void> {
    this.close();
    if (!isSpace) {
      await this.#opener.open(roomId);
      return;
    }
    const spaceId = roomId as SpaceId;
    const kept = this.#chosen.choosePlace({ kind: "Space", spaceId });
    if (this.#showsEmpty(spaceId)) this.#awaitFirstChannel(spaceId);
    await kept.catch((error) => logger.warn("the space landed in could not be kept as shown", { spaceId, error }));
  }

  /** Ends a wait for a space's rooms. */
  close(): void {
    this.#stopWaiting();
  }

  #showsEmpty(spaceId: SpaceId): boolean {
    const chosen = this.#chosen.snapshot();
    return chosen?.place.kind === "Space" && chosen.place.spaceId === spaceId && chosen.roomId === undefined;
  }

  #awaitFirstChannel(spaceId: SpaceId): void {
    const tree = this.#core.spaceTree(spaceId);
    const look = (): void => {
      const known = tree.snapshot();
      if (!known) return;
      this.close();
      const [first] = treeRoomIds(known);
      if (first === undefined || !this.#showsEmpty(spaceId)) return;
      this.#chosen
        .chooseRoom(first)
        .catch((error) => logger.warn("the first channel could not be kept as chosen", { spaceId, error }));
    };
    const unsubscribe = tree.subscribe(look);
    this.#stopWaiting = () => {
      this.#stopWaiting = () => {};
      unsubscribe();
    };
    look();
  }
}
