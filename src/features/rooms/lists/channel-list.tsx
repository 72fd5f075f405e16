/*
 * Draws the column for the chosen place: Home, the rooms outside spaces or one space, each with
 * its own list under a title row or the find slot. The lists get one shared context with
 * callbacks, the chosen place and the scroller. A row asks for its menu through `onMenu`, which
 * stores the room and anchor here, and the single `RowMenu` is drawn from that state. Choosing a
 * room goes to `chosenPlace`, whose change then renders the column anew.
 */
import { type ReactNode, useId, useMemo, useRef, useState } from "react";
import type { TargetBox } from "../../../common/controls/cards/placing.ts";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import type { WindowPoint } from "../../../common/controls/people/profile-host.ts";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { System } from "../../../common/core/system.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import { type OpenRowMenu, RowMenu } from "../menus/row-menu.tsx";
import styles from "./channel-list.module.css";
import { useConversationEnds } from "./conversation-ends.ts";
import { HomeList } from "./home-list.tsx";
import { RoomsServerList } from "./rooms-server-list.tsx";
import { SpaceList } from "./space-list.tsx";
import { TitleRow } from "./title-row.tsx";

export interface ChannelListProps {
  readonly core: Core;
  readonly chosenPlace: ChosenPlaceStore;
  readonly opener: RoomOpener;
  readonly clock: () => number;
  readonly system: System;
  readonly requests: RoomRequests;
  /** On Home `find` is drawn in place of the title row; without one the title stays. */
  readonly slots: { readonly find: ReactNode };
}

/** The list of the chosen place, and the menu of its rows. */
export function ChannelList({ core, chosenPlace, opener, clock, system, requests, slots }: ChannelListProps) {
  // May be undefined. Then no list is drawn, and the title row is given an undefined place.
  const chosen = useStore(chosenPlace);
  // Links the navigation to its title: `TitleRow` receives the id and `aria-labelledby` points to
  // it.
  const titleId = useId();
  // Notes the place at which the menu was opened, so that a render can tell when the list beneath
  // has changed. The two are compared by reference, so the store has to hand out the same place
  // object for as long as the place stays, or the menu would close on the next render.
  const [menu, setMenu] = useState<OpenRowMenu & { readonly place: Place | undefined }>();
  const { onCloseDm, onLeaveGroup } = useConversationEnds(core, chosenPlace);
  // Attached to the `ScrollArea` and also passed on in the context, so that the lists can reach
  // the element they scroll in.
  const scroller = useRef<HTMLDivElement>(null);
  // Keeps the callbacks the same from render to render. For that reason `onMenu` asks the store
  // for the place when it is called: using `chosen` would make it a dependency, and every choice
  // of a room would renew them all.
  const column = useMemo(
    () => ({
      presence: core.presence,
      onChoose: (roomId: RoomId) => chosenPlace.chooseRoom(roomId),
      onMenu: (room: RoomSummary, point: WindowPoint, row: TargetBox) =>
        setMenu({ room, anchor: { kind: "Point", ...point }, row, place: chosenPlace.snapshot()?.place }),
      onSettings: requests.openSettings,
      onCloseDm,
      onLeaveGroup,
    }),
    [core, chosenPlace, requests, onCloseDm, onLeaveGroup],
  );
  // Made anew on each render, unlike `column`, since it carries what changes often: the choice and
  // the room whose menu is open.
  const context = { ...column, chosen, menuRoom: menu?.room.roomId, scroller };
  const place = chosen?.place;
  // A clicked notification may lead to another place under an open menu.
  if (menu && menu.place !== place) setMenu(undefined);
  // Also decides how the column is named for assistive technology. With the find slot there is no
  // title row for `aria-labelledby` to point to, so the fixed label "Home" is used.
  const showsFind = place?.kind === "Home" && slots.find !== undefined;
  return (
    <nav className={styles.column} {...(showsFind ? { "aria-label": "Home" } : { "aria-labelledby": titleId })}>
      {showsFind ? (
        <div className={styles.find}>{slots.find}</div>
      ) : (
        <TitleRow {...{ place, titleId, core, system, requests }} />
      )}
      <ScrollArea ref={scroller} bar="Thin" className={styles.list} contentClassName={styles.rows}>
        {place?.kind === "Home" && (
          <HomeList
            core={core}
            context={context}
            opener={opener}
            friendsSelected={chosen?.roomId === undefined}
            onFriends={() => chosenPlace.dropRoom()}
            onNewMessage={requests.newMessage}
          />
        )}
        {place?.kind === "Rooms" && <RoomsServerList core={core} context={context} />}
        {place?.kind === "Space" && (
          <SpaceList
            key={place.spaceId}
            core={core}
            opener={opener}
            spaceId={place.spaceId}
            context={context}
            onCreateChannel={(categoryId) => requests.createChannel(place.spaceId, categoryId)}
            onInvite={requests.inviteToRoom}
          />
        )}
      </ScrollArea>
      {menu && (
        <RowMenu
          key={menu.room.roomId}
          {...{ core, chosenPlace, system, clock, requests, onLeaveGroup }}
          open={menu}
          onClose={() => setMenu(undefined)}
        />
      )}
    </nav>
  );
}
