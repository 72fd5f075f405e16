/*
 * Plays a homeserver's limits against Allowance and checks what goes out, in which order and how
 * soon. The functions from limitOf count requests and throw a refusal when there is no room; they
 * are called inside the requests handed to ask, askFirst or askNow. Time is faked, so minutes pass
 * at once and waits are exact. Where requests have to wait, a test starts them, moves the clock on
 * and awaits them afterwards, as awaiting them first would hang.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Allowance, kindOf } from "./allowance.ts";
import { HomeserverError } from "./homeserver-error.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A limit as Synapse keeps it: `burst` at once, then one in each `everyMs`. */
function limitOf(burst: number, everyMs: number): () => void {
  let used = 0;
  let since = 0;
  return () => {
    const now = performance.now();
    used = Math.max(0, used - (now - since) / everyMs);
    since = now;
    // What is used shrinks with time and may be a fraction. With a burst of 3 and 5000 ms, 2.22
    // used is above 2, so the refusal asks for 0.22 * 5000 = 1100 ms. A refused request isn't
    // counted.
    if (used > burst - 1) refuse((used - burst + 1) * everyMs);
    used += 1;
  };
}

function refuse(retryAfterMs?: number): never {
  throw new HomeserverError({ kind: "RateLimited", message: "slowly!", ...(retryAfterMs ? { retryAfterMs } : {}) });
}

test("invites many people to a channel and its space, and nobody's own allowance runs out", async () => {
  const [byOne, events] = [limitOf(10, 3334), limitOf(10, 5000)];
  const people = Array.from({ length: 16 }, () => limitOf(5, 333_000));
  const invited: number[] = [];
  const allowance = new Allowance();
  const inviting = (async () => {
    for (const [person, ofPerson] of people.entries()) {
      for (const _ of ["channel", "space"]) {
        await allowance.ask(kindOf("POST", "/rooms/!a/invite"), false, async () => {
          // The person's limit counts first, so a try that byOne or events then refuses still
          // costs one of their five. Channel and space need two, which leaves three to waste.
          ofPerson();
          byOne();
          events();
          invited.push(person);
        });
      }
    }
  })();
  await vi.advanceTimersByTimeAsync(180_000);
  await inviting;
  expect(invited).toHaveLength(32);
});

test("invites somebody while much else waits, and their allowance doesn't run out either", async () => {
  const [events, ofPerson] = [limitOf(10, 5000), limitOf(5, 333_000)];
  const allowance = new Allowance();
  const ask = (what: string, request: () => void) =>
    allowance.ask(kindOf("POST", `/rooms/!a/${what}`), false, async () => request());
  const all = Array.from({ length: 25 }, () => ask("kick", events));
  await vi.advanceTimersByTimeAsync(1000);
  // Fifteen kicks still wait for the event limit by now. The invitation has to join that line too:
  // sent ahead of it, each refusal by events would cost one of the person's five.
  const invited = ask("invite", () => {
    ofPerson();
    events();
  });
  all.push(invited);
  await Promise.all([vi.advanceTimersByTimeAsync(100_000), ...all]);
});

test("lets the reader's own go first, and holds up nothing of another kind", async () => {
  const [joins, done] = [limitOf(2, 10_000), [] as string[]];
  const waits: number[] = [];
  const allowance = new Allowance({ onWait: (untilMs) => waits.push(untilMs - Date.now()) });
  const join = (name: string, isBackground: boolean) =>
    allowance.ask(kindOf("POST", "/join/!a"), isBackground, async () => {
      joins();
      done.push(name);
    });
  // Nothing is known of the limit yet, so all four go out at once; joins takes two and refuses the
  // others for 10 seconds.
  const all = ["one", "two", "three", "four"].map((name) => join(name, true));
  await vi.advanceTimersByTimeAsync(0);
  // This one may go when the limit is free at 10 seconds, while the background waits one pace
  // longer, until 20.
  all.push(join("the reader's", false));
  await allowance.ask(kindOf("PUT", "/rooms/!a/send/m.room.message/1"), false, async () => done.push("a message"));
  expect(done).toEqual(["one", "two", "a message"]);
  expect(waits).toEqual([10_000]);
  await vi.advanceTimersByTimeAsync(60_000);
  await Promise.all(all);
  expect(done.slice(3)).toEqual(["the reader's", "three", "four"]);
});

