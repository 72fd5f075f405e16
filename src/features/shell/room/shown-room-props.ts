/*
 * Declares the props that pass from RoomContent through ShownRoom to the header and the side
 * column. RoomContent fills in room, spaceId and drawing; the rest come from its caller.
 */
import type { ReactNode } from "react";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import type { RoomDrawing } from "../../../common/controls/room-drawing.ts";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { PageStores } from "../../../common/core/page-stores.ts";
import type { MemberListStore } from "../../../common/core/people/member-list-store.ts";
import type { ChosenPlace } from "../../../common/core/places/open-room.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { System } from "../../../common/core/system.ts";
import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import type { SearchFieldState } from "../../search/field/use-search-field-state.ts";
import type { SearchRun, SearchSorting } from "../../search/results/use-search-run.ts";
import type { PlaybackStore } from "../../timeline/players/playback-store.ts";
import type { ColumnToggles } from "../column/use-column-toggles.ts";
import type { PeopleOperations } from "../people/use-people-layer.ts";

/** What the open room's views share. */
export interface ShownRoomProps {
  readonly core: Core;
  /** None while the place's lists do not hold the room. */
  readonly room: RoomSummary | undefined;
  /**
   * Set even while room is undefined, so views key and look up by this.
   */
  readonly roomId: RoomId;
  /** How the reader came to the room. */
  readonly choice: ChosenPlace;
  readonly place: Place;
  /**
   * Undefined unless the place is a space.
   */
  readonly spaceId: SpaceId | undefined;
  readonly drawing: RoomDrawing;
  readonly notices: ReactNode;
  /**
   * Holds both the column's state and the operations that change it.
   */
  readonly columns: ColumnToggles;
  readonly people: PeopleOperations;
  readonly requests: RoomRequests;
  readonly profileHost: ProfileHost;
  /**
   * Goes to the timelines, while composing goes to the message boxes. Both have the same type, so
   * the compiler would not notice a swap.
   */
  readonly reading: PageStores;
  readonly composing: PageStores;
  readonly memberList: MemberListStore;
  /**
   * Shared by the header's search field and the results panel.
   */
  readonly search: SearchFieldState;
  readonly sort: SearchSorting;
  readonly searchRun: SearchRun;
  /**
   * Reaches the memoized timelines, so its identity should stay stable; a new function on each
   * render would redraw them.
   */
  readonly clock: () => number;
  readonly system: System;
  readonly playback: PlaybackStore;
  readonly afterLeaving: (roomId: RoomId) => void;
  readonly opener: RoomOpener;
}
