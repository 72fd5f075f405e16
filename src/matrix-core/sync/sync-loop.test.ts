/*
 * Plays a homeserver to the sync loop and checks what the loop asks for, when it asks, and which
 * states it reports. Each sync call stays open as an entry in `polls` until the test answers or
 * fails it, its time limit runs out, or the network is cut. `run` ties a loop to the variables of
 * this module, which are shared by loops within one test. Time is faked and moves only through
 * `passes`, so a test lets it run for 0 ms after each step before it looks at the next call.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { reasonOf } from "../../shared/core-error.ts";
import { startLog } from "../../shared/log.ts";
import type { SyncAnswer } from "../session/answers.ts";
import type { Homeserver, RequestOptions } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { Network } from "../session/network.ts";
import { waitAfter } from "../session/wait-after.ts";
import { startSyncLoop } from "./sync-loop.ts";

/**
 * One sync call of the loop. `timeout` goes to the homeserver with the request, while `limitMs` is
 * the deadline after which the call here fails by itself. Only the first answer, failure or
 * deadline counts, because a promise settles once.
 */
interface Poll {
  readonly since: string | undefined;
  readonly timeout: number;
  readonly limitMs: number | undefined;
  answer(more?: Partial<SyncAnswer>): void;
  fail(error: Error): void;
}

/** For how many seconds the machine has been up. */
let upS = 0;
// Replaces only the uptime and keeps the rest of the module. Uptime moves apart from the faked
// timers, which lets a test put the machine to sleep without any timer running.
vi.mock("node:os", async (load) => ({ ...(await load<object>()), uptime: () => upS }));

let polls: Poll[];
/** Of each answer, whether the reader has missed what it tells. */
let missed: boolean[];
let states: string[];
let network: Network;
/** Whether the homeserver says that it is there. */
let isThere: boolean;
/**
 * How long the `versions` question takes to be answered; at 0 it is answered at once.
 */
let versionsMs: number;

// A new network for each test keeps listeners and counted outages from reaching the next one.
// `upS` is not set back, so tests may rely only on how much they add to it.
beforeEach(() => {
  vi.useFakeTimers();
  polls = [];
  missed = [];
  states = [];
  network = new Network();
  isThere = false;
  versionsMs = 0;
});
afterEach(() => {
  vi.useRealTimers();
});

function run(begin?: Promise<void>) {
  const sync = (
    { since, timeout }: { readonly since?: string; readonly timeout: number },
    { signal, timeoutMs: limitMs }: RequestOptions,
  ) =>
    new Promise<SyncAnswer>((resolve, reject) => {
      // Stopping the loop, a cut network and the deadline all end a call with the same error. The
      // timer is never cleared: once the call is settled, a late rejection does nothing.
      const end = (): void => reject(new HomeserverError({ kind: "Network", message: "ended" }));
      for (const each of [signal, network.cut]) each?.addEventListener("abort", end);
      setTimeout(end, limitMs);
      // The position is the number of calls made by the time of the answer, so the first answer
      // says "1". `more` comes last and can therefore take the news out again or give another
      // position.
      const answer = (more = {}): void => resolve({ next_batch: `${polls.length}`, ...NEWS, ...more });
      polls.push({ since, timeout, limitMs, answer, fail: reject });
    });
  // Silence is shown by leaving out `network.answered()`; the question itself still resolves.
  // `isThere` is read after the delay, so a change made meanwhile counts.
  const versions = async () => {
    if (versionsMs > 0) await new Promise((answered) => setTimeout(answered, versionsMs));
    if (isThere) network.answered();
    return {};
  };
  return startSyncLoop({
    homeserver: { sync, versions } as Partial<Homeserver> as Homeserver,
    // `apply` stores nothing and the kept position stays "0". That is why calls that follow news
    // start from "0" again, and a call from any other position shows what the loop itself
    // remembers.
    position: () => "0",
    apply: async (_answer, _since, isMissed) => void missed.push(isMissed),
    onState: (state) => states.push(state),
    network,
    begin,
  });
}
const NEWS = { presence: { events: [{ type: "m.presence", content: {} }] } };
const passes = (ms: number) => vi.advanceTimersByTimeAsync(ms);

