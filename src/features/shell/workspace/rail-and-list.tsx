/*
 * Draws the rail and, beside it, the explore sidebar or the channel list, as the explore store
 * says. Both columns start with a KeptView for the same subject, made from the chosen place and
 * room. The props extend those of the list, so what is not taken out here goes on to ChannelList.
 */
import { memo, type Ref } from "react";
import { KeptView } from "../../../common/controls/kept-view/kept-view.tsx";
import type { ExploreShown } from "../../../common/core/places/explore-shown.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { ExploreSidebar } from "../../joining/explore-sidebar.tsx";
import { SpaceRail } from "../../rail/space-rail.tsx";
import { ChannelList, type ChannelListProps } from "../../rooms/lists/channel-list.tsx";
import { isListAsAtStart, isRailAsAtStart } from "../kept-parts.ts";
import styles from "./workspace.module.css";

interface RailAndListProps extends ChannelListProps {
  readonly explore: ExploreShown;
  readonly listRef: Ref<HTMLDivElement>;
}

/** The places, and what the chosen one lists. */
export const RailAndList = memo(function RailAndList({ explore, listRef, ...list }: RailAndListProps) {
  const { core, chosenPlace, opener, requests } = list;
  const shown = useStore(explore);
  const chosen = useStore(chosenPlace);
  // A string compares by value, where a new array would differ at each render. Home with "!a"
  // gives [{"kind":"Home"},"!a"], and without a room the second entry becomes null. While
  // exploring, or before a choice, there is no subject.
  const kept = chosen && !shown ? JSON.stringify([chosen.place, chosen.roomId]) : undefined;
  return (
    <>
      <div className={styles.rail} data-kept-with="Rail">
        <KeptView name="Rail" subject={kept} until="[data-late=false]" isAsAtStart={isRailAsAtStart} />
        <SpaceRail
          core={core}
          chosenPlace={chosenPlace}
          opener={opener}
          requests={requests}
          explore={{ shown, show: explore.show }}
        />
      </div>
      <div ref={listRef} className={styles.list} data-kept-with="List">
        <KeptView name="List" subject={kept} until="nav:not(:has(h2:empty)) li" isAsAtStart={isListAsAtStart} />
        {shown ? <ExploreSidebar /> : <ChannelList {...list} />}
      </div>
    </>
  );
});
