/*
 * Checks what rowsOf makes of a list of entries: which rows appear and in what order, which go on
 * a group or a mosaic, and whose faces stand beside them. Small builders make entries around one
 * noon, and outline turns the rows into short strings to compare. Where the identity of records,
 * time zones or the number of readers matter, the tests look at the rows themselves, and share the
 * map of plain rows if a second layout depends on the first.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { MediaInfo } from "../../shared/core-port/messages.ts";
import { personFace } from "../events/face.ts";
import { type OwnItem, plainItem } from "./item-builder.ts";
import { type Entry, type Layout, rowsOf } from "./layout.ts";

/**
 * In local time, so the day ends 720 minutes later in whatever zone the tests run: minute 719
 * still belongs to it and 721 to the next.
 */
const NOON = new Date(2026, 4, 30, 12).getTime();
const MINUTE = 60_000;

/** A message of Ann's some minutes after noon. */
function message(eventId: string, minutes: number, more: Partial<OwnItem> = {}): Entry {
  const time = NOON + minutes * MINUTE;
  // The body is the id unless `more`, which is spread last, says otherwise; a picture needs an
  // empty one to join a mosaic.
  const item = { ...plainItem("Message", eventId, time), eventId, senderId: "@ann:a.org", body: eventId, ...more };
  return { eventId, time, item };
}
const hidden = (eventId: string, minutes: number): Entry => ({
  eventId,
  time: NOON + minutes * MINUTE,
  item: undefined,
});
const change = (eventId: string, kind: "Joined" | "Left" | "Invited", person = "@eve:a.org"): Entry =>
  message(eventId, 0, { kind: "System", body: "", senderId: person, system: { kind, member: person } });
const gone: Partial<OwnItem> = { kind: "Redacted", body: "" };
const picture: Partial<OwnItem> = { body: "", media: { kind: "Image", filename: "a.png" } satisfies MediaInfo };

function outline(entries: readonly Entry[], more: Partial<Layout> = {}): readonly string[] {
  const layout = { entries, startId: undefined, marker: undefined, readers: new Map(), ...more };
  return rowsOf(layout, new Map()).map((row) => {
    const marks = [
      row.continuesGroup ? "goes on" : "",
      row.joinsMosaic ? "mosaic" : "",
      row.readBy.map((face) => face.displayName).join("+"),
    ].filter((mark) => mark !== "");
    const isNamed = ["Message", "System", "Redacted"].includes(row.kind);
    return [isNamed ? row.itemId : row.kind, ...marks].join(" ");
  });
}

// Time is measured from the row before, not from the start of the group: b comes 6 minutes after a
// and goes on, c comes 8 after b and does not, as the limit is 7. In the mosaic case b joins
// although a has words, since only the later picture's body must be empty, while d comes 2 minutes
// after c, and one is the limit. Where people come and go, d replaces a and c, but the invitation
// g clears what was noted, so f stays beside h.
test.each([
  [
    "messages close together are one group",
    [message("a", 0), message("b", 6), message("c", 14)],
    ["DateDivider", "a", "b goes on", "c"],
  ],
  [
    "somebody else, an answer and a new day begin a group",
    [
      message("a", 0),
      message("b", 1, { senderId: "@bob:b.org" }),
      message("c", 1, { senderId: "@bob:b.org", reply: { kind: "Loading", firstLine: [] } }),
      message("d", 719),
      message("e", 721),
    ],
    ["DateDivider", "a", "b", "c", "d", "DateDivider", "e"],
  ],
  [
    "pictures sent together are one mosaic, until words come with one",
    [
      message("a", 0, { ...picture, body: "look" }),
      message("b", 0, picture),
      message("c", 0, { ...picture, body: "and" }),
      message("d", 2, picture),
    ],
    ["DateDivider", "a", "b goes on mosaic", "c goes on", "d goes on"],
  ],
  [
    "a picture that was not sent, or that a thread hangs on, says so in a row of its own",
    [
      message("a", 0, picture),
      message("b", 0, { ...picture, sendFailure: { kind: "NoFile", message: "" } }),
      message("c", 0, picture),
      message("d", 0, { ...picture, thread: { replyCount: 1, hasUnread: false } }),
    ],
    ["DateDivider", "a", "b goes on", "c goes on", "d goes on"],
  ],
  [
    "of somebody who comes and goes again and again the last line counts, until something else happens",
    [
      ...[change("a", "Joined"), change("b", "Joined", "@bob:b.org"), change("c", "Left"), hidden("x", 0)],
      ...[change("d", "Joined"), message("e", 0), change("f", "Left"), change("g", "Invited"), change("h", "Joined")],
    ],
    ["DateDivider", "b", "d", "e", "f", "g", "h"],
  ],
  [
    "the deleted messages of one person are told in one line, but for those that a thread hangs on",
    [
      ...[message("a", 0), message("b", 0, gone), message("c", 0, gone), hidden("x", 0), message("d", 0, gone)],
      ...[message("e", 0, { ...gone, senderId: "@bob:b.org" }), message("f", 0, gone), message("g", 0, gone)],
      message("h", 0, { ...gone, thread: { replyCount: 1, hasUnread: false } }),
    ],
    ["DateDivider", "a", "b goes on", "e", "f", "h goes on"],
  ],
  [
    "an event that shows nothing parts no group",
    [message("a", 0), hidden("x", 1), message("b", 1)],
    ["DateDivider", "a", "b goes on"],
  ],
  [
    "a clock that runs back makes no second line with the same id",
    [message("a", 0), message("b", 721), message("c", 0)],
    ["DateDivider", "a", "DateDivider", "b", "DateDivider", "c"],
  ],
])("%s", (_, entries, rows) => {
  expect(outline(entries)).toEqual(rows);
  // Laid out again with a start row, since each row needs an id of its own, the second divider of
  // the same day included.
  const ids = rowsOf({ entries, startId: "start", marker: undefined, readers: new Map() }, new Map()).map(
    (row) => row.itemId,
  );
  expect(new Set(ids).size).toBe(ids.length);
});

