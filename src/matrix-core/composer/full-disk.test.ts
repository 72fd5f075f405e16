/*
 * Checks that a database that can't grow loses no text: keeping and sending both fail, yet the
 * draft is there until space is free again.
 */
import { expect, test } from "vitest";
import { offlineRoom } from "../../testing/offline-room.ts";

test("on a full disk nothing counts as sent, and what was typed is there again with its room", async () => {
  const room = offlineRoom();
  const { context } = room;
  const text = "a long story ".repeat(10_000);
  const chat = await room.open();
  // The database may not grow any more.
  context.own.get("PRAGMA max_page_count = 1");
  const box = chat.timeline.composer();
  expect(() => box.keepDraft(text)).toThrow("full");
  await expect(box.send(text)).rejects.toThrow("full");
  expect(chat.texts()).toEqual([]);
  await chat.timeline.close();

  const again = (await room.open()).timeline.composer();
  // This comes from memory, where a draft stays as long as its write has not succeeded.
  expect(await again.draft()).toBe(text);
  context.own.get("PRAGMA max_page_count = 1000000");
  expect(await again.send(text)).toEqual({ kind: "Sent" });
  expect(await again.draft()).toBe("");
  await room.close();
});
