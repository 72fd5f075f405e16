import { expect, test, vi } from "vitest";
import { keyNews } from "./device-messages.ts";

test("of an hour without news the encryption layer gets an answer a minute, and every one that brings it something", () => {
  vi.useFakeTimers();
  const isNeeded = keyNews();
  const quiet = { next_batch: "1", device_one_time_keys_count: { signed_curve25519: 50 } };
  let handed = 0;
  for (let second = 0; second < 3600; second += 6) {
    if (isNeeded(quiet)) handed += 1;
    vi.advanceTimersByTime(6000);
  }
  expect(handed).toBe(60);
  isNeeded(quiet);
  const news = [
    { to_device: { events: [{ type: "m.room.encrypted", content: {} }] } },
    { device_lists: { changed: ["@ada:x"] } },
    { device_lists: { left: ["@ada:x"] } },
    { device_one_time_keys_count: { signed_curve25519: 49 } },
    { device_unused_fallback_key_types: [] },
  ];
  expect(news.filter((more) => !isNeeded({ ...quiet, ...more }))).toEqual([]);
  vi.useRealTimers();
});
