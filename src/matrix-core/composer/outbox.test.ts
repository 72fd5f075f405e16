/*
 * Checks when an Outbox sends, repeats, holds back or gives up messages, by scripting what each
 * attempt to send meets. Each test gets a fresh offline room, and the outbox is built over a copy
 * of its context in which `send` is replaced. The clock stands still unless a test moves it:
 * `settle` runs what is ready now, and `advanceTimersByTimeAsync` lets waits run out. So a test
 * can tell an attempt that something set off from one that a timer brought.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { offlineRoom } from "../../testing/offline-room.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { ItemIds } from "../timeline/item-ids.ts";
import { Outbox } from "./outbox.ts";

let room: ReturnType<typeof offlineRoom>;
beforeEach(() => {
  room = offlineRoom();
  // No wait ends by itself.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
});
afterEach(async () => {
  // The real timers come back first, so that a wait begun while the room closes can end.
  vi.useRealTimers();
  await room.close();
});

/** Lets everything run that waits for no timer. */
async function settle(): Promise<void> {
  // `setImmediate` is not among the faked functions, so each turn is a real pass of the event loop
  // in which chains of promises go on, while timers stay where they are. Twenty turns leave room
  // for chains with several steps.
  for (let turn = 0; turn < 20; turn += 1) await new Promise(setImmediate);
}

/** An outbox whose messages meet what `send` does with them. */
function outboxOver(send: (body: unknown) => Promise<{ readonly event_id: string }>): Outbox {
  const { context } = room;
  const homeserver = {
    ...context.homeserver,
    // Only the body is handed on, so a test decides by the message's text what happens to it.
    send: (_room: string, _type: string, _transaction: string, content: { readonly body?: unknown }) =>
      send(content.body),
  } as typeof context.homeserver;
  return new Outbox({ ...context, homeserver, synced: Promise.resolve() }, new ItemIds());
}

test("messages written without a network go out, in their order, as soon as it is back", async () => {
  const tried: unknown[] = [];
  let isOnline = false;
  const outbox = outboxOver(async (body) => {
    tried.push(body);
    if (!isOnline) throw new HomeserverError({ kind: "Network", message: "no answer" });
    return { event_id: `$sent ${body}` };
  });
  const { context, roomId } = room;
  for (const body of ["one", "two"]) outbox.add({ roomId, type: "m.room.message", content: { body } });
  await settle();
  // The second message was not even tried: it waits behind the first, which has had no answer yet.
  expect(tried).toEqual(["one"]);

  isOnline = true;
  context.network.back();
  await settle();
  // "one" stands twice, for the attempt that failed and the one that got through. The clock has
  // not moved in between, so it was `back()` that set off the second attempt, not a wait that ran
  // out.
  expect(tried).toEqual(["one", "one", "two"]);
  expect(outbox.of(roomId).map(({ state }) => state)).toEqual(["Sent", "Sent"]);
  outbox.close();
});

// Three of the rows share the status 403 and still end as three different kinds, so the code, or
// its absence, has to be looked at as well as the status.
test.each([
  [{ code: "M_TOO_LARGE", status: 413 }, "TooLong"],
  [{ code: "M_FORBIDDEN", status: 403 }, "NotAllowed"],
  [{ status: 403 }, "Blocked"],
  [{ code: "M_CONSENT_NOT_GIVEN", status: 403 }, "Refused"],
])(
  "a message that meets %o is kept as %s, without holding up the next, until the reader decides",
  async (answer, kind) => {
    const sent: unknown[] = [];
    let isRefused = true;
    const outbox = outboxOver(async (body) => {
      if (isRefused && body === "one") throw new HomeserverError({ kind: "Failed", message: "no", ...answer });
      sent.push(body);
      return { event_id: `$sent ${body}` };
    });
    const { roomId } = room;
    // `add` gives a list of ids, which `flatMap` joins in the order of the bodies. The default
    // only satisfies the type, as the first id is there.
    const [one = ""] = ["one", "two"].flatMap((body) =>
      outbox.add({ roomId, type: "m.room.message", content: { body } }),
    );
    await settle();
    expect(outbox.get(one)).toMatchObject({ state: "Failed", failure: { kind, message: "no" } });
    // Unlike a message that waits for the network, one that was refused lets the next go past it.
    expect(sent).toEqual(["two"]);
    isRefused = false;
    outbox.retry(one);
    await settle();
    // The repeated message goes out after the one that overtook it; its old place is not restored.
    expect(sent).toEqual(["two", "one"]);
    expect(outbox.get(one)?.failure).toBeUndefined();
    outbox.close();
  },
);

