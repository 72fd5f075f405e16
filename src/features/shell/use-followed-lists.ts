import { useEffect } from "react";
import type { Core } from "../../common/core/core.ts";
import { followedListsOf, placementListsOf } from "../../common/core/places/places.ts";
import { useStore } from "../../common/core/use-store.ts";

/**
 * Follows the rail and the rooms' lists for as long as somebody is signed in, whatever the window shows: the workspace
 * comes with them, and no place opens on an empty list.
 */
export function useFollowedLists(core: Core): void {
  const lists = placementListsOf(useStore(core.roomsPlacement));
  useEffect(() => {
    const rooms = followedListsOf(lists).map((name) => core[name]);
    const stops = [core.rail, core.ownProfile, core.ownStatus, ...rooms].map((store) => store.subscribe(() => {}));
    return () => {
      for (const stop of stops) stop();
    };
  }, [core, lists]);
}
