/*
 * Runs the space directory against a faked homeserver and clock, to check how long it goes on
 * asking about rooms that are listed without a name or join rule. `directoryOver` calls `channels`
 * anew for each request, so a test can change the answer between two timer steps, and counts the
 * requests.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { HierarchyRoom } from "../session/answers.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { RoomBook } from "./room-book.ts";
import { openSpaceDirectory } from "./space-tree.ts";

const SPACE = "!space:t";

/** The channels of a space, as its homeserver tells of them. */
function directoryOver(channels: () => readonly object[]) {
  // The clock must be faked before the directory loads, since both its timers and the age of an
  // untold room depend on it.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let asked = 0;
  const asking = {
    async hierarchy() {
      asked += 1;
      return { rooms: channels().map((room) => ({ children_state: [], ...room }) as unknown as HierarchyRoom) };
    },
  };
  const context = {
    homeserver: { ...asking, background: asking },
    rooms: { kept: () => undefined, keep: () => undefined, room: () => undefined },
    closing: new AbortController().signal,
  } as unknown as SessionContext;
  const book = { entries: new Map(), joined: () => undefined, learnSpaces: () => undefined } as unknown as RoomBook;
  return { directory: openSpaceDirectory(context, book), asked: () => asked };
}

test("a channel that the homeserver never describes holds up no other, and is soon asked about no more", async () => {
  const lobby = { room_id: "!lobby:t", name: "lobby", join_rule: "public" };
  const { directory, asked } = directoryOver(() => [{ room_id: "!lost:t" }, lobby]);
  await directory.load(SPACE);
  expect([...directory.joinable.values()]).toEqual(["lobby"]);
  expect(asked()).toBe(1);
  await vi.advanceTimersByTimeAsync(3_600_000);
  // The waits double with the room's age: requests at 0, 0.5, 1, 2 seconds and so on up to 512,
  // twelve in all, the last being past the five minutes.
  expect(asked()).toBeLessThan(15);
  const before = asked();
  await directory.load(SPACE);
  await vi.advanceTimersByTimeAsync(3_600_000);
  // The room keeps its first time, so a later load asks once and sets no timer.
  expect(asked()).toBe(before + 1);
});

test("a new channel is told of once a busy homeserver has described it", async () => {
  let isTold = false;
  const { directory } = directoryOver(() => [
    { room_id: "!new:t", ...(isTold ? { name: "new", join_rule: "public" } : {}) },
  ]);
  const hear = vi.fn();
  directory.follow(hear);
  await directory.load(SPACE);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([directory.isUntold("!new:t"), hear.mock.calls.length]).toEqual([true, 0]);
  isTold = true;
  // The last request was at 32 seconds and the next comes at 64, which falls within this step and
  // finds the room described.
  await vi.advanceTimersByTimeAsync(70_000);
  expect([directory.isUntold("!new:t"), hear.mock.calls.length]).toEqual([false, 1]);
  expect(directory.joinable.get("!new:t")).toBe("new");
});
