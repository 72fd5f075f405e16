import { useEffect } from "react";
import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { isSamePlace, placeRoomIds, roomAfterLeaving } from "../../../common/core/places/places.ts";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/shell/workspace/use-first-channel");

/** What a place without an open room lists. */
export const listOf = (core: Core, place: Place): ReadableStore<unknown> =>
  place.kind === "Space" ? core.spaceTree(place.spaceId) : core.roomsByName;

/**
 * Opens the first channel of a place that shows no room, as soon as the place's rooms are known. Says whether the place
 * turned out to have none. The room that the reader has just left may still stand in the lists and does not count.
 */
export function useFirstChannel(
  core: Core,
  chosenPlace: ChosenPlaceStore,
  place: Place,
  left: RoomId | undefined,
): boolean {
  const known = useStore(listOf(core, place));
  const rail = useStore(core.rail);
  const first = roomAfterLeaving(placeRoomIds(core, place), left);
  useEffect(() => {
    const chosen = chosenPlace.snapshot();
    if (first === undefined || chosen?.roomId !== undefined || !chosen || !isSamePlace(chosen.place, place)) return;
    chosenPlace
      .chooseRoom(first)
      .catch((error) => logger.warn("the first channel could not be kept as chosen", { roomId: first, error }));
  }, [chosenPlace, place, first]);
  const isListed = place.kind === "Space" ? known !== undefined : rail?.rooms.roomCount === 0;
  return isListed && first === undefined;
}
