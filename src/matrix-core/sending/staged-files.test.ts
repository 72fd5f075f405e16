import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import sharp from "sharp";
import { expect, onTestFinished, test, vi } from "vitest";
import { within } from "../../shared/within.ts";
import { uploadAvatar } from "../media/avatar-upload.ts";
import type { Homeserver } from "../session/homeserver.ts";
import { StagedFiles } from "./staged-files.ts";

/** Folders are read only once this has completed. */
const disk = vi.hoisted(() => ({ reads: Promise.resolve() }));

vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  return { ...real, readdir: (path: string) => disk.reads.then(() => real.readdir(path)) };
});

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "talvero-staged-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

test("a file that is chosen right after the start stays where leftovers are cleared away", async () => {
  const folder = newFolder();
  for (const name of ["left", "awaited"]) writeFileSync(join(folder, name), "");
  const slow = Promise.withResolvers<void>();
  disk.reads = slow.promise;
  const files = new StagedFiles(folder, new Set(["awaited"]));
  const chosen = files.put(new Uint8Array(3));
  // Put there before the folder is read, it would count as a leftover.
  await within(100, chosen);
  slow.resolve();
  const { name } = await chosen;
  await sleep(50);
  expect(readdirSync(folder).sort()).toEqual([name, "awaited"].sort());
});

test("neither a message's picture nor a profile's tells where it was taken", async () => {
  const picture = sharp({ create: { width: 4, height: 3, channels: 3, background: "#287" } });
  const bytes = await picture
    .withExif({ IFD3: { GPSMapDatum: "Home Street 7" } })
    .jpeg()
    .toBuffer();
  const files = new StagedFiles(newFolder(), new Set());
  const sent = [await files.read(await files.put(bytes))];
  const upload = async (avatar: Uint8Array) => String(sent.push(avatar));
  await uploadAvatar({ upload } as Partial<Homeserver> as Homeserver, bytes);
  expect(sent.map((file) => Buffer.from(file).includes("Home"))).toEqual([false, false]);
});