test("goes on in the background once the reader's own are through, which may be sooner than it looked", async () => {
  const [done, refusals] = [[] as string[], [5000]];
  const allowance = new Allowance();
  const say = (): Promise<unknown> =>
    allowance.ask("event", false, async () => {
      const ms = refusals.pop();
      if (ms) refuse(ms);
      done.push("the reader's");
    });
  const all: Promise<unknown>[] = [say()];
  await vi.advanceTimersByTimeAsync(0);
  all.push(...Array.from({ length: 29 }, say));
  all.push(allowance.ask("GET rooms", true, async () => done.push("in the background")));
  // At the first pace of 5 seconds, thirty requests would take 150 seconds. Each one taken cuts
  // the pace by a quarter, so the waits of 5000, 5000, 3750 ms and so on stay below 25 seconds in
  // all.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(done).toHaveLength(31);
  expect(done.at(-1)).toBe("in the background");
  await Promise.all(all);
});

test("has a deletion go before the messages that wait", async () => {
  const [event, done] = [limitOf(1, 5000), [] as string[]];
  const allowance = new Allowance();
  const take = (name: string) => async (): Promise<void> => {
    event();
    done.push(name);
  };
  const say = async (name: string): Promise<void> => {
    await allowance.askNow("event", take(name)).catch(async ({ retryAfterMs = 0 }: HomeserverError) => {
      await new Promise((resolve) => setTimeout(resolve, retryAfterMs));
      await say(name);
    });
  };
  const all = ["one", "two", "three"].map(say);
  await vi.advanceTimersByTimeAsync(1000);
  // Messages two and three are due again at 5 seconds, just when the deletion is. While that is
  // pending, askNow turns them away for 500 ms without asking, so the deletion gets the room.
  all.push(allowance.askFirst("event", false, take("deletion")));
  await vi.advanceTimersByTimeAsync(30_000);
  await Promise.all(all);
  expect(done.slice(0, 2)).toEqual(["one", "deletion"]);
});

test("carries out what the reader did in its order, though the homeserver refuses some of it at first", async () => {
  const [event, done] = [limitOf(3, 5000), [] as number[]];
  const allowance = new Allowance();
  const all: Promise<void>[] = [];
  for (let number = 1; number <= 20; number += 1) {
    const ban = async (): Promise<void> => {
      await new Promise((answered) => setTimeout(answered, 400));
      // Counted on arrival, 400 ms after sending. The fourth ban arrives at 4300 ms and is refused
      // for 1100 ms; the fifth is asked for at 5200, before the fourth may go again at 5400, and
      // must stay behind it.
      event();
      done.push(number);
    };
    all.push(allowance.askFirst("event", false, ban));
    await vi.advanceTimersByTimeAsync(1300);
  }
  await vi.advanceTimersByTimeAsync(120_000);
  await Promise.all(all);
  expect(done).toEqual(Array.from({ length: 20 }, (_, index) => index + 1));
});

test("has nobody wait behind what is wanted no more, or has to wait for long by itself", async () => {
  const [event, done, unwanted] = [limitOf(1, 5000), [] as string[], new AbortController()];
  const allowance = new Allowance();
  const long = [() => refuse(60_000)];
  const ban = (name: string, signal?: AbortSignal) =>
    allowance.askFirst(
      "event",
      false,
      async () => {
        event();
        // The first try is refused by event; the second gets room and then meets this refusal of a
        // minute. A wait above 30 seconds holds up no other request, so "last" goes at 10 seconds.
        if (name === "long") long.pop()?.();
        done.push(name);
      },
      signal,
    );
  const [first, dropped, ...others] = [ban("first"), ban("dropped", unwanted.signal), ban("long"), ban("last")];
  const ended = expect(dropped).rejects.toMatchObject({ kind: "Network" });
  await vi.advanceTimersByTimeAsync(4000);
  unwanted.abort();
  await ended;
  await vi.advanceTimersByTimeAsync(12_000);
  expect(done).toEqual(["first", "last"]);
  await vi.advanceTimersByTimeAsync(60_000);
  await Promise.all([first, ...others]);
  expect(done).toEqual(["first", "last", "long"]);
  expect(vi.getTimerCount()).toBe(0);
});

