/*
 * Holds the homeserver's answer back to see that asking for the limit gives up after a second, but
 * still learns from a late answer.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { Homeserver } from "../session/homeserver.ts";
import { uploadLimitOf } from "./upload-limit.ts";

test("a homeserver that doesn't tell its limit holds no file up, and is heard once it does", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const answer = Promise.withResolvers<object>();
  const uploadLimit = uploadLimitOf({ mediaConfig: () => answer.promise } as Homeserver);
  const first = uploadLimit();
  await vi.advanceTimersByTimeAsync(1000);
  expect(await first).toBeUndefined();
  answer.resolve({ "m.upload.size": 5 });
  // The first request is still open, and this call joins it.
  expect(await uploadLimit()).toBe(5);
});
