import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { JoinedRoom, SpaceSummary } from "../../../shared/core-port/rooms.ts";
import type { RoomSummary } from "../../core/page-records.ts";
import type { TargetBox } from "../cards/placing.ts";

/** What an invitation must know of its room. */
export type RoomToInviteTo = Pick<RoomSummary, "roomId" | "displayName" | "isPrivate">;

/**
 * Taken when the reader asks to make or join a room or space, the function takes them there. It must be called where that came
 * to nothing, too.
 */
export type LandLater = (address: string) => (joined: JoinedRoom | undefined) => void;

/** Goes to the room or message that a link leads to, or offers to join it. Gives false for a page of the web. */
export type FollowLink = (address: string) => Promise<boolean>;

/** What the lists, menus and headers of rooms ask the workspace to open. */
export interface RoomRequests {
  readonly openProfile: (person: PersonFace, roomId: RoomId | undefined, target: TargetBox) => void;
  readonly inviteToGroup: (roomId: RoomId) => void;
  readonly editGroup: (roomId: RoomId) => void;
  readonly newMessage: () => void;
  readonly addToDm: (roomId: RoomId) => void;
  readonly inviteToRoom: (room: RoomToInviteTo) => void;
  readonly inviteToSpace: (spaceId: SpaceId) => void;
  readonly openSettings: (roomId: RoomId) => void;
  readonly joinOrCreate: () => void;
  readonly createChannel: (spaceId: SpaceId, categoryId?: SpaceId) => void;
  readonly createCategory: (spaceId: SpaceId) => void;
  readonly editSpaceProfile: (space: SpaceSummary) => void;
  readonly changeNickname: (roomId: RoomId) => void;
  readonly followLink: FollowLink;
}
