/*
 * Decides what fills the main area, from the explore store and the chosen place. contentOf turns
 * the two into a kind: "Explore" and "Friends" have pages of their own, and otherwise a choice
 * with a roomId draws RoomContent and one without it draws EmptyPlace. The hooks for search, sort
 * and leaving run above these branches, so their state belongs to this component and outlasts a
 * switch of content. Whichever branch is taken gets the same notices node.
 */
import { memo, type ReactNode, useCallback, useMemo } from "react";
import { lateView } from "../../../common/controls/late-view.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { openDirectMessage } from "../../../common/controls/person-menus/open-direct-message.ts";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { PageStores } from "../../../common/core/page-stores.ts";
import type { MemberListStore } from "../../../common/core/people/member-list-store.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { ExploreShown } from "../../../common/core/places/explore-shown.ts";
import type { System } from "../../../common/core/system.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { FriendsPage } from "../../friends/friends-page.tsx";
import { useSearchFieldState } from "../../search/field/use-search-field-state.ts";
import { useSearchRun, useSearchSort } from "../../search/results/use-search-run.ts";
import type { PlaybackStore } from "../../timeline/players/playback-store.ts";
import { heldSearch } from "../column/column-state.ts";
import type { ColumnToggles } from "../column/use-column-toggles.ts";
import { useFieldEmptying } from "../column/use-field-emptying.ts";
import { contentOf } from "../content-kind.ts";
import type { PeopleOperations } from "../people/use-people-layer.ts";
import { CaughtFocus } from "../room/caught-focus.tsx";
import { ComingWords } from "../room/coming-words.tsx";
import { RoomContent } from "../room/room-content.tsx";
import styles from "./content-area.module.css";
import { EmptyPlace } from "./empty-place.tsx";

/**
 * The page's module is asked for through this loader, not by a static import, so its code does not
 * have to come with the rest of the shell.
 */
const ExplorePage = lateView(async () => (await import("../../joining/explore-page.tsx")).ExplorePage);

interface ContentAreaProps {
  readonly core: Core;
  readonly chosenPlace: ChosenPlaceStore;
  readonly reading: PageStores;
  readonly composing: PageStores;
  readonly memberList: MemberListStore;
  readonly system: System;
  readonly clock: () => number;
  readonly people: PeopleOperations;
  /** The person whose profile menu is open. */
  readonly profileMenuFor: UserId | undefined;
  /**
   * Also carries, as opening, the RoomOpener that each branch below hands on.
   */
  readonly profileHost: ProfileHost;
  readonly playback: PlaybackStore;
  readonly columns: ColumnToggles;
  readonly requests: RoomRequests;
  readonly explore: ExploreShown;
  readonly findToJoin: (address: string) => void;
  readonly notices: ReactNode;
  /** Moves the focus into the list of the chosen place. */
  readonly toList: () => void;
}

/** Shows the open room, or what a place has without one. */
export const ContentArea = memo(function ContentArea(props: ContentAreaProps) {
  const { core, chosenPlace, columns, explore, requests, people, profileHost, notices, toList } = props;
  const exploreShown = useStore(explore);
  const chosen = useStore(chosenPlace);
  const toast = useToast();
  // The search outlives a change of the room.
  const field = useSearchFieldState();
  const sort = useSearchSort();
  const held = heldSearch(columns.column);
  // Rebuilt only when the held search or the sort changes, so other renders hand useSearchRun the
  // same object. Where no search is held, that empty value goes on in place of a question.
  const asked = useMemo(() => held && { origin: held.origin, query: held.query, sort: sort.sort }, [held, sort.sort]);
  const searchRun = useSearchRun(core, asked);
  useFieldEmptying(chosenPlace, columns.column, field.empty);
  const afterLeaving = useCallback((roomId: RoomId) => chosenPlace.openAfterLeaving(roomId), [chosenPlace]);
  // One object for as long as its four sources stay the same: a render for another reason, such as
  // a new sort, hands FriendsPage the actions it already has.
  const friendActions = useMemo(
    () => ({
      openMenu: people.openProfileMenu,
      message: (person: PersonFace) => void openDirectMessage(profileHost, toast, person),
      newMessage: requests.newMessage,
    }),
    [people, profileHost, toast, requests],
  );

  const content = contentOf(exploreShown, chosen);
  // Exploring leaves the chosen place as it is, so that place is drawn again once explore ends.
  // The room in onOpen is already joined, while openMade is given a promise, hence the wrapping.
  if (content === "Explore") {
    return (
      <>
        <ExplorePage
          core={core}
          notices={notices}
          onJoin={props.findToJoin}
          onOpen={(joined) => void profileHost.opening.openMade(Promise.resolve(joined))}
        />
        <ComingWords core={core} opener={profileHost.opening} />
      </>
    );
  }
  // This page has no message box of its own, so ComingWords stands by for a room that is about to
  // open from here. Focus that is lost goes to the list.
  if (content === "Friends") {
    return (
      <>
        <FriendsPage core={core} notices={notices} menuFor={props.profileMenuFor} actions={friendActions} />
        <ComingWords core={core} opener={profileHost.opening} />
        <CaughtFocus onLost={toList} />
      </>
    );
  }
  // A missing choice and a choice without a room both fall through to the last return. The check
  // also narrows the type, so that RoomContent gets a roomId that is surely there.
  if (chosen?.roomId !== undefined) {
    const { reading, composing, memberList, clock, system, playback } = props;
    return (
      <RoomContent
        {...{ core, notices, columns, people, requests, profileHost, reading, composing, memberList }}
        {...{ sort, searchRun, clock, system, playback, afterLeaving }}
        choice={chosen}
        place={chosen.place}
        roomId={chosen.roomId}
        search={field}
        opener={profileHost.opening}
      />
    );
  }
  // Until a first choice is known there is no place to describe, and only the notices and
  // ComingWords are drawn. EmptyPlace gets the same opener as ComingWords, and withdraws its own
  // early box once opener.coming holds something.
  return (
    <div className={styles.noRoom}>
      <div>{notices}</div>
      {chosen && (
        <EmptyPlace
          {...{ core, toList }}
          opener={profileHost.opening}
          leftTexts={props.composing.leftTexts}
          place={chosen.place}
          onCreateChannel={requests.createChannel}
        />
      )}
      <ComingWords core={core} opener={profileHost.opening} />
    </div>
  );
});
