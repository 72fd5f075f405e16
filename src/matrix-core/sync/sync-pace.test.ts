/*
 * Drives SyncPace through made-up histories of a sync loop and checks what the next request is
 * given and how long the loop waits before it. The first tables build a pace with `paceAfter` or
 * feed it through `took`, then read `terms`, once for news and once for a whole account. The later
 * tests call the methods that give a wait, and two of them run on a fake clock, as those waits
 * depend on the time between calls.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { HomeserverError } from "../session/homeserver-error.ts";
import { SyncPace } from "./sync-pace.ts";

const POLL_MS = 7000;
const [SECONDS, MINUTES] = [1000, 60_000];

type Step = "answered" | "cut off after 5 s" | "made anew" | "network changed" | "failed" | "heard";

/** The pace of a loop that has gone through this. */
function paceAfter(...steps: readonly Step[]): SyncPace {
  // Zero equals the pace's initial time of failure, so without a failure nothing counts as
  // silence, while a real failure comes later than this and does. The pace keeps this very object,
  // so "heard" can change it afterwards.
  const network = { heardAt: 0 };
  const pace = new SyncPace(network);
  const take = {
    answered: () => pace.answered(false),
    "cut off after 5 s": () => pace.cutOff(5 * SECONDS),
    "made anew": () => pace.madeAnew(),
    "network changed": () => pace.networkChanged(),
    failed: () => pace.failed(undefined),
    heard: () => {
      network.heardAt = performance.now();
    },
  };
  for (const step of steps) take[step]();
  return pace;
}

// The limit of a broken contact is 10 s doubled per failure: 20 s after one, 40 s after two, and
// 10 s again once a changed network clears the count. That change doesn't end a silence, only
// "heard" does. A cut after 5 s leaves a hold of 4 s, one second less.
test.each<[after: readonly Step[], holdMs: number, limitMs: number, endsInSilence: boolean, dueMs: number]>([
  [[], 0, 60 * SECONDS, true, POLL_MS],
  [["answered"], POLL_MS, 60 * SECONDS, true, POLL_MS],
  [["answered", "cut off after 5 s", "answered"], 4 * SECONDS, 60 * SECONDS, true, POLL_MS],
  // The first answer of a large account is slow, and no connection of this run is dead yet.
  [["network changed"], 0, 60 * SECONDS, true, POLL_MS],
  [["answered", "network changed"], 0, 10 * SECONDS, true, POLL_MS],
  [["answered", "made anew"], 0, 10 * SECONDS, true, POLL_MS],
  [["failed"], 0, 20 * SECONDS, false, 0],
  [["failed", "failed", "heard"], 0, 40 * SECONDS, true, POLL_MS],
  [["failed", "failed", "made anew"], 0, 40 * SECONDS, false, 0],
  [["failed", "failed", "network changed"], 0, 10 * SECONDS, false, 0],
  [["failed", "failed", "heard", "answered"], POLL_MS, 60 * SECONDS, true, POLL_MS],
  [["failed", "heard", "answered", "network changed"], 0, 10 * SECONDS, true, POLL_MS],
])(
  "after %j a request is held for %i ms, may take %i ms, ends in the homeserver's silence: %s, and is overdue after %i ms",
  (after, ...terms) => {
    const { holdMs, limitMs, endsInSilence, dueMs } = paceAfter(...after).terms(false, POLL_MS);
    expect([holdMs, limitMs, endsInSilence, dueMs]).toEqual(terms);
  },
);

test.each<[after: readonly Step[], dueMs: number]>([
  [[], MINUTES],
  [["answered", "made anew"], MINUTES],
  [["failed"], 0],
])("after %j a whole account has its time, however silent the homeserver is while it looks that up", (after, dueMs) => {
  const terms = {
    pollMs: POLL_MS,
    patienceMs: 2 * SECONDS,
    holdMs: 0,
    limitMs: 10 * MINUTES,
    dueMs,
    endsInSilence: false,
  };
  expect(paceAfter(...after).terms(true, POLL_MS)).toEqual(terms);
});

