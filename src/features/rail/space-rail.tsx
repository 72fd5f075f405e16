import { useLayoutEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useFocusRingLayer } from "../../common/controls/focus/focus-ring-layer.tsx";
import { useRovingFocus } from "../../common/controls/focus/roving-focus.ts";
import { useKeptFocus } from "../../common/controls/focus/use-kept-focus.ts";
import type { WindowPoint } from "../../common/controls/people/profile-host.ts";
import type { RoomRequests } from "../../common/controls/room-menus/room-requests.ts";
import { useLatest } from "../../common/controls/use-latest.ts";
import type { Core } from "../../common/core/core.ts";
import type { OnPage } from "../../common/core/page-records.ts";
import type { ChosenPlaceStore } from "../../common/core/places/chosen-place-store.ts";
import { HOME, isSamePlace, placementListsOf, ROOMS } from "../../common/core/places/places.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import { useStore, useStorePart } from "../../common/core/use-store.ts";
import { STAND_IN } from "../../shared/bridge/stand-in.ts";
import type { EventId, RoomId } from "../../shared/core-port/identifiers.ts";
import type { Place, Rail, SpaceSummary } from "../../shared/core-port/rooms.ts";
import type { RoomsPlacement } from "../../shared/core-port/settings.ts";
import {
  AddEntry,
  DirectMessageEntry,
  ExploreEntry,
  HomeEntry,
  InvitationsEntry,
  RoomsEntry,
  SpaceEntry,
} from "./rail-entries.tsx";
import { type OpenSpaceMenu, SpaceMenu } from "./space-menu.tsx";
import styles from "./space-rail.module.css";

const HOME_KEY = "home";
const INVITATIONS_KEY = "invitations";
const ROOMS_KEY = "rooms";
const ADD_KEY = "add";
const EXPLORE_KEY = "explore";

/** The rooms in no space, while they have a place of their own and there are any. */
function roomsEntryOf(
  rail: Pick<Rail, "rooms"> | undefined,
  placement: RoomsPlacement | undefined,
): Rail["rooms"] | undefined {
  const hasPlace = placementListsOf(placement).roomsServer !== undefined;
  return hasPlace && rail && rail.rooms.roomCount > 0 ? rail.rooms : undefined;
}

interface SpaceRailProps {
  readonly core: Core;
  readonly chosenPlace: ChosenPlaceStore;
  readonly opener: RoomOpener;
  readonly requests: RoomRequests;
  readonly explore: { readonly shown: boolean; readonly show: () => void };
}

/** How long a space that has the focus is read ahead of its opening. */
const READ_AHEAD_MS = 1000;

/** How far down the rail stood as the window was left, as long as that stands in for this one: it must not jump. */
function leftScroll(): number {
  const first = document.querySelector<HTMLElement>(`#${STAND_IN} [data-part=Rail] ul > :first-child`);
  return -Number.parseFloat(first?.style.marginTop || "0");
}

const EMPTY: Pick<OnPage<Rail>, "spaces" | "directMessages"> = { spaces: [], directMessages: [] };

