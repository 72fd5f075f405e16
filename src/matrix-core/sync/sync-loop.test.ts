import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Homeserver, RequestOptions, SyncAnswer } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { startSyncLoop, waitAfter } from "./sync-loop.ts";

interface Poll {
  readonly at: number;
  readonly signal: AbortSignal | undefined;
  answer(): void;
  fail(error: Error): void;
}

let polls: Poll[];
let states: string[];

beforeEach(() => {
  vi.useFakeTimers();
  polls = [];
  states = [];
});
afterEach(() => {
  vi.useRealTimers();
});

function run() {
  const sync = (_: unknown, { signal }: RequestOptions) =>
    new Promise<SyncAnswer>((resolve, reject) => {
      signal?.addEventListener("abort", () => reject(new HomeserverError({ kind: "Network", message: "ended" })));
      polls.push({ at: Date.now(), signal, answer: () => resolve({ next_batch: "1" }), fail: reject });
    });
  return startSyncLoop({
    homeserver: { sync } as Partial<Homeserver> as Homeserver,
    position: () => "0",
    apply: async () => undefined,
    onState: (state) => states.push(state),
  });
}
const passes = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test("after the machine slept, the call that hangs is given up and a new one made at once", async () => {
  const loop = run();
  await passes(0);
  polls[0]?.answer();
  await passes(0);
  expect(polls).toHaveLength(2);
  await passes(6000);
  expect(polls).toHaveLength(2);

  vi.setSystemTime(Date.now() + 3_600_000);
  await passes(5000);
  expect(polls[1]?.signal?.aborted).toBe(true);
  expect(polls).toHaveLength(3);
  expect(states).toEqual(["Running"]);
  await loop.stop();
  expect(states).toEqual(["Running", "Terminated"]);
});

test("waits longer after each failure, and for as long as the homeserver asks", async () => {
  const network = new HomeserverError({ kind: "Network", message: "" });
  const waits = [1, 2, 3, 4, 5, 6, 7, 8, 9].map((failures) => waitAfter(network, failures));
  for (const [index, wait] of waits.entries()) {
    const middle = Math.min(30_000, 500 * 2 ** index);
    expect(wait).toBeGreaterThanOrEqual(middle * 0.75);
    expect(wait).toBeLessThanOrEqual(middle * 1.25);
  }

  const loop = run();
  await passes(0);
  polls[0]?.fail(new HomeserverError({ kind: "RateLimited", message: "", retryAfterMs: 7000 }));
  await passes(6900);
  expect(polls).toHaveLength(1);
  await passes(200);
  expect(polls).toHaveLength(2);
  expect(states).toEqual(["Error"]);
  await loop.stop();
});
