/*
 * Checks when a change since the reader's own decision counts as a decision of others. Each test
 * notes how a lamp stands, lets the sync tell something, and hands both standings to
 * `haveDecided`. A first sync has to come before the noting, as `standing` gives no `whole` until
 * `changes.toldAt` is finite.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Content } from "../matrix-event.ts";
import { Database } from "../storage/database.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { ChangeFeed, changesOf } from "./changes.ts";
import { type Matter, watchOthers } from "./others-decisions.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const TYPE = "test.lamps";
const END = new AbortController().signal;

/** The reader decides about the colour of a lamp. All lamps stand in one piece of the account's data. */
function openHouse(lamps: Content, matter: Partial<Matter<string>> = {}) {
  const rooms = new RoomStore(new Database(":memory:", SESSION_TABLES));
  const changes = new ChangeFeed();
  /** The sync tells how the lamps are by now, where somebody has changed them. */
  const sync = async (told?: Content): Promise<void> => {
    // The second that passes puts whatever is written now after the `at` of an earlier standing,
    // which `isWrittenSince` is asked about.
    await vi.advanceTimersByTimeAsync(1000);
    if (told) rooms.setAccountData(0, TYPE, told);
    changes.publish({ ...changesOf(), missed: false });
  };
  const stands = (lamp: string): unknown => rooms.told({ type: TYPE })[lamp];
  const others = watchOthers({ rooms, changes }, { stands, ...matter }, (lamp) => lamp);
  rooms.setAccountData(0, TYPE, lamps);
  return { others, sync };
}

// Where the colour ends as it began, `partOf` settles it. White and white again counts: the whole
// with the hall set to blue is the same, yet was written since. With the attic's red added the
// whole differs, so the write is put down to the other lamp.
test.each<[since: string, before: Content, told: Content | undefined, haveDecided: boolean]>([
  ["nothing", { hall: "white" }, undefined, false],
  ["another colour", { hall: "white" }, { hall: "red" }, true],
  ["the colour that the reader wants", { hall: "white" }, { hall: "blue" }, false],
  ["another colour and the first one again", { hall: "white" }, { hall: "white" }, true],
  ["another lamp's colour", { hall: "white" }, { hall: "white", attic: "red" }, false],
  ["its first colour and none again", {}, { hall: null }, true],
])("since the reader decided others have chosen %s", async (_, before, told, haveDecided) => {
  const { others, sync } = openHouse(before, {
    isDecision: () => told?.hall !== "blue",
    partOf: (lamp) => ({ type: TYPE, change: (lamps) => ({ ...lamps, [lamp]: "blue" }) }),
  });
  await sync();
  const stood = others.standing("hall");
  await sync(told);
  expect(others.haveDecided("hall", stood, await others.caughtUp("hall", END))).toBe(haveDecided);
});

test.each([
  ["known to be none", async () => undefined, true],
  ["unknown", () => Promise.reject(new Error("no network")), false],
])("what was %s and is there now was decided: %s", async (_, learn, haveDecided) => {
  // Only the first call of `learn`, made by `learned`, follows the row; the one in `caughtUp`
  // succeeds. A rejection leaves `isLearned` false, and a part noted as null then proves nothing
  // when red turns up.
  const { others, sync } = openHouse({}, { learn: vi.fn(async () => undefined).mockImplementationOnce(learn) });
  await sync();
  const stood = await others.learned("hall");
  await sync({ hall: "red" });
  expect(others.haveDecided("hall", stood, await others.caughtUp("hall", END))).toBe(haveDecided);
});

test("what others did is heard of first, also what lies in a gap of the sync", async () => {
  const steps: string[] = [];
  const { others, sync } = openHouse({}, { catchUp: async () => void steps.push("caught up") });
  await sync();
  await vi.advanceTimersByTimeAsync(60_000);
  // Looking begins before the sync tells of red. Had `caughtUp` not waited for that sync, the part
  // noted here would be null.
  const looking = others.caughtUp("hall", END).then((now) => steps.push(`${now?.part}`));
  await sync({ hall: "red" });
  await looking;
  expect(steps).toEqual(["caught up", "red"]);
});
