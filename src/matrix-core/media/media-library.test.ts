import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { Content } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import type { SessionContext } from "../session/session-context.ts";
import { Database } from "../storage/database.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { encryptFile } from "./attachment-cipher.ts";
import { MediaLibrary } from "./media-library.ts";

const ADDRESS = "mxc://x/file";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "talvero-media-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

test("an encrypted file is shown only as its sender sent it, whoever else names its address", async () => {
  const { bytes, key } = await encryptFile(Buffer.from("the real one"));
  let served: Uint8Array = Buffer.from("another one");
  const library = new MediaLibrary({
    folder,
    database: new Database(":memory:", SESSION_TABLES),
    vault: new Vault(new Uint8Array(32)),
    homeserver: { mediaFile: async () => served },
    closing: new AbortController().signal,
  } as unknown as SessionContext);
  const encrypted = { address: ADDRESS, key: key as unknown as Content };

  expect(`${await library.whole({ address: ADDRESS, key: undefined })}`).toBe("another one");
  await expect(library.whole(encrypted)).rejects.toThrow("the file was changed on its way");
  served = bytes;
  expect(`${await library.whole(encrypted)}`).toBe("the real one");
  served = new Uint8Array();
  expect(`${await library.whole(encrypted)}`).toBe("the real one");
});