// The waits are in seconds. Without advice from the homeserver they double from 0.5 and stay at
// 15; a `retryAfterMs` of 40,000 makes each of them 40 instead.
test.each([
  ["soon, and then less and less often", { kind: "Server", status: 500 }, [0.5, 1, 2, 4, 8, 15, 15]],
  ["soon, also without a network", { kind: "Network" }, [0.5, 1, 2, 4, 8, 15, 15]],
  ["when the homeserver asks for it", { kind: "RateLimited", status: 429, retryAfterMs: 40_000 }, [40, 40]],
] as const)("a message is tried again %s", async (_, answer, waits) => {
  const tried: number[] = [];
  const outbox = outboxOver(async () => {
    tried.push(Date.now());
    throw new HomeserverError({ message: "no", ...answer });
  });
  outbox.add({ roomId: room.roomId, type: "m.room.message", content: { body: "one" } });
  // Seven waits lie between eight attempts, so the loop goes on until there is one attempt more
  // than there are waits. Its 1000 steps of 100 ms allow 100 seconds, enough for the 45.5 or 80
  // that the waits add up to, and end the test if no further attempt comes.
  for (let tenth = 0; tenth < 1000 && tried.length <= waits.length; tenth += 1) {
    await settle();
    await vi.advanceTimersByTimeAsync(100);
  }
  // Every wait is a little longer or shorter, so that not everybody asks at once.
  const seconds = tried.slice(1).map((time, index) => (time - (tried[index] ?? 0)) / 1000);
  // A wait may be off by less than half: for 15 seconds, anything between 7.5 and 22.5 passes.
  // Comparing whole lists also fails when there were too few attempts.
  expect(seconds.map((wait, index) => Math.abs(wait / (waits[index] ?? 0) - 1) < 0.5)).toEqual(waits.map(() => true));
  outbox.close();
});

test.each([
  [{ kind: "Server", status: 500 }, "ServerFault"],
  [{ kind: "RateLimited", status: 429, retryAfterMs: 3_600_000 }, "Busy"],
  [{ kind: "Network" }, "NoAnswer"],
] as const)(
  "a room keeps its order however long its homeserver answers %o, and the message that waits says %s",
  async (answer, kind) => {
    const sent: unknown[] = [];
    let isBroken = true;
    const outbox = outboxOver(async (body) => {
      if (isBroken) throw new HomeserverError({ message: "no", ...answer });
      sent.push(body);
      return { event_id: `$sent ${body}` };
    });
    const { roomId } = room;
    const ids = ["one", "two", "three"].flatMap((body) =>
      outbox.add({ roomId, type: "m.room.message", content: { body } }),
    );
    // Two minutes go by, far more than the longest wait of 15 seconds, but far less than the hour
    // that the rate limit asks for.
    for (let second = 0; second < 120; second += 1) {
      await vi.advanceTimersByTimeAsync(1000);
      await settle();
    }
    // All three still count as being sent, none as failed. Only the first says why it waits, as
    // those behind it have met nothing themselves.
    expect(ids.map((id) => outbox.get(id)).map((message) => [message?.state, message?.failure?.kind])).toEqual([
      ["Sending", kind],
      ["Sending", undefined],
      ["Sending", undefined],
    ]);

    isBroken = false;
    // Cancelling the message in front frees the others at once: the clock is not moved again
    // before they are sent.
    outbox.cancel(ids[0] ?? "");
    await settle();
    expect(sent).toEqual(["two", "three"]);
    outbox.close();
  },
);
