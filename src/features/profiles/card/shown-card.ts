import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { usePersonCard } from "../../../common/controls/people/use-person-card.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { PersonCard, PersonFace, Verification } from "../../../shared/core-port/people.ts";

/** Whom a card shows. */
export interface ShownCard {
  readonly person: PersonFace;
  readonly verification: Verification;
  readonly isReader: boolean;
}

/** What was read of a person; until then the face by which they were met. */
function shownCard(
  read: PersonCard | undefined,
  face: PersonFace,
  { readerId }: Pick<ProfileHost, "readerId">,
): ShownCard {
  if (!read) return { person: face, verification: "NotVerified", isReader: face.userId === readerId };
  const { verification, isReader, ...person } = read;
  return { person, verification, isReader };
}

/** A person as a room shows them, or else as everybody sees them. */
export function useShownCard(host: ProfileHost, face: PersonFace, roomId: RoomId | undefined): ShownCard {
  const trustChanges = useStore(host.stores.verification.trustChanges);
  const { displayName, avatarUrl } = face;
  const showing = JSON.stringify([displayName, avatarUrl, trustChanges]);
  return shownCard(usePersonCard(host.core, face.userId, roomId, showing), face, host);
}
