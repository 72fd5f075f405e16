import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { JoinedRoom } from "../../../shared/core-port/rooms.ts";
import { chooseSpace } from "../workspace/choose-space.ts";

/** Takes the reader to what they have just joined. A space shows the room last open in it, else its first channel. */
export async function land(
  { roomId, isSpace }: JoinedRoom,
  chosenPlace: ChosenPlaceStore,
  opener: Pick<RoomOpener, "open">,
): Promise<void> {
  if (isSpace) await chooseSpace(chosenPlace, roomId as SpaceId);
  else await opener.open(roomId);
}
