import type { TargetBox } from "../../common/controls/cards/placing.ts";
import type { WindowPoint } from "../../common/controls/people/profile-host.ts";
import type { RoomRequests } from "../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../common/core/core.ts";
import type { MemberListStore } from "../../common/core/people/member-list-store.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";

interface MemberListProps {
  readonly core: Core;
  readonly roomId: RoomId;
  readonly store: MemberListStore;
  readonly avatars: AvatarImages;
  readonly actions: {
    readonly openCard: (member: PersonFace, row: TargetBox) => void;
    readonly openMenu: (member: PersonFace, point: WindowPoint, row: TargetBox) => void;
  };
  readonly requests: RoomRequests;
}

/** Stands in for a room's member list. */
export function MemberList(_: MemberListProps) {
  return null;
}
