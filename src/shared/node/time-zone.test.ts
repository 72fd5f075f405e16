/*
 * Fake timers pass six looks a minute: the first only notes the zone, and after the change one
 * look reports it while the other five find nothing new.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { followTimeZone } from "./time-zone.ts";

test("a zone that changes is told of once", () => {
  vi.useFakeTimers();
  vi.stubEnv("TZ", "Europe/Oslo");
  const onChange = vi.fn();
  const end = followTimeZone(onChange);
  onTestFinished(() => {
    end();
    vi.unstubAllEnvs();
    vi.useRealTimers();
  });
  vi.advanceTimersByTime(60_000);
  expect(onChange).not.toHaveBeenCalled();
  vi.stubEnv("TZ", "Asia/Tokyo");
  vi.advanceTimersByTime(60_000);
  expect(onChange).toHaveBeenCalledOnce();
});
