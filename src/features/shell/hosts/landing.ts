import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { JoinedRoom } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/shell/hosts/landing");

/**
 * Takes the reader to what they have just joined. A space shows the room last open in it, else its first channel. Never
 * fails.
 */
export async function land(
  { roomId, isSpace }: JoinedRoom,
  chosenPlace: ChosenPlaceStore,
  opener: Pick<RoomOpener, "open">,
): Promise<void> {
  if (!isSpace) {
    await opener.open(roomId);
    return;
  }
  const spaceId = roomId as SpaceId;
  try {
    await chosenPlace.choosePlace({ kind: "Space", spaceId });
  } catch (error) {
    logger.warn("the space landed in could not be kept as shown", { spaceId, error });
  }
}
