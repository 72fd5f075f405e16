/*
 * Feeds hand-made room entries to `ArrangedRooms` and checks which rooms come out hidden, where
 * channels are placed, how conversations are named and which changes are told. No session is
 * needed, since entries go straight to `take`. The first ones set the scene in `arrangedOf`; each
 * later call on the same instance builds on what it holds, so the order of the steps is part of
 * what is tested.
 */
import { expect, test } from "vitest";
import { ArrangedRooms } from "./arranged-rooms.ts";
import type { NewEntries, RoomEntry } from "./room-entry.ts";

/**
 * Only part of an entry, hence the cast. `more` replaces whole fields, so a `summary` given there
 * has to bring its own `roomId`, by which `entries` keys the room.
 */
const room = (roomId: string, more: Partial<RoomEntry> = {}): RoomEntry =>
  ({ membership: "join", isClosed: false, summary: { roomId, displayName: roomId }, ...more }) as RoomEntry;
const space = (roomId: string, ...children: readonly string[]): RoomEntry =>
  room(roomId, {
    summary: { roomId, displayName: roomId, isSpace: true } as RoomEntry["summary"],
    children: children.map((child) => ({ roomId: child, via: ["t"], isSuggested: false })),
  });
const entries = (...list: readonly RoomEntry[]): NewEntries => new Map(list.map((one) => [one.summary.roomId, one]));

function arrangedOf(...list: readonly RoomEntry[]) {
  const arranged = new ArrangedRooms([]);
  arranged.take(entries(...list));
  const ids = (holds: (entry: RoomEntry) => boolean): string[] =>
    [...arranged.entries].flatMap(([roomId, entry]) => (holds(entry) ? [roomId] : []));
  return { arranged, hidden: () => ids((entry) => entry.isReplaced || entry.isClosed) };
}

test("a room that went on in another one is listed only while the reader looks at it, or is not in the new one", () => {
  const old = room("old", { successor: "new" });
  const { arranged, hidden } = arrangedOf(old, room("new", { predecessor: "old" }));
  expect(hidden()).toEqual(["old"]);
  arranged.revisit("old");
  // Another entry for the old room must not hide it again: `take` keeps `isReplaced` from the
  // entry held, which `revisit` has set to false.
  arranged.take(entries({ ...old, lastActivity: 1 }));
  expect(hidden()).toEqual([]);
  arranged.goOnIn("new");
  expect(hidden()).toEqual(["old"]);
  // `undefined` says that the room is gone. With its successor lost, old is listed again, and that
  // change is told too, though only new was taken in.
  const { changes } = arranged.take(new Map([["new", undefined]]));
  expect(changes.map(({ before, after }) => [before?.summary.roomId, after?.isReplaced])).toEqual([
    ["new", undefined],
    ["old", false],
  ]);
});

test("the room in which a channel goes on stands in its place, until a space lists it somewhere", () => {
  const rooms = [room("old", { successor: "new" }), room("new", { predecessor: "old", successor: "newest" })];
  const { arranged } = arrangedOf(space("garden", "old"), space("other"), ...rooms);
  const places = () => ["new", "newest"].map((roomId) => arranged.map.places.get(roomId)?.spaceId);
  // garden lists only old, yet new has its place; newest has none until an entry for it comes.
  expect(places()).toEqual(["garden", undefined]);
  arranged.take(entries(room("newest", { predecessor: "new" })));
  expect(places()).toEqual(["garden", "garden"]);
  expect(arranged.entries.get("newest")?.isInSpace).toBe(true);
  arranged.take(entries(space("other", "newest")));
  expect(places()).toEqual(["garden", "other"]);
});

test("an upgraded channel stays in its space until the reader is in the new room, unless the space never listed it", () => {
  const garden = { ...space("garden", "new"), formerChildren: ["old"] };
  const old = room("old", { successor: "new" });
  const { arranged, hidden } = arrangedOf(garden, old, room("stranger", { successor: "new" }));
  const places = () => ["old", "stranger"].map((roomId) => arranged.map.places.get(roomId)?.spaceId);
  // garden already lists new and has old as a former child, so old keeps its place. stranger names
  // the same successor but was never in garden, and gets none.
  expect([places(), hidden()]).toEqual([["garden", undefined], []]);
  arranged.take(entries(room("new", { predecessor: "old" })));
  expect(hidden()).toEqual(["old"]);
});