// Both loops wait for the same promise. The one stopped before it resolves must make no call
// afterwards, which leaves exactly one.
test("asks for nothing before it may begin, and ends at once when it is stopped until then", async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  const [begun, stopped] = [run(promise), run(promise)];
  await passes(60_000);
  await stopped.stop();
  expect(polls).toEqual([]);
  resolve();
  await passes(0);
  expect(polls).toHaveLength(1);
  await begun.stop();
});

test("a call whose answer can't come any more is made anew at once, to be answered at once", async () => {
  const loop = run();
  await passes(0);
  polls[0]?.answer();
  await passes(0);
  network.lost();
  await passes(0);
  // The first call asks for an immediate answer and the second may be held for 7000 ms. The one
  // that replaces the lost call asks for an immediate answer again, with only 10 seconds to come,
  // and no "Offline" is reported in between.
  expect(polls.map(({ timeout }) => timeout)).toEqual([0, 7000, 0]);
  expect(polls.map(({ limitMs }) => limitMs)).toEqual([60_000, 60_000, 10_000]);
  expect(states).toEqual(["Running"]);
  await loop.stop();
  expect(states).toEqual(["Running", "Terminated"]);
});

test("the reader has missed what comes first, and what comes after the machine slept", async () => {
  const loop = run();
  await passes(0);
  // The uptime grows by 0, 59, 61 and 1 seconds between answers while the faked clock stands
  // still. Only the first answer and the one after 61 seconds count as missed, so the limit lies
  // between 59 and 61.
  for (const [at, passedS] of [0, 59, 61, 1].entries()) {
    upS += passedS;
    polls[at]?.answer();
    await passes(0);
  }
  expect(missed).toEqual([true, false, true, false]);
  await loop.stop();
});

test("goes on from an answer that brought nothing, although no store keeps its position", async () => {
  const loop = run();
  await passes(0);
  polls[0]?.answer({ next_batch: "1", presence: { events: [] } });
  await passes(7000);
  polls[1]?.answer({ next_batch: "2", presence: { events: [] } });
  await passes(0);
  polls[2]?.answer();
  await passes(0);
  // The two empty answers are followed from "1" and "2", which no store knows. The third brings
  // news, so the loop goes back to the position of the store, "0".
  expect(polls.map(({ since }) => since)).toEqual(["0", "1", "2", "0"]);
  await loop.stop();
});

test("the network's return ends the wait for it, but not the wait that a homeserver asks for", async () => {
  const loop = run();
  await passes(0);
  polls[0]?.fail(new HomeserverError({ kind: "Network", message: "" }));
  await passes(0);
  network.back();
  await passes(0);
  expect(polls).toHaveLength(2);
  polls[1]?.fail(new HomeserverError({ kind: "RateLimited", message: "", retryAfterMs: 7000 }));
  await passes(0);
  network.back();
  // 6900 ms is just short of the 7000 that the homeserver asked for, so a call by now could only
  // come from the network's return.
  await passes(6900);
  expect(polls).toHaveLength(2);
  expect(states).toEqual(["Offline", "Error"]);
  await loop.stop();
});

test("a homeserver with much to tell gets more time at each try after a break", async () => {
  const loop = run();
  for (let at = 0; at < 9; at += 1) {
    await passes(0);
    polls[at]?.fail(new HomeserverError({ kind: "Network", message: "" }));
    await passes(0);
    network.back();
  }
  // The first call has 60 seconds. After a break the limit starts at 20 and doubles up to 320; the
  // next step would be 640 and is held at 600.
  expect(polls.map(({ limitMs }) => limitMs)).toEqual(
    [60, 20, 40, 80, 160, 320, 600, 600, 600].map((seconds) => seconds * 1000),
  );
  await loop.stop();
});

