/*
 * Runs openDirectMessage with a fake core whose answer comes late or fails, and compares its
 * result and the whole list of toasts with each row.
 */
import { expect, test, vi } from "vitest";
import { CoreError } from "../../../shared/core-error.ts";
import type { RoomId, UserId } from "../../../shared/core-port/identifiers.ts";
import { openDirectMessage } from "./open-direct-message.ts";

test.each([
  { takesMs: 1900, told: [] },
  { takesMs: 2100, told: ["Your homeserver takes a moment to open the conversation."] },
  { takesMs: 1900, fails: true, told: ["The conversation could not be opened: no."] },
])("whoever waits for a conversation hears why: $told", async ({ takesMs, fails, told }) => {
  vi.useFakeTimers();
  const answer = async (): Promise<RoomId> => {
    await new Promise((resolve) => setTimeout(resolve, takesMs));
    if (fails) throw new CoreError({ kind: "Failed", message: "no" });
    return "!room:home" as RoomId;
  };
  const toast = vi.fn();
  const host = {
    core: { openDirectMessage: answer },
    opening: { openMade: async (making: Promise<RoomId>) => Boolean(await making) },
  };
  // Not awaited yet: the fake clock stands still until the next line moves it by 10,000 ms, past
  // the longest delay of 2100, so awaiting here would never end.
  const opening = openDirectMessage(host, toast, "@ada:home" as UserId);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await opening).toBe(!fails);
  expect(toast.mock.calls.map(([{ text }]) => text)).toEqual(told);
  vi.useRealTimers();
});
