/*
 * Checks on fake timers, which also drive `Date.now`, when `PollClock` reads its source and when
 * its interval runs.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { PollClock } from "./poll-clock.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test("the poll clock is read once a minute for all its readers, and rests without any", () => {
  const read = vi.fn(() => Date.now());
  const clock = new PollClock(read);
  vi.advanceTimersByTime(5 * 60_000);
  // The one read is the constructor's; five minutes without a reader add none.
  expect(read).toHaveBeenCalledTimes(1);

  const [first, second] = [vi.fn(), vi.fn()];
  const leaves = [clock.subscribe(first), clock.subscribe(second)];
  expect(clock.snapshot()).toBe(Date.now());
  vi.advanceTimersByTime(60_000);
  // Reads: constructor, first subscription, one tick, so 3. The second reader joins without a read
  // and hears only the tick.
  expect([read.mock.calls.length, second.mock.calls.length]).toEqual([3, 1]);
  expect(clock.snapshot()).toBe(Date.now());

  for (const leave of leaves) leave();
  expect(vi.getTimerCount()).toBe(0);
});
