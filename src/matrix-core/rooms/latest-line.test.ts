/*
 * Checks against an offline room which stored message becomes a room's latest line, and that a
 * line once kept gives way as soon as a newer message is taken.
 */
import { expect, onTestFinished, test } from "vitest";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { latestLines } from "./latest-line.ts";

test("a room's latest line is its own newest message, also after a gap", async () => {
  const room = offlineRoom();
  onTestFinished(() => room.close());
  const { context, roomId } = room;
  const latest = latestLines(context);
  room.take(...["one", "two", "three"].map((body) => ({ event: said(body) })));
  expect(latest(roomId)?.preview).toBe("three");
  const other = context.rooms.ensure("!other:test");
  context.events.appendLive(
    other,
    ["a", "b", "elsewhere"].map((body) => ({ event: said(body) })),
    undefined,
  );
  // "three" is kept since the first reading, so the new text appears only if this step drops it.
  room.takeBehindGap({ event: said("after the gap") });
  expect([latest(roomId)?.preview, latest("!other:test")?.preview]).toEqual(["after the gap", "elsewhere"]);
});

test("whoever hears of a message finds it in its room's latest line", () => {
  const room = offlineRoom();
  onTestFinished(() => room.close());
  const { context, roomId } = room;
  const told: (string | undefined)[] = [];
  // Registered before latestLines exists: its derive must run first all the same, and latest is
  // set by the time a message calls this.
  context.changes.follow(() => told.push(latest(roomId)?.preview));
  const latest = latestLines(context);
  for (const body of ["one", "two"]) {
    room.take({ event: said(body) });
    // As the inbox does when it is opened.
    latest(roomId);
  }
  // Were the kept line dropped after the followers ran, this would be "one" twice.
  expect(told).toEqual(["one", "two"]);
});
