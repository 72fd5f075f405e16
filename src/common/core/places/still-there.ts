import { stillNotWriting } from "../reader-input.ts";
import type { ChosenPlaceStore } from "./chosen-place-store.ts";
import { isSamePlace } from "./places.ts";

/** The number of times that the reader has asked for another room or space. */
let asks = 0;

/** Whether the reader still sees the room or page that they see now, and has asked for no other since. */
export function stillShown(chosenPlace: ChosenPlaceStore): () => boolean {
  asks += 1;
  const [ask, before, explored] = [asks, chosenPlace.snapshot(), chosenPlace.explore.snapshot()];
  return () => {
    const now = chosenPlace.snapshot();
    if (ask !== asks || explored !== chosenPlace.explore.snapshot()) return false;
    return !before || !now || (isSamePlace(before.place, now.place) && before.roomId === now.roomId);
  };
}

/**
 * The one rule for whatever takes the reader to a room or space after a wait, be it for a join, an invitation, something
 * new or a conversation with somebody: it does so only while they are still where they asked for it, and write nothing
 * there. What they asked for is in the lists either way. Taken before the wait, the function says afterwards whether
 * that holds:
 *
 *     const isStillThere = stillThere(chosenPlace);
 *     await core.joinSpaceRoom(roomId, via);
 *     if (isStillThere()) chosenPlace.chooseRoom(roomId);
 *
 * `RoomOpener.later` does the same for a room that the lists show.
 */
export function stillThere(chosenPlace: ChosenPlaceStore): () => boolean {
  const [isStillShown, isStillNotWriting] = [stillShown(chosenPlace), stillNotWriting()];
  return () => isStillShown() && isStillNotWriting();
}
