import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { placeRoomIds, roomAfterLeaving } from "../../../common/core/places/places.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/rooms/menus/after-leaving");

/** Moves on from a room that the reader has left, if it is the open one. Home then shows no room. Never fails. */
export async function openAfterLeaving(core: Core, chosenPlace: ChosenPlaceStore, left: RoomId): Promise<void> {
  const chosen = chosenPlace.snapshot();
  if (!chosen || chosen.roomId !== left) return;
  const next = chosen.place.kind === "Home" ? undefined : roomAfterLeaving(placeRoomIds(core, chosen.place), left);
  if (next === undefined) return chosenPlace.dropRoom();
  try {
    await chosenPlace.chooseRoom(next);
  } catch (error) {
    logger.warn("the room chosen after a leave could not be kept", { roomId: next, error });
  }
}
