import { stillNotWriting } from "../reader-input.ts";
import type { ChosenPlaceStore } from "./chosen-place-store.ts";
import { isSamePlace } from "./places.ts";

/** The number of times that the reader has asked for another room or space. */
let asks = 0;

/** What they have asked for before takes them nowhere any more. */
export function noteAsk(): void {
  asks += 1;
}

/** Whether the reader still sees the room or page that they see now, and has asked for no other since. */
function stillShown(chosenPlace: ChosenPlaceStore): () => boolean {
  noteAsk();
  const [ask, before, explored] = [asks, chosenPlace.snapshot(), chosenPlace.explore.snapshot()];
  return () => {
    const now = chosenPlace.snapshot();
    if (ask !== asks || explored !== chosenPlace.explore.snapshot()) return false;
    return !before || !now || (isSamePlace(before.place, now.place) && before.roomId === now.roomId);
  };
}

/**
 * For whatever comes up after a wait: taken before that, the function says whether the reader is still where they asked for it,
 * and writes nothing there. What opens a room after a wait is `RoomOpener.openMade`.
 */
export function stillThere(chosenPlace: ChosenPlaceStore): () => boolean {
  const [isStillShown, isStillNotWriting] = [stillShown(chosenPlace), stillNotWriting()];
  return () => isStillShown() && isStillNotWriting();
}