test("an upgraded space stands on the rail once, where it stood", () => {
  const old = { ...space("old", "channel"), successor: "new", since: 1 };
  const { arranged } = arrangedOf(old, { ...space("other"), since: 2 }, room("channel"));
  const rail = () => arranged.map.spaces.map(({ spaceId }) => spaceId);
  expect(rail()).toEqual(["old", "other"]);
  arranged.take(entries({ ...space("new", "channel"), predecessor: "old", since: 3 }));
  // By `since` alone new would come last, with 3 after 2; it takes the first place over from old.
  expect([rail(), arranged.map.places.get("channel")?.spaceId]).toEqual([["new", "other"], "new"]);
});

test("a closed conversation that is opened again stays through what is said about it, until it is closed once more", () => {
  const closed = room("chat", { isClosed: true });
  const { arranged, hidden } = arrangedOf(closed);
  arranged.revisit("chat");
  arranged.take(entries(closed));
  expect(hidden()).toEqual([]);
  // Only forgets that the conversation was opened again; it is the next `take` that hides it.
  arranged.closeAgain("chat");
  arranged.take(entries(closed));
  expect(hidden()).toEqual(["chat"]);
});

test("a category that the reader is not in gives its channels their place once it is known, and is told once", () => {
  const { arranged } = arrangedOf(space("space", "category"), room("channel"));
  expect(arranged.entries.get("channel")?.isInSpace).toBe(false);
  const category = {
    spaceId: "category",
    displayName: "Category",
    children: space("category", "channel").children ?? [],
  };
  expect(arranged.learnSpaces([category])).toMatchObject({
    changes: [{ after: { summary: { roomId: "channel" }, isInSpace: true } }],
    spacesChanged: true,
  });
  expect(arranged.map.places.get("channel")).toMatchObject({ spaceId: "space", categoryName: "Category" });
  // The same name and children once more: nothing is arranged, and no change is told.
  expect(arranged.learnSpaces([category])).toBeUndefined();
});

test("conversations with two people of one look have their ids behind the names, for as long as both are listed", () => {
  const chat = (roomId: string, displayName: string, partnerId: string, more: Partial<RoomEntry> = {}) =>
    room(roomId, { summary: { roomId, displayName, partnerId } as RoomEntry["summary"], ...more });
  const ben = chat("ben", "Ben Ode", "@ben:a");
  // Starts with a Cyrillic letter that looks like the Latin B, so the names differ as strings but
  // not to the eye.
  const eve = chat("eve", "\u0412en Ode", "@eve:b");
  // Two conversations with the same person share a name without ids, since only different partners
  // have to be told apart.
  const { arranged } = arrangedOf(ben, chat("old", "Ben Ode", "@ben:a"), chat("eve", "Eve", "@eve:b"));
  const names = () => [...arranged.entries.values()].map(({ summary }) => summary.displayName);
  expect(names()).toEqual(["Ben Ode", "Ben Ode", "Eve"]);
  arranged.take(entries(eve));
  const apart = ["Ben Ode (@ben:a)", "Ben Ode (@ben:a)", "\u0412en Ode (@eve:b)"];
  expect(names()).toEqual(apart);
  // The entry comes in with its plain name and gets the id put behind it again. The summary has to
  // stay the very same object, and the other conversations must not be told as changed.
  const { changes } = arranged.take(entries({ ...ben, lastActivity: 1 }));
  expect(names()).toEqual(apart);
  expect(changes, "a new message renames nobody").toHaveLength(1);
  expect(changes[0]?.after?.summary).toBe(changes[0]?.before?.summary);
  expect(arranged.asMade("ben")?.summary).toBe(ben.summary);
  arranged.take(entries({ ...eve, isClosed: true }));
  expect(names()).toEqual(["Ben Ode", "Ben Ode", "\u0412en Ode"]);
});
