/*
 * Checks in a room without a homeserver what stays as a draft after a text, a refused command or
 * files, and in a thread that can't be opened. A text counts as sent here although no connection
 * exists, because it is enough that the outbox takes it.
 */
import { expect, test } from "vitest";
import { offlineRoom } from "../../testing/offline-room.ts";

test("a text is no draft any more for a reader who comes back while it is on its way, unless it is refused", async () => {
  const room = offlineRoom();
  const box = (await room.open()).timeline.composer();
  for (const [text, outcome, draft] of [
    ["hello", "Sent", undefined],
    ["/kick @nobody:test", "Refused", "/kick @nobody:test"],
  ] as const) {
    await room.keepDraft(room, text);
    const sending = box.send(text);
    // The send has not been awaited yet: reading the draft waits for it and so gives the final
    // state.
    expect(await room.draft(room)).toBe(draft);
    expect((await sending).kind).toBe(outcome);
  }
  await room.close();
});

test("a text that goes out with files is no draft any more, and what its writer typed on behind it is", async () => {
  const room = offlineRoom();
  const box = (await room.open()).timeline.composer();
  const file = { bytes: new Uint8Array(3), name: "a.bin", mimeType: "" };
  // The caption is "look" each time; a row gives what stood in the box and what must remain.
  for (const [left, draft] of [
    ["look", undefined],
    ["look and write", "and write"],
    ["something else", "something else"],
    // It came when the reader was writing already.
    ["an earlier draft\nlook", "an earlier draft"],
    ["an earlier draft\nlook and write", "an earlier draft\nand write"],
  ] as const) {
    await room.keepDraft(room, left);
    await box.sendFiles([file], "look");
    expect(await room.draft(room)).toBe(draft);
  }
  await room.close();
});

test("a draft is kept and there again also in a thread that can't be opened without the homeserver", async () => {
  const room = offlineRoom();
  const thread = { roomId: room.roomId, threadRootId: "$long-ago" };
  await expect(room.openThread(room.roomId, thread.threadRootId)).rejects.toThrow();
  await room.keepDraft(thread, "I think");
  // Room and thread together make the key, so the room's own box has no draft.
  expect([await room.draft(thread), await room.draft(room)]).toEqual(["I think", undefined]);
  await room.close();
});
