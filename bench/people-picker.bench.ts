import { pickerRows } from "../src/features/inviting/picker/picker-state.ts";
import type { InviteCandidate } from "../src/shared/core-port/rooms.ts";
import { fastest } from "./fastest.ts";
import { atMost, type Figure } from "./figure.ts";

const peopleOf = (count: number): readonly InviteCandidate[] =>
  Array.from({ length: count }, (_, index) => ({
    kind: "Person",
    userId: `@person-${index}:talvero.test`,
    displayName: `Person ${index}`,
    avatarIndex: index % 8,
    initials: "P",
  }));

export function run(): Figure[] {
  const [few, many] = [peopleOf(500), peopleOf(4000)];
  const costOf = (people: readonly InviteCandidate[]): number => fastest(() => pickerRows(people, [], { term: "n 7" }));
  return [atMost("a key among 4,000 people over one among 500", costOf(many) / costOf(few), 10, "times")];
}
