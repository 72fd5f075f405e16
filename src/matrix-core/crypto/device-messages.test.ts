import { expect, test, vi } from "vitest";
import { keyNews } from "./device-messages.ts";

test("while nothing happens the encryption layer gets an answer a minute, and for a while after news every one", () => {
  vi.useFakeTimers();
  const isNeeded = keyNews();
  const quiet = { next_batch: "1", device_one_time_keys_count: { signed_curve25519: 50 } };
  /** How many of the answers of some minutes are handed on, one of which comes every six seconds. */
  const handedIn = (minutes: number): number => {
    let handed = 0;
    for (let second = 0; second < 60 * minutes; second += 6) {
      vi.advanceTimersByTime(6000);
      if (isNeeded(quiet)) handed += 1;
    }
    return handed;
  };
  isNeeded(quiet);
  handedIn(2);
  expect(handedIn(60)).toBe(60);
  for (const more of [
    { to_device: { events: [{ type: "m.room.encrypted", content: {} }] } },
    { device_lists: { changed: ["@ada:x"] } },
    { device_lists: { left: ["@ada:x"] } },
    { device_one_time_keys_count: { signed_curve25519: 49 } },
    { device_unused_fallback_key_types: [] },
  ]) {
    expect(isNeeded({ ...quiet, ...more })).toBe(true);
    expect(handedIn(1)).toBeGreaterThanOrEqual(9);
    handedIn(2);
  }
  vi.useRealTimers();
});
