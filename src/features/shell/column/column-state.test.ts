/*
 * Checks the pure functions that turn one column state into the next, and those that read a state
 * for a room and a width. Most cases build on three shared records: the starting state, results
 * taken in "!r", and a thread of "!r" with those results hidden behind it. `toEqual` compares
 * contents, while `toBe` demands the same object where a change must hand its input back.
 */
import { expect, test } from "vitest";
import type { SearchQuery } from "../../../shared/core-port/reading.ts";
import { conversation, person, room } from "../../../testing/records.ts";
import { searchOriginOf } from "../../search/search-origin.ts";
import {
  COLUMN_AT_START,
  type ColumnState,
  columnPanelOf,
  emptiesFieldBetween,
  fillsContent,
  heldSearch,
  holdsFiles,
  inRoom,
  toggleShownOn,
  turnedFiles,
  turnedToggle,
  withModView,
  withoutPanel,
  withPanelAside,
  withResultsBack,
  withSearch,
  withThread,
} from "./column-state.ts";

const general = room("general", { roomId: "!r" });
const ada = conversation(person("Ada"), { roomId: "!d" });
const origin = searchOriginOf({ kind: "Rooms" }, general);
const query: SearchQuery = { words: "seeds", filters: { from: [], mentions: [], has: [], authorTypes: [] } };
const thread = { roomId: "!r", threadRootId: "$t" };
const target = { person: person("Ada"), roomId: "!r" };

const start = COLUMN_AT_START;
const searched = withSearch(start, origin, query);
const threadOverSearch = withThread(searched, thread);

test("each kind of room has its own standing panel and toggle", () => {
  // Toggles hold for the whole workspace: turning the member list off in "!r" hides it in "!other"
  // too, but leaves the profile of a conversation on.
  const withoutMembers = turnedToggle(start, "MemberList", "!r", "Wide");
  expect([columnPanelOf(general, start, "!r", "Wide"), columnPanelOf(undefined, start, "!r", "Wide")]).toEqual([
    "MemberList",
    "MemberList",
  ]);
  expect(columnPanelOf(general, withoutMembers, "!other", "Wide")).toBeUndefined();
  expect(columnPanelOf(ada, withoutMembers, "!d", "Wide")).toBe("Profile");
  // A partner alone isn't enough for the profile: with 3 members the count exceeds 2, and the
  // member list stands there instead.
  expect(columnPanelOf({ ...ada, memberCount: 3 }, start, "!d", "Wide"), "somebody reads along").toBe("MemberList");
});

test("a narrow room has its messages to itself until the reader asks for the panel, and after they have gone", () => {
  expect(columnPanelOf(ada, start, "!d", "Narrow")).toBeUndefined();
  const open = turnedToggle(start, "Profile", "!d", "Narrow");
  expect(columnPanelOf(ada, open, "!d", "Narrow")).toBe("Profile");
  // Any room change clears the narrow toggles, so a panel opened over one room's messages doesn't
  // cover the next room's.
  expect(inRoom(open, "!r", "Other")).toEqual(start);
});

test("a toggle pressed over a taken panel brings the standing panel back, whether it was on or not", () => {
  for (const before of [start, turnedToggle(start, "MemberList", "!r", "Wide")]) {
    // Here a thread is taken and results are hidden. The toggle drops both and sets the member
    // list to on rather than flipping it, so both starting points end in the same state.
    const open = withThread(withSearch(before, origin, query), thread);
    expect(toggleShownOn(general, open, "!r", "Wide")).toBe(false);
    expect(turnedToggle(open, "MemberList", "!r", "Wide")).toEqual(start);
  }
});

test("results and files wait behind a thread of their room, and come back when it closes", () => {
  // A thread that replaces a thread inherits the hidden results, as they belong to its room.
  // Closing the second leads straight back to the results, not to the first thread.
  const second = withThread(threadOverSearch, { roomId: "!r", threadRootId: "$u" });
  expect(columnPanelOf(general, second, "!r", "Wide")).toBe("Thread");
  expect(heldSearch(second)).toBe(searched.taken);
  expect(withoutPanel(second, "Thread")).toEqual(searched);
  // Closing the search while it is hidden removes it from behind the thread, so nothing is left to
  // return when the thread closes.
  const cleared = withoutPanel(threadOverSearch, "Search");
  expect(cleared.taken).toBe(threadOverSearch.taken);
  expect(withoutPanel(cleared, "Thread")).toEqual(start);
  // Results of "!r" can't wait behind a thread of another room.
  expect(withThread(searched, { roomId: "!other", threadRootId: "$t" })).not.toHaveProperty("hiddenPanel");
  const files = turnedFiles(start, "!r");
  expect(withoutPanel(withThread(files, { roomId: "!r", threadRootId: "$t" }), "Thread")).toEqual(files);
});