test("waits longer after each failure, and for as long as the homeserver asks", async () => {
  const network = new HomeserverError({ kind: "Network", message: "" });
  const waits = [1, 2, 3, 4, 5, 6, 7, 8, 9].map((failures) => waitAfter(network, failures));
  for (const [index, wait] of waits.entries()) {
    // The wait may stray a quarter from its middle. After the first failure that is 375 to 625 ms;
    // the seventh would have a middle of 32,000 and is held at 30,000, so 22,500 to 37,500 ms.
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

test.each([
  ["is lost on the way", 2],
  ["takes long", 1],
])(
  "an answer that %s, while the homeserver answers others, holds up the news no longer than need be",
  async (_, comes) => {
    const loop = run();
    await passes(0);
    polls[0]?.answer();
    isThere = true;
    await passes(12_000);
    expect(polls.map(({ since, timeout }) => [since, timeout]).slice(1)).toEqual([
      ["0", 7000],
      ["0", 7000],
    ]);
    // Two calls from the same position are open now. Whether the later one (2) or the earlier one
    // (1) is answered, one answer is applied and one new call follows, four in all.
    polls[comes]?.answer();
    await passes(0);
    expect([missed.length, polls.length, states]).toEqual([2, 4, ["Running"]]);
    await loop.stop();
  },
);

test("a homeserver that is known to take long is asked once only", async () => {
  const loop = run();
  await passes(0);
  isThere = true;
  await passes(20_000);
  polls[0]?.answer();
  await passes(0);
  // Counted here because the long first answer may itself have led to more than one call. What
  // matters is that the next 19 seconds add none.
  const before = polls.length;
  await passes(19_000);
  polls[before - 1]?.answer();
  await passes(0);
  expect([polls.length, missed.length]).toEqual([before + 1, 2]);
  await loop.stop();
});

test("a homeserver that answers all but what is new is asked for that a few times, and then seen to fail", async () => {
  const loop = run();
  await passes(0);
  polls[0]?.answer();
  isThere = true;
  // The call made right after the answer has a limit of 60 seconds. One second before it the loop
  // still counts as running, with five calls made in all; one second after it, it is offline.
  await passes(59_000);
  expect([polls.length, states]).toEqual([5, ["Running"]]);
  await passes(2000);
  expect(states).toEqual(["Running", "Offline"]);
  await loop.stop();
});

test("a homeserver that says nothing any more is out of reach within ten seconds; one that only takes long is not", async () => {
  const loop = run();
  await passes(0);
  polls[0]?.answer();
  isThere = true;
  await passes(40_000);
  network.late();
  await passes(3000);
  expect(states).toEqual(["Running"]);
  // No second `network.late()` is needed: the loop notices by itself, within ten seconds, that the
  // answers have stopped.
  isThere = false;
  await passes(10_000);
  expect(states).toEqual(["Running", "Offline"]);
  await passes(1000);
  polls.at(-1)?.answer();
  await passes(0);
  expect(states.at(-1)).toBe("Running");
  network.late();
  await passes(7000);
  expect(states.at(-1)).toBe("Offline");
  await loop.stop();
});

test("a homeserver that is late with every answer is taken for silent once, and not again", async () => {
  versionsMs = 5000;
  const loop = run();
  await passes(0);
  polls[0]?.answer();
  await passes(1000);
  network.late();
  await passes(3000);
  expect(states.at(-1)).toBe("Offline");
  await passes(5000);
  polls.at(-1)?.answer();
  await passes(0);
  // Each answer again takes 5000 ms, as long as the one that led to "Offline" before. No further
  // state may appear, as the loop now knows this homeserver to be slow.
  for (let question = 0; question < 3; question += 1) {
    network.late();
    await passes(5000);
    network.answered();
  }
  expect(states).toEqual(["Running", "Offline", "Running"]);
  await loop.stop();
});

test("a start meets a silent homeserver as soon, and leaves one that only takes long its time", async () => {
  isThere = true;
  const patient = run();
  // Stays below the 60 seconds of the first call, so only a wrong judgement of silence could
  // report a state here.
  await passes(50_000);
  expect(states).toEqual([]);
  await patient.stop();
  isThere = false;
  const loop = run();
  await passes(10_000);
  expect(states).toEqual(["Terminated", "Offline"]);
  await loop.stop();
});

test.each([
  ["somebody else", 2000, () => network.answered()],
  ["the loop's own question", 9000, () => undefined],
])(
  "a homeserver that answers %s after its silence is asked for news anew at once, and then has its time",
  async (_, ms, hear) => {
    const loop = run();
    await passes(0);
    polls[0]?.answer();
    network.late();
    await passes(10_500);
    expect([polls.length, states.at(-1)]).toEqual([3, "Offline"]);
    isThere = true;
    hear();
    await passes(ms);
    expect(polls).toHaveLength(4);
    // Answers to others keep coming while the fourth call is open. It must survive all 15 seconds,
    // or answering it below would have no effect.
    for (let second = 0; second < 15; second += 1) {
      await passes(1000);
      network.answered();
    }
    polls[3]?.answer();
    await passes(0);
    expect(states).toEqual(["Running", "Offline", "Running"]);
    await loop.stop();
  },
);

test("a homeserver that goes silent right after a long break is asked anew once it is back, and not minutes later", async () => {
  const loop = run();
  for (let at = 0; at < 8; at += 1) {
    await passes(0);
    polls[at]?.fail(new HomeserverError({ kind: "Network", message: "" }));
    await passes(0);
    network.answered();
  }
  await passes(15_000);
  isThere = true;
  // Eight failures have raised the time limit of a call to minutes. More than nine calls within
  // this minute show that the loop doesn't sit out that limit.
  await passes(45_000);
  expect(polls.length).toBeGreaterThan(9);
  polls.at(-1)?.answer();
  await passes(0);
  expect(states).toEqual(["Offline", "Running"]);
  await loop.stop();
});

test.each([
  ["nothing", { presence: { events: [] } }],
  ["what is known", { next_batch: "0" }],
])("a homeserver that answers %s at once, again and again, is asked less and less often", async (_, answer) => {
  const loop = run();
  // About 1200 rounds of 50 ms, each answering the newest call at once; answering a settled one
  // again changes nothing. Fewer than 20 calls means that the pauses grow. News under the position
  // already asked from counts as nothing new.
  for (let second = 0; second < 60; second += 0.05) {
    await passes(50);
    polls.at(-1)?.answer(answer);
  }
  expect(polls.length).toBeLessThan(20);
  polls.at(-1)?.answer();
  await passes(5000);
  const asked = polls.length;
  polls.at(-1)?.answer();
  await passes(0);
  expect(polls).toHaveLength(asked + 1);
  await loop.stop();
});

test("an account whose position the homeserver takes no more is told anew, once", async () => {
  const loop = run();
  await passes(0);
  polls[0]?.fail(new HomeserverError({ kind: "Failed", status: 400, message: "unknown position" }));
  await passes(0);
  polls[1]?.answer();
  await passes(0);
  expect(polls.map(({ since }) => since)).toEqual(["0", undefined, "0"]);
  expect(states).toEqual(["Running"]);
  await loop.stop();
});

test("a homeserver that refuses the whole account too is not asked for it again and again", async () => {
  const loop = run();
  // The third failure meets a call that has already failed, as no third call is made, and so does
  // nothing.
  for (let at = 0; at < 3; at += 1) {
    await passes(0);
    polls.at(-1)?.fail(new HomeserverError({ kind: "Failed", status: 400, message: "no" }));
  }
  await passes(300);
  expect(polls.map(({ since }) => since)).toEqual(["0", undefined]);
  expect(states).toEqual(["Error"]);
  await loop.stop();
});

test("a failing homeserver is asked for news as soon as it answers something else, but not at each such answer", async () => {
  const loop = run();
  const failure = new HomeserverError({ kind: "Server", status: 502, message: "bad gateway" });
  for (let failures = 0; failures < 10; failures += 1) {
    while (polls.length <= failures) await passes(100);
    polls[failures]?.fail(failure);
  }
  // After ten failures the loop waits longer than this, so the eleventh call below is owed to
  // `network.answered()` alone.
  await passes(10_000);
  expect(polls).toHaveLength(10);
  network.answered();
  await passes(0);
  expect([polls.length, network.outages]).toEqual([11, 1]);
  polls[10]?.fail(failure);
  // An answer comes each second, yet the next call must wait more than 5 seconds and come within
  // 10.
  for (let second = 1; second <= 10; second += 1) {
    await passes(1000);
    network.answered();
    if (second === 5) expect(polls).toHaveLength(11);
  }
  expect([polls.length, network.outages]).toEqual([12, 2]);
  await loop.stop();
});

test("the log names each cause of a failing sync once, also behind an outage", async () => {
  const told: unknown[] = [];
  const endLog = startLog(({ level, fields }) => level === "warn" && told.push(reasonOf(fields.error)));
  // What the tests before this one logged.
  told.length = 0;
  const loop = run();
  // Four failures with two causes, each repeated once, must leave two warnings.
  for (const [index, reason] of ["no network", "no network", "a fault", "a fault"].entries()) {
    while (polls.length <= index) await passes(500);
    polls[index]?.fail(new Error(reason));
  }
  await passes(0);
  expect(told).toEqual(["no network", "a fault"]);
  endLog();
  await loop.stop();
});
