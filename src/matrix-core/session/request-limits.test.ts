/*
 * Runs `withinLimits` on a fake clock against a `send` that answers only when told to. `ask` makes
 * the request at once and returns a record that is filled in as the clock moves, and the tests
 * steer the `Network` between the steps. Time stands still until a test advances it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Network } from "./network.ts";
import { withinLimits } from "./request-limits.ts";

beforeEach(() => {
  vi.useFakeTimers();
  // The platform's own timeout doesn't follow the fake clock, so it is rebuilt on `setTimeout`,
  // which does.
  vi.spyOn(AbortSignal, "timeout").mockImplementation((ms) => {
    const end = new AbortController();
    setTimeout(() => end.abort(new DOMException("too late", "TimeoutError")), ms);
    return end.signal;
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Makes a request that nobody answers, or not before `answer` is called. */
function ask(request: string, network = new Network()) {
  const [method = "", path = ""] = request.split(" ");
  const tries: { readonly signal: AbortSignal; readonly answer: () => void }[] = [];
  const send = withinLimits(
    (_, init) =>
      new Promise((resolve, reject) => {
        const signal = init?.signal ?? new AbortController().signal;
        signal.addEventListener("abort", () => reject(signal.reason));
        tries.push({ signal, answer: () => resolve(Response.json({})) });
      }),
    network,
    () => new AbortController().signal,
  );
  const began = performance.now();
  const asked = { network, tries, endedAfter: undefined as number | undefined, failure: "" };
  const end = (error?: Error): void => {
    asked.endedAfter = (performance.now() - began) / 1000;
    asked.failure = error?.name ?? "";
  };
  // The URL resolves the dots: `/../../media/v3/upload` becomes `/_matrix/media/v3/upload`, which
  // counts as long.
  send(`https://talvero.test/_matrix/client/v3${path}`, { method }).then(() => end(), end);
  return asked;
}

// Times are in seconds; `undefined` means that the request was still open after 610 s.
test.each<[request: string, usual: number | undefined, inSilence: number | undefined, whereOut: number | undefined]>([
  ["GET /profile/@ada:x", 60, 10, 5],
  ["POST /user_directory/search", 60, 10, 5],
  ["PUT /profile/@ada:x/displayname", 60, 60, 60],
  ["POST /keys/device_signing/upload", 60, 60, 60],
  ["GET /sync", undefined, undefined, undefined],
  ["POST /../../media/v3/upload", undefined, undefined, undefined],
  ["GET /../v1/media/download/x/y", undefined, undefined, undefined],
])(
  "%s waits %s s for its answer, %s s where the homeserver goes silent then, and %s s where it is out of reach",
  async (request, ...expected) => {
    const out = new Network();
    // This comes before `ask`, because the limit is chosen once, from `isOut` at the moment of the
    // request.
    out.missed();
    const [usual, inSilence, whereOut] = [ask(request), ask(request), ask(request, out)];
    await vi.advanceTimersByTimeAsync(10_000);
    // A silence breaks off questions only: the GET of a profile ends here at 10 s, the PUT goes on
    // to its 60 s.
    inSilence.network.silent();
    await vi.advanceTimersByTimeAsync(600_000);
    expect([usual, inSilence, whereOut].map(({ endedAfter }) => endedAfter)).toEqual(expected);
  },
);

test("an answer that has begun is read to its end in a silence, but not where the network is another one", async () => {
  const { network, tries, ...asked } = ask("GET /rooms/!a/members");
  tries[0]?.answer();
  // Lets the answer arrive, so that the try has stopped listening for a silence before one comes.
  await vi.advanceTimersByTimeAsync(0);
  network.silent();
  expect(tries[0]?.signal.aborted).toBe(false);
  network.lost();
  expect(tries[0]?.signal.aborted).toBe(true);
  expect(asked.failure).toBe("");
});

test("what the encryption layer sends waits for the network, and fails in the one way that ends the layer's own tries", async () => {
  const sent = ask("POST /keys/claim");
  const lost = ask("PUT /sendToDevice/m.room.encrypted/1");
  for (const { network } of [sent, lost]) network.lost();
  await vi.advanceTimersByTimeAsync(500);
  expect(sent.tries).toHaveLength(1);
  // This ends the wait before its 2 s are over, so the second try goes out at 0.5 s.
  sent.network.back();
  await vi.advanceTimersByTimeAsync(0);
  sent.tries[1]?.answer();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([sent.tries.length, sent.endedAfter]).toEqual([2, 0.5]);
  expect([lost.endedAfter, lost.failure]).toEqual([60, "AbortError"]);
});

test.each([
  ["GET /rooms/!a/members", 2],
  ["POST /keys/query", 2],
  ["PUT /rooms/!a/send/m.room.message/1", 2],
  ["POST /join/!a", 2],
  ["PUT /rooms/!a/state/m.room.name/", 1],
  ["POST /search", 1],
])(
  "%s goes out %i times at most: again once another one has overtaken it, but not where all are slow",
  async (request, most) => {
    const { network, tries, ...asked } = ask(request);
    const began = performance.now();
    await vi.advanceTimersByTimeAsync(10_000);
    // This answer belongs to a request asked at the same moment, so it overtook nothing. That
    // takes one asked at least 1.5 s later, as with the call below.
    network.answered(true, began);
    await vi.advanceTimersByTimeAsync(1000);
    expect(tries).toHaveLength(1);
    network.answered();
    await vi.advanceTimersByTimeAsync(40_000);
    expect(tries).toHaveLength(most);
    // Both come at once, and one of them can be read to its end.
    for (const { answer } of tries) answer();
    await vi.advanceTimersByTimeAsync(0);
    // The first answer breaks the other request off, hence `false`, then `true`; where one request
    // went out, only `false` is left.
    expect([asked.failure, tries.map(({ signal }) => signal.aborted)]).toEqual(["", [false, true].slice(0, most)]);
  },
);
