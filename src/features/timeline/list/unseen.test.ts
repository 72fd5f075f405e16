import { expect, test } from "vitest";
import { message, person, row } from "../../../testing/records.ts";
import { newMessagesText } from "./new-messages-bar.tsx";
import { arrivalsAfter, barShows, nextUnseen, UNSEEN_AT_OPENING, type UnseenEvent, type ViewReport } from "./unseen.ts";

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
  ["a message comes into view", [seen({}), arrived()], undefined, false],
  ["messages come below the view", [seen({ atEnd: false }), arrived(), arrived()], 2, true],
  ["messages come while the window is away", [seen({ active: false }), arrived()], 1, true],
  ["the reader writes", [opened, seen({ firstPlace: "Above", atEnd: false }), arrived(true)], undefined, false],
  ["a second unread start", [opened, { ...opened, unread: { ...opened.unread, count: 9 } }, seen({})], 5, true],
])("%s: %s unread, the bar shows: %s", (_, events, count, shows) => {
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

test("messages count as arrived after the row that was the newest, and none when that row is gone", () => {
  const ada = person("Ada");
  const rows = [message(ada, "old"), row("ReadMarker"), message(ada, "new")];
  expect(arrivalsAfter(rows, rows[0]?.itemId)).toEqual([
    { eventId: rows[2]?.eventId, sentMs: rows[2]?.timestampMs, isOwn: false },
  ]);
  expect(arrivalsAfter(rows, "gone")).toEqual([]);
});

test.each([
  [1, new Date(2026, 0, 1, 9, 5), "1 new message since 09:05"],
  [12, new Date(2025, 11, 31, 23, 40), "12 new messages since yesterday at 23:40"],
])("%i since %s reads %j", (count, since, text) => {
  expect(newMessagesText(count, since.getTime(), new Date(2026, 0, 1).getTime())).toBe(text);
});
