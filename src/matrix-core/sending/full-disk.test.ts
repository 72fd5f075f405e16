import { readdirSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { offlineRoom } from "../../testing/offline-room.ts";
import { MediaLibrary } from "../media/media-library.ts";

/** How many bytes of a file the disk takes. */
const disk = vi.hoisted(() => ({ room: Number.POSITIVE_INFINITY }));

vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  const writeFile = async (path: string, bytes: Uint8Array, options: object): Promise<void> => {
    await real.writeFile(path, bytes.subarray(0, disk.room), options);
    if (bytes.length > disk.room) throw new Error("no space left on the device");
  };
  return { ...real, writeFile };
});

test("on a full disk nothing counts as sent, and what was typed is there again with its room", async () => {
  const room = offlineRoom();
  const { context } = room;
  const text = "a long story ".repeat(10_000);
  const chat = await room.open();
  // The database may not grow any more.
  context.own.get("PRAGMA max_page_count = 1");
  const box = chat.timeline.composer();
  await expect(room.keepDraft(room, text)).rejects.toThrow("full");
  await expect(box.send(text)).rejects.toThrow("full");
  expect(chat.texts()).toEqual([]);
  await chat.timeline.close();

  const again = (await room.open()).timeline.composer();
  expect(await room.draft(room)).toBe(text);
  context.own.get("PRAGMA max_page_count = 1000000");
  expect(await again.send(text)).toEqual({ kind: "Sent" });
  expect(await room.draft(room)).toBeUndefined();
  await room.close();
});

test("a full disk is left no fuller by files that could not be sent or kept", async () => {
  const room = offlineRoom();
  const { context } = room;
  const lying = () =>
    readdirSync(context.folder, { withFileTypes: true, recursive: true })
      .filter((entry) => entry.isFile() && !entry.name.includes(".db"))
      .map(({ name }) => name);
  const box = (await room.open()).timeline.composer();
  const file = { bytes: new Uint8Array(1000), name: "plan.pdf", mimeType: "application/pdf" };
  disk.room = 100;
  expect(await box.sendFiles([file], "")).toMatchObject({ kind: "Stopped", index: 0 });
  const library = new MediaLibrary({
    ...context,
    homeserver: { ...context.homeserver, mediaFile: async () => file.bytes },
  });
  expect(await library.whole({ address: "mxc://x/plan", key: undefined })).toHaveLength(1000);
  expect(lying()).toEqual([]);

  // The file finds room, but not the message that it belongs to.
  disk.room = Number.POSITIVE_INFINITY;
  context.own.get("PRAGMA max_page_count = 1");
  await expect(box.sendFiles([file], "a long story ".repeat(10_000))).rejects.toThrow("full");
  expect(lying()).toEqual([]);
  await room.close();
});
