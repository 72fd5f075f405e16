import type { ReactNode } from "react";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../../common/core/core.ts";
import type { AvatarImages } from "../../../common/core/pictures/avatar-images.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { System } from "../../../common/core/system.ts";

export interface ChannelListProps {
  readonly core: Core;
  readonly chosenPlace: ChosenPlaceStore;
  readonly avatars: AvatarImages;
  readonly clock: () => number;
  readonly system: System;
  readonly requests: RoomRequests;
  /** On Home `find` is drawn in place of the title row; without one the title stays. */
  readonly slots: { readonly find: ReactNode };
}

/** Stands in for the list of the chosen place. */
export function ChannelList(_: ChannelListProps) {
  return null;
}
