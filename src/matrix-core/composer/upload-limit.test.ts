import { expect, onTestFinished, test, vi } from "vitest";
import type { Homeserver } from "../session/homeserver.ts";
import { UploadLimit } from "./upload-limit.ts";

test("a homeserver that doesn't tell its limit holds no file up, and is heard once it does", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const answer = Promise.withResolvers<object>();
  const limit = new UploadLimit({ mediaConfig: () => answer.promise } as Homeserver);
  const first = limit.get();
  await vi.advanceTimersByTimeAsync(1000);
  expect(await first).toBeUndefined();
  answer.resolve({ "m.upload.size": 5 });
  expect(await limit.get()).toBe(5);
});
