/*
 * Checks which rooms count as gone on in another one, and that a lookup of earlier rooms finds
 * them again. The short strings of a case become a map of joined rooms, which both functions then
 * read.
 */
import { expect, test } from "vitest";
import type { RoomEntry } from "./room-entry.ts";
import { goesOnElsewhere, withEarlierRooms } from "./upgrades.ts";

/** Written as "old > new", where the new one knows of the first to name it; of a room in brackets the reader is no member. */
function roomsOf(...upgrades: readonly string[]): ReadonlyMap<string, RoomEntry> {
  const entries = new Map<string, RoomEntry>();
  for (const upgrade of upgrades) {
    const [roomId = "", successor] = upgrade.split(" > ");
    // With no entry for "b", "a > b" has nobody to confirm it, so "a" stays visible.
    if (roomId.startsWith("(")) continue;
    // The first match wins: with "a > b" and "c > b", "b" names only "a", and "c" is not hidden.
    const predecessor = upgrades.find((other) => other.endsWith(` > ${roomId}`))?.split(" > ")[0];
    entries.set(roomId, { membership: "join", successor, predecessor, summary: { roomId } } as unknown as RoomEntry);
  }
  return entries;
}

test.each<[string, readonly string[], readonly string[]]>([
  ["an upgraded room", ["a > b", "b"], ["a"]],
  ["one whose new room the reader has not joined", ["a > b", "(b)"], []],
  ["one that was upgraded twice", ["a > b", "b > c", "c"], ["a", "b"]],
  ["two that name each other", ["a > b", "b > a"], []],
  ["one that names itself", ["a > a"], []],
  ["one that names a room which goes on for another", ["a > b", "c > b", "b"], ["a"]],
])("%s", (_, upgrades, hidden) => {
  const entries = roomsOf(...upgrades);
  expect([...entries.keys()].filter((roomId) => goesOnElsewhere(entries, roomId))).toEqual(hidden);
  const found = withEarlierRooms(entries, ["b"]).map((room) => room.summary.roomId);
  // The lookup starts at "b", so only rooms before it are expected: of "a" and "b", just "a".
  expect(found).toEqual(expect.arrayContaining(hidden.filter((roomId) => roomId < "b")));
  expect(new Set(found).size).toBe(found.length);
});
