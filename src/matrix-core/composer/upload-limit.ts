import { Logger } from "../../shared/log.ts";
import type { Homeserver } from "../session/homeserver.ts";

const log = new Logger("matrix-core/composer/upload-limit");

/** After this time the homeserver is asked again: its keeper may have changed it. */
const HOLDS_MS = 60 * 60_000;

/** The largest file that the homeserver takes. */
export class UploadLimit {
  readonly #homeserver: Homeserver;
  #known: { readonly bytes: number | undefined; readonly since: number } | undefined;

  constructor(homeserver: Homeserver) {
    this.#homeserver = homeserver;
  }

  /** In bytes; nothing when the homeserver doesn't say, or can't be asked now. */
  async get(): Promise<number | undefined> {
    if (this.#known && Date.now() - this.#known.since < HOLDS_MS) return this.#known.bytes;
    try {
      const { "m.upload.size": bytes } = await this.#homeserver.mediaConfig();
      this.#known = { bytes, since: Date.now() };
    } catch (error) {
      log.debug("the upload limit could not be read", { error });
    }
    return this.#known?.bytes;
  }
}
