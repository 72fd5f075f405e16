import type { UserId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import type { AddFailure } from "../../shared/core-port/rooms.ts";

type PickedPerson = Pick<PersonFace, "userId" | "displayName">;

/** What came of adding people to a group conversation. */
type AddOutcome =
  | { readonly kind: "AllInvited" }
  | {
      readonly kind: "SomeRefused";
      readonly texts: readonly string[];
      readonly invited: readonly UserId[];
    };

/** What the reader is told of a person who was not added. */
function failureTextOf(picked: readonly PickedPerson[], { userId, message }: AddFailure): string {
  const name = picked.find((person) => person.userId === userId)?.displayName ?? userId;
  return `${name} could not be added: ${message.replace(/\.$/, "")}.`;
}

export function addOutcomeOf(picked: readonly PickedPerson[], failures: readonly AddFailure[]): AddOutcome {
  if (failures.length === 0) return { kind: "AllInvited" };
  const refused = new Set(failures.map(({ userId }) => userId));
  return {
    kind: "SomeRefused",
    texts: failures.map((failure) => failureTextOf(picked, failure)),
    invited: picked.map(({ userId }) => userId).filter((userId) => !refused.has(userId)),
  };
}
