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

test("a text that goes out with files is no draft any more, and what its writer typed on behind it is", async () => {
  const room = offlineRoom();
  const box = (await room.open()).timeline.composer();
  const file = { bytes: new Uint8Array(3), name: "a.bin", mimeType: "" };
  for (const [left, draft] of [
    ["look", ""],
    ["look and write", "and write"],
    ["something else", "something else"],
    // It came when the reader was writing already.
    ["an earlier draft\nlook", "an earlier draft"],
    ["an earlier draft\nlook and write", "an earlier draft\nand write"],
  ] as const) {
    box.keepDraft(left);
    await box.sendFiles([file], "look");
    expect(await box.draft()).toBe(draft);
  }
  await room.close();
});
