import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Logger } from "../../shared/log.ts";
import { isMissing } from "../../shared/node/is-missing.ts";
import { syncFolder } from "../../shared/node/sync-folder.ts";
import { decryptFile, encryptFile, type FileKey } from "../media/attachment-cipher.ts";
import { withoutPlace } from "../media/without-place.ts";

const log = new Logger("matrix-core/sending/staged-files");

/** A file that waits on the disk until its message is sent. It lies there encrypted, whatever its room. */
export interface StagedFile {
  readonly name: string;
  readonly key: FileKey;
  /** A film's small picture, in base64. */
  readonly picture?: string | undefined;
}

/** The files of messages on their way out. They outlive a restart, as the messages do. */
export class StagedFiles {
  readonly #folder: string;
  /** Nothing new is put there before: it would count as a leftover. */
  readonly #cleared: Promise<void>;

  constructor(folder: string, waitedFor: ReadonlySet<string>) {
    this.#folder = folder;
    this.#cleared = this.#keepOnly(waitedFor);
  }

  async put(bytes: Uint8Array, picture?: Uint8Array): Promise<StagedFile> {
    const { bytes: encrypted, key } = await encryptFile(withoutPlace(bytes));
    const name = randomUUID();
    await this.#cleared;
    await mkdir(this.#folder, { recursive: true });
    try {
      await writeFile(join(this.#folder, name), encrypted, { mode: 0o600, flush: true });
      await syncFolder(this.#folder);
    } catch (error) {
      // The part of it that found room would keep the disk full.
      await this.remove(name).catch(() => undefined);
      throw error;
    }
    return { name, key, picture: picture && Buffer.from(picture).toString("base64") };
  }

  /** The file as it lies on the disk, which is how an encrypted room takes it. */
  readEncrypted({ name }: StagedFile): Promise<Uint8Array> {
    return readFile(join(this.#folder, name));
  }

  async read(file: StagedFile): Promise<Uint8Array> {
    return decryptFile(await this.readEncrypted(file), file.key);
  }

  async remove(name: string): Promise<void> {
    await rm(join(this.#folder, name), { force: true });
  }

  /** Removes what no message waits for any more, such as the files of a send that a crash cut short. */
  async #keepOnly(names: ReadonlySet<string>): Promise<void> {
    try {
      for (const name of await readdir(this.#folder)) if (!names.has(name)) await this.remove(name);
    } catch (error) {
      if (!isMissing(error)) log.warn("old staged files could not be removed", { error });
    }
  }
}
