import { randomUUID } from "node:crypto";
import { rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { CoreError } from "../../shared/core-error.ts";
import { record, text } from "../matrix-event.ts";

/** What keeps a file from being written, in words that stand behind "The file could not be saved:". */
const FAILURES: Readonly<Record<string, string>> = {
  EACCES: "you may not write into this folder",
  EPERM: "you may not write into this folder",
  EROFS: "nothing can be written to this disk",
  ENOENT: "the folder is not there any more",
  ENOTDIR: "the folder is not there any more",
  EISDIR: "a folder has this name already",
  ENAMETOOLONG: "the name is too long",
  ENOSPC: "the disk is full",
  EDQUOT: "the disk is full",
};

/**
 * Writes a file atomically, whole or not at all: a failure leaves what was there before. It tells the reason without the
 * path, which is the reader's own business and has no place in a log.
 */
export async function writeWhole(path: string, bytes: Uint8Array): Promise<void> {
  const beside = join(dirname(path), `.talvero-${randomUUID()}.part`);
  try {
    await writeFile(beside, bytes, { flush: true });
    await rename(beside, path);
  } catch (error) {
    await rm(beside, { force: true }).catch(() => undefined);
    const code = text(record(error)?.code) ?? "";
    throw new CoreError({ kind: "Failed", message: FAILURES[code] ?? `the disk did not take it (${code})` });
  }
}
