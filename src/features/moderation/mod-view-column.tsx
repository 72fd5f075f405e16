import type { ProfileHost } from "../../common/controls/people/profile-host.ts";
import type { Core } from "../../common/core/core.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";

/** The person whom a moderator looks at, and in which room. */
export interface ModViewTarget {
  readonly person: PersonFace;
  readonly roomId: RoomId;
}

interface ModViewColumnProps {
  readonly core: Core;
  readonly avatars: AvatarImages;
  readonly profileHost: ProfileHost;
  readonly target: ModViewTarget;
  readonly onClose: () => void;
}

/** Stands in for a moderator's view of a person. */
export function ModViewColumn(_: ModViewColumnProps) {
  return null;
}