/** The column of places: Home, the invitations and conversations that wait, the rooms in no space, and the spaces. */
export function SpaceRail({ core, chosenPlace, opener, requests, explore }: SpaceRailProps) {
  const rail = useStore(core.rail);
  const invitations = useStorePart(core.invitations, ({ length }) => length);
  const shown = useStorePart(chosenPlace, (chosen) => chosen?.place);
  const rooms = roomsEntryOf(rail, useStore(core.setting("roomsPlacement")));
  const [menu, setMenu] = useState<OpenSpaceMenu>();
  const { viewport, layer } = useFocusRingLayer();
  const { spaces, directMessages } = rail ?? EMPTY;
  const roving = useRovingFocus([
    HOME_KEY,
    ...(invitations > 0 ? [INVITATIONS_KEY] : []),
    ...directMessages.map(({ room }) => room.roomId),
    ...(rooms ? [ROOMS_KEY] : []),
    ...spaces.map(({ spaceId }) => spaceId),
    ADD_KEY,
    EXPLORE_KEY,
  ]);
  // A press focuses an entry before it chooses it. Until then the space's list has come. The keyboard only passes.
  const focused = useLatest((key: string) => {
    roving.focused(key);
    const space = spaces.find(({ spaceId }) => spaceId === key);
    if (space && !document.activeElement?.matches(":focus-visible"))
      setTimeout(
        core.spaceTree(space.spaceId).subscribe(() => {}),
        READ_AHEAD_MS,
      );
  });
  const keptFocus = useKeptFocus();
  const actions = useMemo(
    () => ({
      showPlace: (place: Place) => chosenPlace.choosePlace(place),
      /** They stand above the conversations, of which an open one far down would be in view. */
      showInvitations: () => {
        flushSync(() => chosenPlace.showInvitations());
        document.querySelector("ul[aria-label=Invitations]")?.scrollIntoView({ block: "center" });
      },
      /** Opens a conversation, with the thread in which something waits there. */
      showConversation: (roomId: RoomId, threadRootId: EventId | undefined) => {
        if (threadRootId === undefined) chosenPlace.chooseRoomIn(HOME, roomId);
        else void opener.openThread({ roomId, threadRootId });
      },
      openMenu: (space: SpaceSummary, point: WindowPoint) => setMenu({ space, anchor: { kind: "Point", ...point } }),
    }),
    [chosenPlace, opener],
  );

  const isShown = (place: Place): boolean => !explore.shown && shown !== undefined && isSamePlace(place, shown);
  // A start, the quick switcher or a notification may have opened a place that is out of view, also the one shown already.
  const nav = useRef<HTMLElement>(null);
  const hasCome = rail !== undefined;
  const [left] = useState(leftScroll);
  useLayoutEffect(() => {
    if (hasCome) nav.current?.querySelector("ul")?.scrollTo(0, left);
  }, [hasCome, left]);
  useLayoutEffect(() => {
    if (hasCome && (explore.shown || shown))
      nav.current?.querySelector("[aria-current=page]")?.closest("li")?.scrollIntoView({ block: "nearest" });
  }, [hasCome, explore.shown, shown]);

  const rovingOf = (itemKey: string) => ({ itemKey, isStop: itemKey === roving.stop, onFocused: focused });
  const placeProps = (place: Place) => ({ selected: isShown(place), onPlace: actions.showPlace });
  return (
    <nav ref={nav} aria-label="Servers" data-late={rail === undefined} className={styles.rail}>
      <ul ref={keptFocus} {...viewport} className={styles.entries} onKeyDown={roving.onKeyDown}>
        <HomeEntry {...rovingOf(HOME_KEY)} {...placeProps(HOME)} />
        {invitations > 0 && (
          <InvitationsEntry
            {...rovingOf(INVITATIONS_KEY)}
            count={invitations}
            onInvitations={actions.showInvitations}
          />
        )}
        {directMessages.map(({ room, latest }) => (
          <DirectMessageEntry
            key={room.roomId}
            {...rovingOf(room.roomId)}
            room={room}
            threadRootId={latest?.threadRootId}
            onConversation={actions.showConversation}
          />
        ))}
        <li aria-hidden="true" className={styles.divider} />
        {rooms && <RoomsEntry {...rovingOf(ROOMS_KEY)} {...placeProps(ROOMS)} rooms={rooms} />}
        {spaces.map((space) => (
          <SpaceEntry
            key={space.spaceId}
            {...rovingOf(space.spaceId)}
            {...placeProps({ kind: "Space", spaceId: space.spaceId })}
            space={space}
            onMenu={actions.openMenu}
          />
        ))}
        <AddEntry {...rovingOf(ADD_KEY)} onChoose={requests.joinOrCreate} />
        <ExploreEntry {...rovingOf(EXPLORE_KEY)} shown={explore.shown} onChoose={explore.show} />
      </ul>
      {layer}
      {menu && (
        <SpaceMenu
          key={menu.space.spaceId}
          core={core}
          open={menu}
          chosenPlace={chosenPlace}
          requests={requests}
          onClose={() => setMenu(undefined)}
        />
      )}
    </nav>
  );
}
