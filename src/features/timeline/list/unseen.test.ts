import { expect, test } from "vitest";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { message, person, row } from "../../../testing/records.ts";
import { newMessagesText } from "./new-messages-bar.tsx";
import { arrivalsSince, barShows, nextUnseen, UNSEEN_AT_OPENING, type UnseenEvent, type ViewReport } from "./unseen.ts";

const seen = (view: Partial<ViewReport>): UnseenEvent => ({
  kind: "Reported",
  report: { firstPlace: "NotLoaded", atEnd: true, active: true, ...view },
});
const opened: UnseenEvent = { kind: "Opened", unread: { eventId: "$first", timestampMs: 1, count: 5 } };
const arrived = (isOwn = false): UnseenEvent => ({
  kind: "Arrived",
  messages: [{ eventId: isOwn ? undefined : "$new", sentMs: 2, isOwn }],
});

test.each<[string, UnseenEvent[], number | undefined, boolean]>([
  ["opened with the first one above", [opened, seen({ firstPlace: "Above" })], 5, true],
  ["first in view, the newest not", [opened, seen({ firstPlace: "InView", atEnd: false })], 5, true],
  [
    "first in view, then the newest",
    [opened, seen({ firstPlace: "InView", atEnd: false }), seen({ firstPlace: "Above" })],
    undefined,
    false,
  ],
  ["everything in view without the window's focus", [opened, seen({ firstPlace: "InView", active: false })], 5, false],
  [
    "first in view while the window is away, then the newest",
    [opened, seen({ firstPlace: "InView", atEnd: false, active: false }), seen({ firstPlace: "Above" })],
    5,
    true,
  ],
  [
    "first in view, then the newest while the window is away",
    [opened, seen({ firstPlace: "InView", atEnd: false }), seen({ firstPlace: "Above", active: false })],
    5,
    true,
  ],
  ["a message comes into view", [seen({}), arrived()], undefined, false],
  ["messages come below the view", [seen({ atEnd: false }), arrived(), arrived()], 2, true],
  ["messages come while the window is away", [seen({ active: false }), arrived()], 1, true],
  ["the reader writes", [opened, seen({ firstPlace: "Above", atEnd: false }), arrived(true)], undefined, false],
  ["the same unread start again", [opened, seen({ firstPlace: "InView" }), opened], undefined, false],
  ["an unread start behind a gap", [opened, { ...opened, unread: { ...opened.unread, count: 9 } }, seen({})], 9, true],
])("what is unread, and whether the bar says so: %s", (_, events, count, shows) => {
  const state = events.reduce(nextUnseen, UNSEEN_AT_OPENING);
  expect([state.run?.count, barShows(state)]).toEqual([count, shows]);
});

test("a room that can't be marked read gets its unread messages back, unless others have come", () => {
  const before = [opened, seen({ atEnd: false })].reduce(nextUnseen, UNSEEN_AT_OPENING);
  const marked = nextUnseen(before, { kind: "MarkedRead" });
  expect(barShows(marked)).toBe(false);
  const failed: UnseenEvent = { kind: "MarkFailed", run: before.run as NonNullable<typeof before.run> };
  expect(nextUnseen(marked, failed).run).toBe(before.run);
  expect(nextUnseen(nextUnseen(marked, arrived()), failed).run?.firstEventId).toBe("$new");
});

test("a report that tells nothing new changes nothing", () => {
  const state = nextUnseen(UNSEEN_AT_OPENING, seen({}));
  expect(nextUnseen(state, seen({}))).toBe(state);
});

test("what comes after the newest message or above one on its way has arrived; in other rows nothing has", () => {
  const ada = person("Ada");
  const [old, fresh, next] = [message(ada, "old"), message(ada, "new"), message(ada, "next")];
  const mine = message(ada, "mine", { isOwn: true, isLocalEcho: true });
  const arrived = (before: readonly MessageItem[], rows: readonly MessageItem[]) =>
    arrivalsSince(before, rows).map(({ eventId }) => eventId);
  expect(arrived([old], [old, row("ReadMarker"), fresh])).toEqual([fresh.eventId]);
  expect(arrived([old], [old, mine])).toEqual([mine.eventId]);
  expect(arrived([old, mine], [old, fresh, mine])).toEqual([fresh.eventId]);
  expect(arrived([old, mine], [old, { ...mine, isLocalEcho: false }, next])).toEqual([next.eventId]);
  expect(arrived([old, row("Hidden")], [old, fresh])).toEqual([fresh.eventId]);
  expect(arrived([old], [fresh, next])).toEqual([]);
});

test.each([
  [1, new Date(2026, 0, 1, 9, 5), "1 new message since 09:05"],
  [12, new Date(2025, 11, 31, 23, 40), "12 new messages since yesterday at 23:40"],
])("%i since %s reads %j", (count, since, text) => {
  expect(newMessagesText(count, since.getTime(), new Date(2026, 0, 1).getTime())).toBe(text);
});
