import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { number } from "../matrix-event.ts";
import type { Questions } from "../session/homeserver.ts";

const log = new Logger("matrix-core/composer/upload-limit");

/** After this time the homeserver is asked again: its keeper may have changed it. */
const HOLDS_MS = 60 * 60_000;

/** How long files wait for a limit that was never told. One that is too large is refused later then. */
const PATIENCE_MS = 1000;

/** The largest file that the homeserver takes. */
export class UploadLimit {
  readonly #homeserver: Questions;
  #known: number | undefined;
  #askedAt = Number.NEGATIVE_INFINITY;
  #asking: Promise<void> | undefined;

  constructor(homeserver: Questions) {
    this.#homeserver = homeserver;
  }

  /** In bytes, as last told; nothing when the homeserver doesn't say, or not soon. */
  async get(): Promise<number | undefined> {
    if (Date.now() - this.#askedAt >= HOLDS_MS) {
      this.#asking ??= this.#ask().finally(() => {
        this.#asking = undefined;
      });
      if (this.#known === undefined) await within(PATIENCE_MS, this.#asking);
    }
    return this.#known;
  }

  async #ask(): Promise<void> {
    try {
      this.#known = number((await this.#homeserver.mediaConfig())["m.upload.size"]);
      this.#askedAt = Date.now();
    } catch (error) {
      log.debug("the upload limit could not be read", { error });
    }
  }
}
