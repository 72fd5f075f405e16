/*
 * Checks how joined spaces are arranged on the rail and where rooms are placed in them. The tests
 * build entries with `space`, and most reduce the result through `shape` to rows of ids, the rail
 * space first and its categories after it, so one array shows rail order and nesting together. The
 * last test reads `places` instead.
 */
import { expect, test } from "vitest";
import type { RoomEntry } from "./room-entry.ts";
import { mapSpaces } from "./space-map.ts";

const space = (id: string, children: readonly string[], more: Partial<RoomEntry> = {}): RoomEntry =>
  ({
    summary: { roomId: id, displayName: id.toUpperCase(), isSpace: true },
    children: children.map((roomId) => ({ roomId, via: ["t"], isSuggested: false })),
    since: 0,
    ...more,
  }) as RoomEntry;

const shape = (joined: readonly RoomEntry[], others: Parameters<typeof mapSpaces>[1] = []) =>
  mapSpaces(joined, others).spaces.map((mapped) => [
    mapped.spaceId,
    ...mapped.categories.map((category) => category.spaceId),
  ]);

test("a space within a space is a category, wherever it stands among the joined ones", () => {
  // With equal times the ids decide, so `inner` sorts before `outer`; it stays off the rail
  // because all listed ids are gathered before any space is added. `room` is no known space, so it
  // makes no category.
  const spaces = [space("inner", ["deep"]), space("outer", ["room", "inner"]), space("deep", []), space("z", [])];
  expect(shape(spaces)).toEqual([["outer", "inner", "deep"], ["z"]]);
});

test("spaces that list one another, or themselves, are on the rail all the same, each once", () => {
  // Both are listed, so the first pass adds neither; the second adds `a`, which takes in `b` and
  // so keeps it from a row of its own.
  expect(shape([space("a", ["b"]), space("b", ["a"])])).toEqual([["a", "b"]]);
  expect(shape([space("a", ["a"])])).toEqual([["a"]]);
});

test("a space that several spaces list is a category of each", () => {
  const spaces = [space("a", ["shared"]), space("b", ["shared"], { since: 1 }), space("shared", [], { since: 2 })];
  expect(shape(spaces)).toEqual([
    ["a", "shared"],
    ["b", "shared"],
  ]);
});

test("a space within one that the reader is not in is a category too, and does not stand on the rail beside", () => {
  const unjoined = {
    spaceId: "unjoined",
    displayName: "Unjoined",
    children: [{ roomId: "deep", via: ["t"], isSuggested: false }],
  };
  // `deep` joined first, yet is found to be inner by way of `unjoined`, which itself gets no row
  // because only joined spaces do.
  expect(shape([space("deep", []), space("outer", ["unjoined"], { since: 1 })], [unjoined])).toEqual([
    ["outer", "unjoined", "deep"],
  ]);
});

test("the reader's order goes before the time of joining", () => {
  const spaces = [
    space("late", [], { since: 9 }),
    space("early", [], { since: 1 }),
    space("first", [], { since: 5, order: "a" }),
    space("third", [], { since: 2, order: "c" }),
    space("second", [], { since: 3, order: "b" }),
  ];
  expect(shape(spaces)).toEqual([["first"], ["second"], ["third"], ["early"], ["late"]]);
});

test("a channel stands where it is listed first, also in a category that the reader is not in", () => {
  const unjoined = {
    spaceId: "games",
    displayName: "Games",
    children: [{ roomId: "chess", via: ["t"], isSuggested: false }],
  };
  const { places } = mapSpaces(
    [space("club", ["games", "general"]), space("other", ["general"], { since: 1 })],
    [unjoined],
  );
  // `games` is a known space, so it has no place itself but names the category of `chess`.
  expect(places.get("chess")).toEqual({ spaceId: "club", spaceName: "CLUB", categoryName: "Games" });
  expect(places.get("general")).toEqual({ spaceId: "club", spaceName: "CLUB" });
  expect(places.has("games")).toBe(false);
});
