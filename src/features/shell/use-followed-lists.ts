import { useEffect } from "react";
import type { Core } from "../../common/core/core.ts";
import { followedListsOf, placementListsOf } from "../../common/core/places/places.ts";
import { useStore } from "../../common/core/use-store.ts";

/**
 * Follows the rail, the rooms' lists and what Home shows of people for as long as somebody is signed in, whatever the
 * window shows: the workspace comes with them, no place opens on an empty list, and nothing is pushed down by what follows.
 * At a start they wait until it is known what shows, so that the open room's messages come before a thousand rooms.
 */
export function useFollowedLists(core: Core, isKnown: boolean): void {
  const lists = placementListsOf(useStore(core.setting("roomsPlacement")));
  useEffect(() => {
    if (!isKnown) return;
    const rooms = followedListsOf(lists).map((name) => core[name]);
    const people = [core.ownProfile, core.ownStatus, core.invitations, core.friends, core.presence];
    const stops = [core.rail, ...people, ...rooms].map((store) => store.subscribe(() => {}));
    return () => {
      for (const stop of stops) stop();
    };
  }, [core, lists, isKnown]);
}
