/*
 * Checks with faked time when failed work is started again, and that one hanging item doesn't keep
 * a loop from the next. The clock moves only as each test tells it to, so minutes of waiting pass
 * at once.
 */
import { expect, test, vi } from "vitest";
import { backgroundWork, forEachOf } from "./background-work.ts";
import { HomeserverError } from "./session/homeserver-error.ts";

// A server's refusals double the wait, 1, 2, 4, 8, then 16 minutes at most: 15 + 16 = 31, 31 + 16
// = 47. A network failure leaves the count at 0, so each wait stays one minute.
test.each([
  ["Server", [0, 1, 3, 7, 15, 31, 47]],
  ["Network", [0, 1, 2, 3, 4, 5, 6]],
] as const)("what fails by %s is tried again after these minutes: %j", async (kind, minutes) => {
  vi.useFakeTimers();
  const began = Date.now();
  const tries: number[] = [];
  const end = new AbortController();
  const start = backgroundWork("a test's work", end.signal, async () => {
    tries.push(Math.round((Date.now() - began) / 60_000));
    throw new HomeserverError({ kind, message: "not now" });
  });
  start();
  await vi.advanceTimersByTimeAsync((minutes.at(-1) ?? 0) * 60_000);
  end.abort();
  vi.useRealTimers();
  expect(tries).toEqual(minutes);
});

test("what fails or hangs for one holds up none of the others, and a failure is told at the end", async () => {
  vi.useFakeTimers();
  const hanging = Promise.withResolvers<void>();
  const begun: string[] = [];
  const all = forEachOf(["failing", "hanging", "good"], new AbortController().signal, async (item) => {
    begun.push(item);
    if (item === "failing") throw new Error("not now");
    if (item === "hanging") await hanging.promise;
  });
  const outcome = expect(all).rejects.toThrow("not now");
  // Ten seconds outlast the five that the hanging item may hold up the loop.
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  expect(begun).toEqual(["failing", "hanging", "good"]);
  hanging.resolve();
  await outcome;
});
