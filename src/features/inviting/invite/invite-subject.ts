import type { RoomToInviteTo } from "../../../common/controls/room-menus/room-requests.ts";
import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";

/** What people are invited to. */
export interface InviteSubject {
  /** The room that the invitations go to. */
  readonly roomId: RoomId;
  readonly name: string;
  /** The channel of a space in which the invited people land. */
  readonly landing?: string;
  readonly isPrivate: boolean;
}

/** A room alone, or a channel of the named space. */
export function roomSubject({ roomId, displayName, isPrivate }: RoomToInviteTo, spaceName?: string): InviteSubject {
  if (spaceName === undefined) return { roomId, name: displayName, isPrivate };
  return { roomId, name: spaceName, landing: displayName, isPrivate };
}

/** A space: people are invited to the channel in which they land, or to the space itself without one. */
export function spaceSubject(
  { spaceId, displayName }: { readonly spaceId: SpaceId; readonly displayName: string },
  landing?: RoomToInviteTo,
): InviteSubject {
  return landing ? roomSubject(landing, displayName) : { roomId: spaceId, name: displayName, isPrivate: false };
}
