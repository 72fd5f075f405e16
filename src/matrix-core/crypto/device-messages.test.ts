import { expect, test, vi } from "vitest";
import { VERIFICATION_REQUEST } from "../matrix-event.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import { keyNews, openDeviceMessages } from "./device-messages.ts";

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

test("whoever asks for a verification, and whose homeserver never answers, holds up what others say only once", async () => {
  vi.useFakeTimers();
  const olmMachine = { getDevice: async () => undefined, receiveSyncChanges: async () => [] };
  const take = openDeviceMessages(() => new Promise(() => undefined));
  const events = [{ type: VERIFICATION_REQUEST, sender: "@eve:b.org", content: { from_device: "E" } }];
  const tookMs = async (): Promise<number> => {
    const began = Date.now();
    let end = 0;
    void take({ olmMachine } as unknown as SdkCrypto, { next_batch: "1", to_device: { events } }).then(() => {
      end = Date.now();
    });
    while (end === 0) await vi.advanceTimersByTimeAsync(100);
    return end - began;
  };
  expect(await tookMs()).toBeGreaterThanOrEqual(3000);
  expect(await tookMs()).toBeLessThan(1000);
  vi.useRealTimers();
});
