import { nameInSentence } from "../../common/controls/name-in-sentence.ts";
import { wordListOf } from "../../common/controls/word-list.ts";
import type { UserId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import type { AddFailure } from "../../shared/core-port/rooms.ts";

type PickedPerson = Pick<PersonFace, "userId" | "displayName">;

/** How many people are named whom the same keeps out; the others are counted. */
const NAMED = 3;

/** What came of adding people to a group conversation. */
type AddOutcome =
  | { readonly kind: "AllInvited" }
  | {
      readonly kind: "SomeRefused";
      readonly text: string;
      readonly invited: readonly UserId[];
    };

/** What the reader is told of those who were not added, all in one text: a second toast would take the place of the first. */
function refusalTextOf(picked: readonly PickedPerson[], failures: readonly AddFailure[]): string {
  const kept = new Map<string, string[]>();
  for (const { userId, message } of failures) {
    const name = picked.find((person) => person.userId === userId)?.displayName ?? userId;
    const reason = message.replace(/\.$/, "");
    kept.set(reason, [...(kept.get(reason) ?? []), nameInSentence(name)]);
  }
  const sentences = [...kept].map(([reason, names]) => {
    const others = names.length - NAMED;
    const named = others > 1 ? [...names.slice(0, NAMED), `${others} others`] : names;
    return `${wordListOf(named)} could not be added: ${reason}.`;
  });
  return sentences.join(" ");
}

export function addOutcomeOf(picked: readonly PickedPerson[], failures: readonly AddFailure[]): AddOutcome {
  if (failures.length === 0) return { kind: "AllInvited" };
  const refused = new Set(failures.map(({ userId }) => userId));
  return {
    kind: "SomeRefused",
    text: refusalTextOf(picked, failures),
    invited: picked.map(({ userId }) => userId).filter((userId) => !refused.has(userId)),
  };
}
