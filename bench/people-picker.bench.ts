import { pickerRows } from "../src/features/inviting/picker/picker-state.ts";
import type { InviteCandidate } from "../src/shared/core-port/rooms.ts";
import { fastest } from "./fastest.ts";
import { atMost, type Figure } from "./figure.ts";

const FEW = 500;
const TIMES = 8;

/** The names begin anew after the first few people: what is typed finds the same share of any number. */
const peopleOf = (count: number): readonly InviteCandidate[] =>
  Array.from({ length: count }, (_, index) => ({
    kind: "Person",
    userId: `@person-${index % FEW}:${index}.talvero.test`,
    displayName: `Person ${index % FEW}`,
    avatarIndex: index % 8,
    initials: "P",
  }));

export function run(): Figure[] {
  const [few, many] = [peopleOf(FEW), peopleOf(TIMES * FEW)];
  // Both sides work for as long, so that what else the machine does and the clearing up of memory meet them alike.
  const costOf = (people: readonly InviteCandidate[], keys: number): number =>
    fastest(() => {
      for (let key = 0; key < keys; key += 1) pickerRows(people, [], { term: "n 7" });
    }) / keys;
  return [atMost("a key among 4,000 people over one among 500", costOf(many, 1) / costOf(few, TIMES), 10, "times")];
}
