/*
 * Drives `watchNetwork` with faked timers and a hand-set uptime and address set, and checks which
 * of `lost` and `back` each look calls, and in what order.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { watchNetwork } from "./network.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("tells what a sleep and each change of the machine's addresses mean for what is under way", () => {
  const told: string[] = [];
  const network = { lost: () => void told.push("lost"), back: () => void told.push("back") };
  let upMs = 0;
  let addresses = new Set(["10.0.0.2"]);
  const close = watchNetwork(network, () => ({ upMs, addresses }));
  const after = (ms: number, ...now: readonly string[]): readonly string[] => {
    upMs += ms;
    addresses = new Set(now);
    // One look falls into these two seconds and compares with the look before; `splice` then
    // empties the list for the next step.
    vi.advanceTimersByTime(2000);
    return told.splice(0);
  };
  expect(after(2000, "10.0.0.2")).toEqual([]);
  // A clock that is set anew changes nothing.
  vi.setSystemTime(Date.now() + 3_600_000);
  expect(after(2000, "10.0.0.2")).toEqual([]);
  // More than 15 seconds of uptime between two looks count as sleep, so both are told though the
  // address stayed.
  expect(after(60_000, "10.0.0.2")).toEqual(["lost", "back"]);
  expect(after(2000)).toEqual(["lost"]);
  expect(after(2000, "192.168.1.5")).toEqual(["back"]);
  expect(after(2000, "192.168.1.5", "fd00::1")).toEqual(["back"]);
  close();
  expect(after(60_000)).toEqual([]);
});
