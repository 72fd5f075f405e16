/*
 * Checks that HeldRooms keeps back what is told of rooms while they are made or left, and hands
 * out the latest entry of each once that has ended.
 */
import { expect, test } from "vitest";
import { HeldRooms } from "./held-rooms.ts";
import type { NewEntries, RoomEntry } from "./room-entry.ts";

/**
 * The cast spares the fields that HeldRooms doesn't read; the display name only tells a newer
 * entry of a room from an older one.
 */
const room = (roomId: string, displayName = ""): RoomEntry => ({ summary: { roomId, displayName } }) as RoomEntry;
const entries = (...list: readonly RoomEntry[]): NewEntries => new Map(list.map((one) => [one.summary.roomId, one]));
const holdRooms = () => new HeldRooms(({ summary }) => summary.roomId.startsWith("own"));

test("what is told of a new room waits until the last making has ended, and comes out as it is by then", () => {
  const held = holdRooms();
  held.beginMaking();
  held.beginMaking();
  expect(held.sift(entries(room("own-1"), room("other")))).toEqual(entries(room("other")));
  // Two makings were begun, so the count only falls to 1 and own-1 stays held.
  expect(held.endMaking().size).toBe(0);
  expect(held.sift(entries(room("own-1", "Club"), room("own-2"))).size).toBe(0);
  expect(held.endMaking()).toEqual(entries(room("own-1", "Club"), room("own-2")));
  expect(held.sift(entries(room("own-1"))).size).toBe(1);
});

test("a room that the reader leaves is off the lists whatever is told of it, and back if they are still in it", () => {
  const held = holdRooms();
  const [gone, kept] = [room("gone"), room("kept")];
  held.beginLeaving([gone, kept]);
  // The end of a making has no say in what is being left.
  held.beginMaking();
  expect(held.sift(entries(gone, room("kept", "renamed"))).size).toBe(0);
  expect(held.endMaking().size).toBe(0);
  // An undefined entry replaces the held one without ending the hold, so the removal comes out
  // only with endLeaving.
  expect(held.sift(new Map([["gone", undefined]])).size).toBe(0);
  expect(held.entryOf("kept")).toEqual(room("kept", "renamed"));
  expect(held.endLeaving([gone, kept])).toEqual(new Map([["gone", undefined], ...entries(room("kept", "renamed"))]));
  expect(held.sift(entries(kept)).size).toBe(1);
});
