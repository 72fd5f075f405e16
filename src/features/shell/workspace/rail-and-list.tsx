import { memo, type ReactNode, type Ref } from "react";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../../common/core/core.ts";
import type { AvatarImages } from "../../../common/core/pictures/avatar-images.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { ExploreShown } from "../../../common/core/places/explore-shown.ts";
import type { System } from "../../../common/core/system.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { ExploreSidebar } from "../../joining/explore-sidebar.tsx";
import { SpaceRail } from "../../rail/space-rail.tsx";
import { ChannelList } from "../../rooms/lists/channel-list.tsx";
import styles from "./workspace.module.css";

interface RailAndListProps {
  readonly core: Core;
  readonly chosenPlace: ChosenPlaceStore;
  readonly avatars: AvatarImages;
  readonly clock: () => number;
  readonly system: System;
  readonly requests: RoomRequests;
  readonly slots: { readonly find: ReactNode };
  readonly explore: ExploreShown;
  readonly listRef: Ref<HTMLDivElement>;
}

/** The places, and what the chosen one lists. */
export const RailAndList = memo(function RailAndList({ explore, listRef, ...list }: RailAndListProps) {
  const { core, chosenPlace, avatars, requests } = list;
  const shown = useStore(explore);
  return (
    <>
      <div className={styles.rail}>
        <SpaceRail
          core={core}
          chosenPlace={chosenPlace}
          avatars={avatars}
          requests={requests}
          explore={{ shown, show: explore.show }}
        />
      </div>
      <div ref={listRef} className={styles.list}>
        {shown ? <ExploreSidebar /> : <ChannelList {...list} />}
      </div>
    </>
  );
});
