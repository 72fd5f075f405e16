import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { stillThere } from "../../../common/core/places/still-there.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { JoinedRoom } from "../../../shared/core-port/rooms.ts";

/**
 * Taken when the reader joins or makes something, the function takes them there once that is done, by the rule of
 * `stillThere`. A space shows the room last open in it, else its first channel. Never fails.
 */
export function landLater(
  chosenPlace: ChosenPlaceStore,
  opener: Pick<RoomOpener, "open">,
): (joined: JoinedRoom) => Promise<void> {
  const isStillThere = stillThere(chosenPlace);
  return async ({ roomId, isSpace }) => {
    if (!isStillThere()) return;
    if (isSpace) chosenPlace.choosePlace({ kind: "Space", spaceId: roomId as SpaceId });
    else await opener.open(roomId);
  };
}
