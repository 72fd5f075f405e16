import type { RoomId, SpaceId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { Core } from "../../core/core.ts";
import type { PageStores } from "../../core/page-stores.ts";
import type { RoomOpener } from "../../core/places/room-opener.ts";
import type { System } from "../../core/system.ts";
import type { TargetBox } from "../cards/placing.ts";

/** A place in the window, in pixels. */
export interface WindowPoint {
  readonly x: number;
  readonly y: number;
}

/** What a view of a person may open. The room is the one in which the reader met them. */
export interface PeopleActions {
  readonly openCard: (person: PersonFace, roomId: RoomId | undefined, target: TargetBox) => void;
  /** The reader's own profile opens for editing instead. */
  readonly openFullProfile: (person: PersonFace) => void;
  readonly chooseSpace: (spaceId: SpaceId) => void;
  readonly editOwnProfile: () => void;
  readonly setStatus: () => void;
  readonly openModView: (person: PersonFace, roomId: RoomId) => void;
  readonly verifyPerson: (person: PersonFace) => void;
  readonly withdrawVerification: (person: PersonFace) => void;
}

/** What the views of a person's profile share. */
export interface ProfileHost {
  readonly core: Core;
  readonly readerId: UserId;
  readonly system: System;
  readonly opening: RoomOpener;
  readonly stores: PageStores;
  readonly actions: PeopleActions;
}

/** What the views of the reader's own status share. */
export interface PresenceHost {
  readonly core: Core;
  readonly readerId: UserId;
  readonly system: System;
  readonly clock: () => number;
}

/** What a message list opens on its senders; the room is the shown one. */
export interface SenderActions {
  readonly openCard: (person: PersonFace, target: TargetBox) => void;
  readonly openMenu: (person: PersonFace, point: WindowPoint, target: TargetBox) => void;
}