test("the unread line and readers' faces stand by what is shown", () => {
  const bob = personFace("@bob:b.org", "Bob");
  const entries = [message("a", 0), hidden("x", 1), message("b", 1)];
  // The hidden x was read last, so the line waits for the next row shown, which is b, and Bob's
  // face goes back to a.
  expect(outline(entries, { marker: { itemId: "m", after: "x" }, readers: new Map([["x", [bob]]]) })).toEqual([
    "DateDivider",
    "a Bob",
    "ReadMarker",
    "b",
  ]);
  // With no message before x, the face is held until the first one comes.
  expect(outline([hidden("x", 0), message("a", 0)], { readers: new Map([["x", [bob]]]) })).toEqual([
    "DateDivider",
    "a Bob",
  ]);
});

test("rows that did not change are the same records", () => {
  const plainRows = new Map();
  const entries = [message("a", 0), message("b", 1)];
  const layout = { startId: "start", marker: undefined, readers: new Map() };
  const before = rowsOf({ ...layout, entries }, plainRows);
  // The same items and the same map must be passed again, as records are remembered by them. The
  // four rows are the start, the divider, a and b.
  const after = rowsOf({ ...layout, entries: [...entries, message("c", 2)] }, plainRows);
  expect(after.slice(0, 4).every((row, index) => row === before[index])).toBe(true);
});

test("in another time zone each day's line stands above that day's messages", () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const plainRows = new Map();
  const entries = ["2026-01-02T00:30Z", "2026-01-02T12:00Z"].map((at) => {
    const time = Date.parse(at);
    return { ...message(at, 0), time };
  });
  // The order of the zones matters: UTC leaves a divider for 2 January stamped 00:30Z, which in
  // New York is 19:30 on the 1st, so the second layout has to make that divider anew instead of
  // taking the known one.
  const daysIn = (zone: string): readonly number[] => {
    vi.stubEnv("TZ", zone);
    const rows = rowsOf({ entries, startId: undefined, marker: undefined, readers: new Map() }, plainRows);
    return rows.flatMap(({ kind, timestampMs = 0 }) => (kind === "DateDivider" ? new Date(timestampMs).getDate() : []));
  };
  expect([daysIn("UTC"), daysIn("America/New_York")]).toEqual([[2], [1, 2]]);
});

test("a row that thousands have read names some of them and counts the others", () => {
  const faces = Array.from({ length: 3000 }, (_, index) => personFace(`@reader${index}:a.org`));
  const layout = { entries: [message("a", 0)], startId: undefined, marker: undefined };
  const row = rowsOf({ ...layout, readers: new Map([["a", faces]]) }, new Map()).at(-1);
  expect(row?.readBy.length).toBeLessThan(50);
  expect((row?.readBy.length ?? 0) + (row?.furtherReaders ?? 0)).toBe(3000);
  expect(row?.readBy[0]).toBe(faces[0]);
});

test("somebody who writes on and on is named again and again, at the same messages however much is loaded", () => {
  const flood = Array.from({ length: 100 }, (_, position) => ({ ...message(`${position}`, 0), position }));
  const named = (from: number) =>
    outline(flood.slice(from))
      .filter((row) => /^\d+$/.test(row))
      .map(Number);
  // Positions fall into blocks of 12, and a name returns at a new block only after a run of at
  // least 12. Loaded from 40, position 48 is just 8 messages on and is passed over, while 60 is 20
  // on and named.
  expect(named(0)).toEqual([0, 12, 24, 36, 48, 60, 72, 84, 96]);
  expect(named(40)).toEqual([40, 60, 72, 84, 96]);
  expect(outline(flood.slice(8, 20)).filter((row) => /^\d+$/.test(row))).toEqual(["8"]);
  // Nor does the name come and go with each message on its way out.
  expect(outline([...flood, message("100", 0)]).at(-1)).toBe("100 goes on");
});
