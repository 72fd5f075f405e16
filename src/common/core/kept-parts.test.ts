/*
 * Checks `withKeptParts` from two sides: the result must equal the newer value, and its unchanged
 * parts must be the very objects of the older one.
 */
import { expect, test } from "vitest";
import { withKeptParts } from "./kept-parts.ts";

const tree = () => ({
  name: "Garden",
  rooms: ["welcome", "seeds", "tools", "party"].map((name) => ({ name, unread: 0, faces: [{ name }] })),
  editable: ["welcome"],
});

/** The changed tree after the old one, with how many of its rooms are the very records from before. */
function after(change: (rooms: ReturnType<typeof tree>["rooms"]) => void) {
  const before = tree();
  const next = tree();
  change(next.rooms);
  // The clone is handed in so that `next` stays untouched: were the argument altered on the way,
  // the comparison with `next` would show it.
  const kept = withKeptParts(before, structuredClone(next));
  expect(kept).toEqual(next);
  expect(kept).not.toBe(before);
  // `includes` compares by identity, so an equal copy of a room does not count.
  return { kept, same: kept.rooms.filter((room) => before.rooms.includes(room)).length, before };
}

test("an equal value keeps all its parts", () => {
  const { kept, before } = after(() => {});
  expect(kept.rooms).toBe(before.rooms);
  expect(kept.editable).toBe(before.editable);
});

// The number is how many of the four old rooms survive as the same records. With "seeds" removed,
// "tools" at index 1 is matched with the old index 2, which gives 3.
test.each<[string, number, Parameters<typeof after>[0]]>([
  ["one changed", 3, (rooms) => Object.assign(rooms[1] ?? {}, { unread: 4 })],
  ["one came first", 4, (rooms) => rooms.unshift({ name: "new", unread: 0, faces: [] })],
  ["one came between", 4, (rooms) => rooms.splice(2, 0, { name: "new", unread: 0, faces: [] })],
  ["one went", 3, (rooms) => rooms.splice(1, 1)],
  ["the last went", 3, (rooms) => rooms.pop()],
])("%s: the others stay the records that they were", (_, count, change) => {
  expect(after(change).same).toBe(count);
});

test("a field that went away is gone", () => {
  expect(withKeptParts({ status: { emoji: "🌱", text: "sowing" } }, { status: { emoji: "🌱" } })).toEqual({
    status: { emoji: "🌱" },
  });
});