type Took = Parameters<SyncPace["took"]>;
const [AT_ONCE, HELD, NEWS] = [0, POLL_MS, false];
// Patience is one and a half times the time taken, kept between 2 s and 15 s. A quiet answer after
// 12 s, held for 7 s, took 5 s, hence 7.5 s. With news the hold may have ended early, so the
// former value stays, but never above the whole time: 5000 falls to 100.
test.each<[what: string, answers: readonly Took[], patienceMs: number]>([
  ["is slow", [[5000, AT_ONCE, NEWS]], 7500],
  [
    "is slow with news too",
    [
      [5000, AT_ONCE, NEWS],
      [5000, HELD, NEWS],
    ],
    7500,
  ],
  [
    "is slow where nothing happens",
    [
      [50, AT_ONCE, NEWS],
      [12_000, HELD, true],
    ],
    7500,
  ],
  [
    "had much to tell",
    [
      [30_000, AT_ONCE, NEWS],
      [7000, HELD, true],
    ],
    2000,
  ],
  [
    "was slow, and is quick with news",
    [
      [5000, AT_ONCE, NEWS],
      [100, HELD, NEWS],
    ],
    2000,
  ],
  ["takes minutes", [[120_000, AT_ONCE, NEWS]], 15_000],
])("a homeserver that %s has its time to say that it is there", (_, answers, patienceMs) => {
  const pace = paceAfter();
  for (const answer of answers) pace.took(...answer);
  expect(pace.terms(false, POLL_MS).patienceMs).toBe(patienceMs);
});

test("however long there was no line, its return is found within ten seconds; a failing homeserver has longer rests", () => {
  const waitAfterAll = (kind: "Network" | "Server"): number => {
    const pace = paceAfter("answered");
    const failure = new HomeserverError({ kind, message: "not now" });
    // The failures share one pace, so the last wait is the one after twenty in a row.
    return Array.from({ length: 20 }, () => pace.failed(failure)).at(-1) ?? 0;
  };
  expect(waitAfterAll("Network")).toBeLessThanOrEqual(10 * SECONDS);
  expect(waitAfterAll("Server")).toBeGreaterThan(20 * SECONDS);
});

test("a homeserver that never goes on from where it is tells the whole account ever less often", () => {
  // The pace reads `performance.now()`, which must move along with the timers advanced here.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const pace = new SyncPace({ heardAt: 0 });
  // Answers in between don't end a row of refusals; only 15 minutes between two of them do, which
  // is why the hour below brings the wait back to 0.
  const wait = (): number => {
    // The whole account, and what came right after it.
    for (let answer = 1; answer <= 2; answer += 1) pace.answered(false);
    const waitMs = pace.refused();
    vi.advanceTimersByTime(waitMs);
    return waitMs;
  };
  expect(wait()).toBe(0);
  expect(wait()).toBeGreaterThan(SECONDS);
  expect([wait(), wait(), wait(), wait()].at(-1)).toBeGreaterThan(MINUTES);
  vi.advanceTimersByTime(60 * MINUTES);
  expect(wait()).toBe(0);
});

test("whoever has something new at every moment is asked five times a second at most", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const pace = new SyncPace({ heardAt: 0 });
  let answers = 0;
  // Each answer books 200 ms, and 8 s may be booked ahead. At 10 ms a round the first 42 pass
  // without a wait, then one comes every 200 ms: about 340 in the minute.
  for (const began = performance.now(); performance.now() - began < MINUTES; answers += 1) {
    vi.advanceTimersByTime(10 + pace.answered(false));
  }
  expect(answers).toBeLessThan(350);
  vi.advanceTimersByTime(10 * SECONDS);
  expect(pace.answered(false)).toBe(0);
});
