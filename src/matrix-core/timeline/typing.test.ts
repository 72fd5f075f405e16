/*
 * Feeds typing changes by hand into an offline room and moves faked timers on: empty answers keep
 * a typing person listed, silence ends it.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { offlineRoom } from "../../testing/offline-room.ts";
import { latest } from "../../testing/plain-reader.ts";
import { changesOf, roomChange } from "../session/changes.ts";

test("nobody goes on typing in a room of which nothing is heard any more", async () => {
  const { context, room, roomId, followTyping, close } = offlineRoom();
  onTestFinished(close);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const typing = latest((take) => followTyping(roomId, take));
  context.changes.publish(changesOf(roomChange({ room, roomId, typing: ["@ada:test"] })));
  // Three rounds of 31 s make 93 s, past the 45 s limit, but each publish starts the count anew.
  for (let answer = 0; answer < 3; answer += 1) {
    await vi.advanceTimersByTimeAsync(31_000);
    expect(typing()).toHaveLength(1);
    context.changes.publish(changesOf());
  }
  await vi.advanceTimersByTimeAsync(60_000);
  expect(typing()).toEqual([]);
});
