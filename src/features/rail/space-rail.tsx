import type { RoomRequests } from "../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../common/core/core.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { ChosenPlaceStore } from "../../common/core/places/chosen-place-store.ts";

interface SpaceRailProps {
  readonly core: Core;
  readonly chosenPlace: ChosenPlaceStore;
  readonly avatars: AvatarImages;
  readonly requests: RoomRequests;
  /** Absent while there is nothing to explore with; the rail has no entry for it then. */
  readonly explore: { readonly shown: boolean; readonly show: () => void } | undefined;
}

/** Stands in for the rail of places. */
export function SpaceRail(_: SpaceRailProps) {
  return null;
}
