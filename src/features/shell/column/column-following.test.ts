/*
 * Drives a `ColumnFollowing` through real stores and checks which column state it leaves behind.
 * Each test starts in room "!r" with search results taken there; `show` changes the room, and the
 * change callback writes the new state to `column`. Message openings stay pending until a test
 * settles them by index, so the order in which jumps end is under its control.
 */
import { beforeEach, expect, test } from "vitest";
import { OpeningRequests } from "../../../common/core/opening-requests.ts";
import type { ChosenPlace } from "../../../common/core/places/open-room.ts";
import type { ThreadToOpen } from "../../../common/core/places/room-opener.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import { room } from "../../../testing/records.ts";
import { searchOriginOf } from "../../search/search-origin.ts";
import { ColumnFollowing } from "./column-following.ts";
import { COLUMN_AT_START, type ColumnState, withSearch } from "./column-state.ts";

const place = { kind: "Rooms" } as const;
const query = { words: "seeds", filters: { from: [], mentions: [], has: [], authorTypes: [] } };
const results = withSearch(COLUMN_AT_START, searchOriginOf(place, room("general", { roomId: "!r" })), query);
const resultsIn = (roomId: string): ColumnState => ({ ...results, taken: { ...results.taken, roomId } as never });

let chosen: ValueStore<ChosenPlace | undefined>;
let threads: OpeningRequests<ThreadToOpen>;
let column: ColumnState;
/** Ends the openings that are under way, in the order in which they were asked for. */
let openings: ((opened: boolean) => void)[];
let following: ColumnFollowing;

beforeEach(() => {
  chosen = new ValueStore<ChosenPlace | undefined>({ place, roomId: "!r" });
  threads = new OpeningRequests();
  column = results;
  openings = [];
  const openMessage = () => new Promise<boolean>((end) => openings.push(end));
  following = new ColumnFollowing(chosen, threads, { openMessage }, (change) => {
    column = change(column);
  });
  // Vitest runs a function returned from `beforeEach` after the test, so the subscriptions end
  // before the next test builds new stores.
  return following.start();
});

const show = (roomId: string): void => chosen.set({ place, roomId });

test("results go along into the room of one of them, and into no other", () => {
  void following.jumpFromPanel({ roomId: "!s", eventId: "$1" });
  show("!s");
  expect(column).toEqual(resultsIn("!s"));
  // The first room change used up the jump, so this one counts as "Other" and drops the results.
  show("!t");
  expect(column).toEqual(COLUMN_AT_START);
});

test("a jump that opened nothing is forgotten, but not the newer one", async () => {
  const [first, second] = [
    following.jumpFromPanel({ roomId: "!s", eventId: "$1" }),
    following.jumpFromPanel({ roomId: "!t", eventId: "$2" }),
  ];
  // The second jump has replaced the first as the remembered one. The failure compares jump
  // objects, finds another than its own and leaves it, so "!t" still gets the results.
  openings[0]?.(false);
  await first;
  show("!t");
  expect(column).toEqual(resultsIn("!t"));

  const failed = following.jumpFromPanel({ roomId: "!s", eventId: "$1" });
  openings[1]?.(true);
  // This jump is the remembered one, so its failure clears it, and showing "!s" later is an
  // ordinary room change.
  openings[2]?.(false);
  await Promise.all([second, failed]);
  show("!s");
  expect(column).toEqual(COLUMN_AT_START);
});

test("a thread that is asked for opens with its room, over nothing of the room before", () => {
  const thread = { roomId: "!s", threadRootId: "$t" };
  threads.ask(thread);
  // The thread belongs to "!s" while "!r" is open, so the request waits and the very same record
  // stays. Showing "!s" then takes the request, which leaves the store empty.
  expect(column).toBe(results);
  show("!s");
  expect(column).toEqual({ ...COLUMN_AT_START, taken: { kind: "Thread", key: thread } });
  expect(threads.snapshot()).toBeUndefined();
});
