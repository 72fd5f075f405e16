import { useEffect, useRef } from "react";
import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlace, ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { HOME, isSamePlace, placeRoomIds } from "../../../common/core/places/places.ts";
import { placeOfListing } from "../../../common/core/places/room-opener.ts";
import { hasWordsInHand } from "../../../common/core/reader-input.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import { useHomeLists } from "../../rooms/lists/home-lists.ts";
import { openAfterLeaving } from "../../rooms/menus/after-leaving.ts";
import { listOf } from "./use-first-channel.ts";

const logger = new Logger("features/shell/workspace/moving-on");

interface MovingOnProps {
  readonly core: Core;
  readonly chosenPlace: ChosenPlaceStore;
}

/** Watches whether the lists hold what is open. It draws nothing, so that a change of a list draws nothing else. */
export function MovingOn({ core, chosenPlace }: MovingOnProps) {
  const chosen = useStore(chosenPlace);
  // Whoever explores is led nowhere: what lies under that is looked at again when they come back to it.
  const isCovered = useStore(chosenPlace.explore);
  const rail = useStore(core.rail);
  const place = chosen?.place ?? HOME;
  // Whichever list of these changes, the place's rooms are read anew.
  const list = useStore(listOf(core, place));
  useHomeLists(core);
  const isOnRail = place.kind !== "Space" || !rail || rail.spaces.some(({ spaceId }) => spaceId === place.spaceId);
  const isOld = place.kind === "Space" && core.spaceTree(place.spaceId).snapshot()?.isOld;
  const isListed = chosen?.roomId === undefined || placeRoomIds(core, place).includes(chosen.roomId);
  // Before the lists have come, nothing is missing from them.
  const isMissing = !isOnRail || (!isListed && rail !== undefined && list !== undefined);
  // The choice of a room that the reader asked for or reads, and not one to which only an old list has led them.
  const sought = useRef<ChosenPlace>(undefined);
  // One in which the reader can have written. Where a room was gone before they came, its box holds words from then.
  const written = useRef<ChosenPlace>(undefined);
  useEffect(() => {
    const isAskedFor = !chosen?.isLastOpen;
    if ((isListed && !isOld) || isAskedFor) sought.current = chosen;
    if (isListed || isAskedFor) written.current = chosen;
    if (!chosen || !isMissing || isCovered) return;
    const isWriting = (): boolean => written.current === chosen && hasWordsInHand();
    void moveOn(core, chosenPlace, chosen, sought.current === chosen, isWriting);
  }, [core, chosenPlace, chosen, isListed, isOld, isMissing, isCovered]);
  return null;
}

/**
 * Leads on from a room or space that the reader is not in any more: after a kick, or a leave on another device. A room
 * that they chose or read there, and that is elsewhere now, is followed. Never fails.
 */
async function moveOn(
  core: Core,
  chosenPlace: ChosenPlaceStore,
  from: ChosenPlace,
  isSought: boolean,
  isWriting: () => boolean,
): Promise<void> {
  const { place, roomId } = from;
  try {
    const listing = roomId === undefined ? undefined : await core.roomPlace(roomId);
    const spaceId = place.kind === "Space" ? await core.spacePlace(place.spaceId) : undefined;
    if (chosenPlace.snapshot() !== from || chosenPlace.explore.snapshot()) return;
    const shownIn: Place = place.kind !== "Space" ? place : spaceId === undefined ? HOME : { kind: "Space", spaceId };
    const isPlaceGone = !isSamePlace(shownIn, place);
    if (listing && roomId !== undefined) {
      const now = placeOfListing(listing, core.setting("roomsPlacement").snapshot());
      if (isSamePlace(now, place)) return;
      if (isPlaceGone || isSought || isWriting()) await chosenPlace.chooseRoomIn(now, roomId);
      // The reader came to the place, and not to a room that was open there once.
      else await openAfterLeaving(core, chosenPlace, roomId);
    } else if (isWriting()) {
      // The rest of the sentence would go to other people. The Friends page has no message box.
      const kept = chosenPlace.choosePlace(HOME);
      chosenPlace.dropRoom();
      await kept;
    } else if (isPlaceGone) await chosenPlace.choosePlace(shownIn);
    else if (roomId !== undefined) await openAfterLeaving(core, chosenPlace, roomId);
  } catch (error) {
    logger.warn("the reader could not be led on from a room or space", { ...from, error });
  }
}
