/*
 * Checks how a failed request of the SDK becomes a `HomeserverError`: the wording of its message,
 * and where the wait after a 429 is taken from.
 */
import { expect, test, vi } from "vitest";
import { homeserverError } from "./request-failure.ts";

test("a refusal's words have no full stop, which comes with the sentence that they stand in", () => {
  const refusal = { httpStatus: 403, data: { error: "@kim:t not in room !club:t." } };
  expect(homeserverError(refusal).message).toBe("@kim:t not in room !club:t");
});

// With the clock held at 0, a header that names the time 100 s after the epoch gives a wait of
// exactly 100,000 ms.
vi.useFakeTimers({ toFake: ["Date"], now: 0 });

test.each<[said: string, data: object, header: string, waitMs: number | undefined]>([
  ["its answer", { retry_after_ms: 700 }, "3", 700],
  ["seconds", {}, "3", 3000],
  ["a time", {}, new Date(100_000).toUTCString(), 100_000],
  ["nothing that can be read", {}, "soon", undefined],
])("hears by %s how long the homeserver asks to wait", (_, data, header, waitMs) => {
  const refusal = { httpStatus: 429, data, httpHeaders: new Headers({ "Retry-After": header }) };
  const { kind, retryAfterMs } = homeserverError(refusal);
  expect([kind, retryAfterMs]).toEqual(["RateLimited", waitMs]);
});
