/*
 * Feeds events one by one through `nextUnseen`, from the state at opening, and checks the count of
 * unread messages and whether the bar shows. Small builders make the events, so that a case reads
 * as a short story of what the core told and what the reader saw. The other tests cover a failed
 * marking, the keeping of the same state record, and the bar's text.
 */
import { expect, test } from "vitest";
import { newMessagesText } from "./new-messages-bar.tsx";
import { barShows, nextUnseen, UNSEEN_AT_OPENING, type UnseenEvent, type ViewReport } from "./unseen.ts";

/**
 * Unless `view` says otherwise, the reader is at the room's end in a focused window, and no first
 * unread message is loaded.
 */
const seen = (view: Partial<ViewReport>): UnseenEvent => ({
  kind: "Reported",
  report: { firstPlace: "NotLoaded", atEnd: true, active: true, ...view },
});
/** The core tells of messages that wait. */
const waits = (count: number, eventId = "$first"): UnseenEvent => ({
  kind: "Told",
  unread: { start: { eventId, timestampMs: 1, count } },
});
/** Everything counts as read, here or elsewhere. */
const allRead = (): UnseenEvent => ({ kind: "Told", unread: {} });
const above = { firstPlace: "Above" } as const;
const inView = { firstPlace: "InView" } as const;
const up = { atEnd: false } as const;

// A case gives its name, its events, the expected count (undefined when no run is left) and
// whether the bar shows. In the one that ends with 7, the reader stands at the end with the first
// message above, so the run of 5 stays. `allRead` then sets its `passed` to 5 instead of ending
// it, and the 2 that come once the reader has scrolled up make 5 + 2 = 7.
test.each<[string, UnseenEvent[], number | undefined, boolean]>([
  ["opened with the first one above", [waits(5), seen(above)], 5, true],
  ["first in view, the newest not", [waits(5), seen({ ...inView, ...up })], 5, true],
  ["first in view, then the newest", [waits(5), seen({ ...inView, ...up }), seen(above)], undefined, false],
  ["everything in view without the window's focus", [waits(5), seen({ ...inView, active: false })], 5, false],
  [
    "first in view while the window is away, then the newest",
    [waits(5), seen({ ...inView, ...up, active: false }), seen(above)],
    5,
    true,
  ],
  [
    "first in view, then the newest while the window is away",
    [waits(5), seen({ ...inView, ...up }), seen({ ...above, active: false })],
    5,
    true,
  ],
  ["a message comes into view", [allRead(), seen({}), waits(1), seen(above), allRead()], undefined, false],
  ["messages come below the view", [allRead(), seen(up), waits(1), waits(2)], 2, true],
  ["messages come while the window is away", [allRead(), seen({ active: false }), waits(1)], 1, true],
  ["what was missed is read from its beginning", [allRead(), seen({}), waits(40), seen(up)], 40, true],
  ["the reader writes", [waits(5), seen({ ...above, ...up }), { kind: "Done" }, seen(up)], undefined, false],
  ["they read on elsewhere", [waits(5), seen(up), allRead()], undefined, false],
  ["they read some of it elsewhere", [waits(5), seen(up), waits(2, "$later")], 2, true],
  ["the room's end is in view, the first one was not", [waits(5), seen(above), allRead(), seen(up)], 5, true],
  [
    "the same, and more comes below the view",
    [waits(5), seen(above), allRead(), seen(up), waits(2, "$new"), seen(up)],
    7,
    true,
  ],
  ["over a gap to the newest", [allRead(), seen(up), waits(9, "$known"), seen({}), waits(9), allRead()], 9, true],
])("what is unread, and whether the bar says so: %s", (_, events, count, shows) => {
  const state = events.reduce(nextUnseen, UNSEEN_AT_OPENING);
  expect([state.run?.count, barShows(state)]).toEqual([count, shows]);
});

test("a room that can't be marked read gets its unread messages back, unless others have come", () => {
  const before = [waits(5), seen(up)].reduce(nextUnseen, UNSEEN_AT_OPENING);
  // Clears the run and also what the core told last; otherwise the next report from above the end
  // would build the run again from it.
  const marked = nextUnseen(before, { kind: "Done" });
  expect(barShows(marked)).toBe(false);
  const failed: UnseenEvent = { kind: "MarkFailed", run: before.run as NonNullable<typeof before.run> };
  expect(nextUnseen(marked, failed).run).toBe(before.run);
  // A run that has begun since the marking is kept, and the older one is not put over it.
  expect(nextUnseen(nextUnseen(marked, waits(1, "$new")), failed).run?.firstEventId).toBe("$new");
});

test("what tells nothing new changes nothing", () => {
  // Held in a variable because what was told is compared by identity: an equal record made anew
  // would give a new state.
  const told = waits(5);
  const state = [told, seen(up)].reduce(nextUnseen, UNSEEN_AT_OPENING);
  expect([nextUnseen(state, seen(up)), nextUnseen(state, told)]).toEqual([state, state]);
  // `toEqual` above would accept a copy. Here the very same record must come back, although
  // `seen(up)` makes a new report, since reports are compared field by field.
  expect(nextUnseen(state, seen(up))).toBe(state);
});

test.each([
  [1, new Date(2026, 0, 1, 9, 5), "1 new message since 09:05"],
  [12, new Date(2025, 11, 31, 23, 40), "12 new messages since yesterday at 23:40"],
])("%i since %s reads %j", (count, since, text) => {
  // Both dates are built from local parts, so the expected clock times don't hang on the machine's
  // time zone.
  expect(newMessagesText(count, since.getTime(), new Date(2026, 0, 1).getTime())).toBe(text);
});
