/*
 * Counts what reaches the homeserver while a reader types under a fake clock, which
 * `performance.now` follows too.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Homeserver } from "../session/homeserver.ts";
import { typingNoticeIn } from "./typing-notice.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("the homeserver hears of a reader who types now and then, and at once when they send", async () => {
  const told: boolean[] = [];
  const homeserver = { typing: async (_: string, on: boolean) => void told.push(on) } as unknown as Homeserver;
  const notice = typingNoticeIn(homeserver, "!room:x");
  await notice.set(false);
  for (let second = 0; second <= 25; second += 1) {
    await notice.set(true);
    vi.advanceTimersByTime(1000);
  }
  notice.end();
  notice.end();
  // Of 26 calls, those at 0 and 20 seconds get through. The first `false` and the second `end`
  // change nothing, so they stay unsaid.
  expect(told).toEqual([true, true, false]);
});
