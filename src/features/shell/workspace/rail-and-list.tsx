import { memo, type Ref } from "react";
import type { ExploreShown } from "../../../common/core/places/explore-shown.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { ExploreSidebar } from "../../joining/explore-sidebar.tsx";
import { SpaceRail } from "../../rail/space-rail.tsx";
import { ChannelList, type ChannelListProps } from "../../rooms/lists/channel-list.tsx";
import styles from "./workspace.module.css";

interface RailAndListProps extends ChannelListProps {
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
