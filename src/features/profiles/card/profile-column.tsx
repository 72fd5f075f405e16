import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";

interface ProfileColumnProps {
  readonly host: ProfileHost;
  readonly person: PersonFace | undefined;
  readonly roomId: RoomId;
}

/** Stands in for the profile beside a conversation. */
export function ProfileColumn(_: ProfileColumnProps) {
  return null;
}
