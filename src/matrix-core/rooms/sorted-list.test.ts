/*
 * Checks the sorted list by the changes it reports. One test applies them to a plain copy and
 * compares it with a full sort in each of 3000 rounds; the other pins the exact changes for single
 * rooms.
 */
import { expect, test } from "vitest";
import { apply, type ListDiff } from "../../shared/list-diff.ts";
import { type EntryChange, SortedList } from "./sorted-list.ts";

interface Room {
  readonly id: number;
  readonly rank: number;
  readonly isShown: boolean;
}

const RULE = {
  holds: (room: Room) => room.isShown,
  // The id breaks ties of rank, so a full sort has just one right result.
  compare: (a: Room, b: Room) => a.rank - b.rank || a.id - b.id,
};
const listOf = () => new SortedList<Room, Room>(RULE, (room) => room);

test("a copy that follows the changes always equals a full sort", () => {
  // A fixed seed makes a failing round come up again in the next run.
  let seed = 7;
  const random = (below: number): number => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    return (seed >>> 8) % below;
  };
  const rooms = new Map<number, Room>();
  const list = listOf();
  let copy: readonly Room[] = [];
  const take = (batch: readonly ListDiff<Room>[]): void => {
    copy = apply(copy, batch);
  };
  for (let round = 0; round < 3000; round++) {
    if (round % 500 === 0) take([list.fill(rooms.values())]);
    const changes = new Map<number, EntryChange<Room>>();
    for (let count = random(4); count >= 0; count--) {
      const id = random(40);
      const before = rooms.get(id);
      const after = random(8) === 0 ? undefined : { id, rank: random(20), isShown: random(5) > 0 };
      // An id can be drawn twice in a round. The first before is kept with the last after, as one
      // change per id.
      changes.set(id, { before: changes.get(id)?.before ?? before, after });
    }
    for (const [id, { after }] of changes) {
      if (after) rooms.set(id, after);
      else rooms.delete(id);
    }
    take(list.change([...changes.values()]));
    expect(copy).toEqual([...rooms.values()].filter(RULE.holds).sort(RULE.compare));
  }
});

test("a row that keeps its place is set, one that moves is taken out and put in", () => {
  const list = listOf();
  const rooms = [1, 2, 3].map((id) => ({ id, rank: id * 10, isShown: true }));
  list.fill(rooms);
  // Rank 25 still lies between 10 and 30, so index 1 stays.
  const stays = { id: 2, rank: 25, isShown: true };
  expect(list.change([{ before: rooms[1], after: stays }])).toEqual([{ kind: "Set", index: 1, value: stays }]);
  // Rank 5 comes before 10, so the room moves from index 1 to 0.
  const moves = { id: 2, rank: 5, isShown: true };
  expect(list.change([{ before: stays, after: moves }])).toEqual([
    { kind: "Remove", index: 1 },
    { kind: "Insert", index: 0, value: moves },
  ]);
  // A hidden room never enters the list, whatever its rank.
  expect(list.change([{ before: undefined, after: { id: 9, rank: 1, isShown: false } }])).toEqual([]);
});