test.each<[string, ColumnState]>([
  ["a panel closed that is not there", withoutPanel(threadOverSearch, "Files")],
  ["the same room shown again", inRoom(threadOverSearch, "!r", "Other")],
])("%s changes nothing, so that nothing is drawn", (_, after) => {
  // Identity matters here, not equality: an equal copy would count as a change and cause a redraw.
  expect(after).toBe(threadOverSearch);
});

test("Files, the Mod View and a new search take every other panel's place", () => {
  const files = turnedFiles(threadOverSearch, "!r");
  expect([columnPanelOf(general, files, "!r", "Wide"), heldSearch(files)]).toEqual(["Files", undefined]);
  expect(turnedFiles(files, "!r")).toEqual(start);
  expect(withModView(threadOverSearch, target)).toEqual({ ...start, taken: { kind: "ModView", target } });
  expect(withSearch(threadOverSearch, origin, query)).toEqual(searched);
  // A panel taken for another room is ignored when "!r" is read, so the standing panel shows
  // through.
  expect(columnPanelOf(general, withModView(start, { ...target, roomId: "!other" }), "!r", "Wide")).toBe("MemberList");
});

test("another room drops what was taken, but a jump takes its results along", () => {
  expect(inRoom(threadOverSearch, "!s", "Other")).toEqual(start);
  // The jump carries results along when they are the taken panel. Here the thread is taken and the
  // results are merely hidden, so both go.
  expect(inRoom(threadOverSearch, "!s", "ResultJump")).toEqual(start);
  expect(inRoom(searched, undefined, "Other")).toEqual(start);
  const jumped = inRoom(searched, "!s", "ResultJump");
  expect(jumped.taken).toEqual({ ...searched.taken, roomId: "!s" });
  const seen = (roomId: string, column: ColumnState) => ({ roomId, column });
  expect(emptiesFieldBetween(seen("!r", searched), seen("!s", jumped))).toBe(false);
  // The thread covers the results but still holds them, so the field keeps its words.
  expect(emptiesFieldBetween(seen("!r", searched), seen("!r", threadOverSearch))).toBe(false);
  expect(emptiesFieldBetween(seen("!r", searched), seen("!r", start))).toBe(true);
  // Neither moment holds results, yet the change of room alone empties the field.
  expect(emptiesFieldBetween(seen("!r", start), seen("!s", start))).toBe(true);
});

test("a thread fills the content once split view is known to be off, and every panel fills a narrow room's", () => {
  const { taken } = threadOverSearch;
  // An unknown setting counts like split view being on: the thread takes the conversation's place
  // on an explicit `false`.
  const fills = [undefined, true, false].map((splitView) => fillsContent(taken, splitView, "Wide"));
  expect(fills).toEqual([false, false, true]);
  expect(fillsContent(searched.taken, false, "Wide")).toBe(false);
  expect(fillsContent(searched.taken, true, "Narrow")).toBe(true);
  expect(fillsContent(undefined, false, "Narrow")).toBe(false);
});

test("results that gave way to their message are still their field's, until it is emptied or the room another", () => {
  const aside = withPanelAside(searched);
  // Nothing is taken any more and the narrow toggles are off, so no panel shows, while the results
  // stay held in `hiddenPanel`.
  expect([columnPanelOf(general, aside, "!r", "Narrow"), heldSearch(aside)]).toEqual([undefined, searched.taken]);
  expect([withResultsBack(aside), withResultsBack(start)]).toEqual([searched, start]);
  expect(withoutPanel(aside, "Search")).toEqual(start);
  expect([inRoom(aside, "!r", "Other"), inRoom(aside, "!s", "Other")]).toEqual([aside, start]);
  // The thread carries `isAside` along with the hidden results. Closing it therefore returns to
  // the messages instead of opening the results, as it would without the mark.
  expect(withoutPanel(withThread(aside, thread), "Thread"), "the messages were there before the thread").toEqual(aside);
  expect(withPanelAside(threadOverSearch), "they had led to a thread first").toEqual(aside);
});

test("files that gave way to their message wait for their button", () => {
  const files = turnedFiles(start, "!r");
  const aside = withPanelAside(files);
  expect([columnPanelOf(general, aside, "!r", "Narrow"), holdsFiles(aside, "!r")]).toEqual([undefined, true]);
  // The search field's way back leaves files alone and returns the state as it was. Their own
  // button sees no files on show, so it opens them rather than closing them.
  expect([withResultsBack(aside), turnedFiles(aside, "!r")]).toEqual([aside, files]);
  expect(inRoom(aside, "!s", "Other")).toEqual(start);
});
