import { createHash } from "node:crypto";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Logger } from "../../shared/log.ts";
import type { SessionContext } from "../session/session-context.ts";
import { MEDIA_FOLDER } from "../storage/session-tables.ts";

const log = new Logger("matrix-core/media/media-cache");

const PURPOSE = "media";
/** Above this, what was not looked at for longest is thrown away. */
const MOST_BYTES = 512 * 1024 * 1024;
/** Larger files are fetched again rather than kept: each is sealed and opened in one go. */
const LARGEST_FILE = 16 * 1024 * 1024;

/**
 * An LRU cache on the disk, sealed: pictures and files that were loaded once. Losing any of it costs a download, so
 * nothing here fails the caller: what can't be read or written counts as not kept.
 */
export class MediaCache {
  readonly #context: SessionContext;
  readonly #folder: string;
  readonly #loading = new Map<string, Promise<Uint8Array>>();

  constructor(context: SessionContext) {
    this.#context = context;
    this.#folder = join(context.folder, MEDIA_FOLDER);
  }

  /**
   * The kept bytes, or those that `load` gives. Loads are deduplicated: asked for by several at once the bytes are loaded
   * once; but who takes a file of any size does not share the load of who reads no more than `most`, which may break off.
   */
  get(source: string, variant: string, load: () => Promise<Uint8Array>, most = 0): Promise<Uint8Array> {
    const key = `${variant} ${most} ${source}`;
    let loading = this.#loading.get(key);
    if (!loading) {
      loading = this.#get(source, variant, load).finally(() => this.#loading.delete(key));
      this.#loading.set(key, loading);
    }
    return loading;
  }

  async #get(source: string, variant: string, load: () => Promise<Uint8Array>): Promise<Uint8Array> {
    return (await this.#kept(source, variant)) ?? this.#keep(source, variant, await load());
  }

  async #kept(source: string, variant: string): Promise<Uint8Array | undefined> {
    const { database, vault } = this.#context;
    const file = database.value<string>("SELECT file FROM media WHERE source = ? AND variant = ?", source, variant);
    if (file === undefined) return undefined;
    try {
      const bytes = vault.open(PURPOSE, await readFile(join(this.#folder, file)));
      if (database.isOpen) {
        database.run("UPDATE media SET used = ? WHERE source = ? AND variant = ?", Date.now(), source, variant);
      }
      return bytes;
    } catch (error) {
      log.debug("a kept picture could not be read", { error });
      return undefined;
    }
  }

  async #keep(source: string, variant: string, bytes: Uint8Array): Promise<Uint8Array> {
    const { database, vault } = this.#context;
    if (bytes.length > LARGEST_FILE || !database.isOpen) return bytes;
    const file = createHash("sha256").update(`${variant} ${source}`).digest("hex");
    const path = join(this.#folder, file);
    try {
      await mkdir(this.#folder, { recursive: true });
      await writeFile(path, vault.seal(PURPOSE, bytes), { mode: 0o600 });
      if (!database.isOpen) return bytes;
      database.run(
        "INSERT OR REPLACE INTO media (source, variant, file, bytes, used) VALUES (?, ?, ?, ?, ?)",
        source,
        variant,
        file,
        bytes.length,
        Date.now(),
      );
      await this.#makeRoom();
    } catch (error) {
      log.debug("a picture could not be kept", { error });
      // What no row tells of would lie there for good.
      await rm(path, { force: true }).catch(() => undefined);
    }
    return bytes;
  }

  /** Lets go of what is kept of a source, in every size. */
  async drop(source: string): Promise<void> {
    const { database } = this.#context;
    for (const file of database.column<string>("SELECT file FROM media WHERE source = ?", source)) {
      await rm(join(this.#folder, file), { force: true });
      if (database.isOpen) database.run("DELETE FROM media WHERE file = ?", file);
    }
  }

  async #makeRoom(): Promise<void> {
    const { database } = this.#context;
    let excess = (database.value<number>("SELECT sum(bytes) FROM media") ?? 0) - MOST_BYTES;
    if (excess <= 0) return;
    for (const { file, bytes } of database.all<{ file: string; bytes: number }>(
      "SELECT file, bytes FROM media ORDER BY used LIMIT 200",
    )) {
      if (excess <= 0) break;
      database.run("DELETE FROM media WHERE file = ?", file);
      await rm(join(this.#folder, file), { force: true });
      excess -= bytes;
    }
  }
}
