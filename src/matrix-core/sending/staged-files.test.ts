import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { expect, onTestFinished, test } from "vitest";
import { uploadAvatar } from "../media/avatar-upload.ts";
import type { Homeserver } from "../session/homeserver.ts";
import { StagedFiles } from "./staged-files.ts";

test("neither a message's picture nor a profile's tells where it was taken", async () => {
  const folder = mkdtempSync(join(tmpdir(), "talvero-staged-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const picture = sharp({ create: { width: 4, height: 3, channels: 3, background: "#287" } });
  const bytes = await picture
    .withExif({ IFD3: { GPSMapDatum: "Home Street 7" } })
    .jpeg()
    .toBuffer();
  const files = new StagedFiles(folder, new Set());
  const sent = [await files.read(await files.put(bytes))];
  const upload = async (avatar: Uint8Array) => String(sent.push(avatar));
  await uploadAvatar({ upload } as Partial<Homeserver> as Homeserver, bytes);
  expect(sent.map((file) => Buffer.from(file).includes("Home"))).toEqual([false, false]);
});