test("keeps room for the reader's own joins while a large space's channels are joined", async () => {
  const [joins, done, closing] = [limitOf(10, 10_000), [] as string[], new AbortController()];
  const allowance = new Allowance({ closing: closing.signal });
  const join = async (name: string, isBackground: boolean): Promise<void> => {
    await allowance.ask(kindOf("POST", "/join/!a"), isBackground, async () => joins());
    done.push(name);
  };
  await join("the space", false);
  // The space has used one place and five channels follow at once, which makes the six that the
  // background may fill. The others go as places come free, one in 10 seconds, and four stay for
  // the reader.
  const channels = Array.from({ length: 40 }, () => join("a channel", true));
  const ended = Promise.allSettled(channels);
  for (const minute of [1, 2, 3]) {
    for (const name of ["one", "two"]) {
      void join(`${name} at ${minute}`, false);
      await vi.advanceTimersByTimeAsync(1);
      expect(done.at(-1)).toBe(`${name} at ${minute}`);
    }
    await vi.advanceTimersByTimeAsync(60_000);
  }
  await vi.advanceTimersByTimeAsync(300_000);
  await ended;
  expect(done).toHaveLength(47);
});

test("takes up its pace again after a refusal that was none of a limit", async () => {
  const allowance = new Allowance();
  const answers = [() => refuse(10_000)];
  const read = () => allowance.ask("GET rooms", false, async () => answers.pop()?.());
  const reading = (async () => {
    for (let page = 0; page < 100; page += 1) await read();
  })();
  // At a steady 10 seconds, 100 pages would need over a quarter of an hour. As the pace shrinks by
  // a quarter with each answer, the waits add up to less than 50 seconds.
  await vi.advanceTimersByTimeAsync(60_000);
  await reading;
});

test("nothing goes out once it has ended, though there is room for it", async () => {
  const request = vi.fn(async () => undefined);
  const asking = new Allowance().ask("event", false, request, AbortSignal.abort());
  await expect(asking).rejects.toMatchObject({ kind: "Network" });
  expect(request).not.toHaveBeenCalled();
});

test("says soon what would take too long for the reader, and goes on with what nobody waits for", async () => {
  const allowance = new Allowance();
  const create = (isBackground: boolean) => {
    const isFree = limitOf(1, 200_000);
    isFree();
    return allowance.ask("POST createRoom", isBackground, async () => isFree());
  };
  // 200 seconds exceed the two minutes that a reader's request may wait in all, so the refusal
  // comes through without the clock moving.
  await expect(create(false)).rejects.toMatchObject({ kind: "RateLimited", retryAfterMs: 200_000 });
  const late = create(true);
  // The background waits twice as long as asked, but five minutes at most: 400 seconds become 300.
  await vi.advanceTimersByTimeAsync(300_001);
  await late;
});

test.each([undefined, -5, Number.MAX_SAFE_INTEGER])(
  "asks again in time, though it should wait for %s ms",
  async (ms) => {
    const end = new AbortController();
    const request = vi.fn(async () => refuse(ms));
    const asking = new Allowance({ closing: end.signal }).ask("event", true, request);
    const ended = expect(asking).rejects.toMatchObject({ kind: "Network" });
    // For undefined and -5 the wait is 500 ms and the background adds a pace of 500, so about 360
    // requests go out in six minutes. The huge wait is cut to five minutes, which gives two.
    await vi.advanceTimersByTimeAsync(6 * 60_000);
    expect(request.mock.calls.length).toBeGreaterThan(1);
    expect(request.mock.calls.length).toBeLessThan(800);
    const asked = request.mock.calls.length;
    end.abort();
    await ended;
    expect(request).toHaveBeenCalledTimes(asked);
  },
);
