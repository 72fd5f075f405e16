import { expect, test } from "vitest";
import { offlineRoom } from "../../testing/offline-room.ts";

test("a text is no draft any more for a reader who comes back while it is on its way, unless it is refused", async () => {
  const room = offlineRoom();
  const [left, back] = [(await room.open()).timeline.composer(), (await room.open()).timeline.composer()];
  for (const [text, outcome, draft] of [
    ["hello", "Sent", ""],
    ["/kick @nobody:test", "Refused", "/kick @nobody:test"],
  ] as const) {
    left.keepDraft(text);
    const sending = left.send(text);
    expect(await back.draft()).toBe(draft);
    expect((await sending).kind).toBe(outcome);
  }
  await room.close();
});
