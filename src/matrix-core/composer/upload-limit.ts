import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { number } from "../matrix-event.ts";
import type { Questions } from "../session/homeserver.ts";

const log = new Logger("matrix-core/composer/upload-limit");

/** After this time the homeserver is asked again: its keeper may have changed it. */
const HOLDS_MS = 60 * 60_000;

/** How long files wait for a limit that was never told. One that is too large is refused later then. */
const PATIENCE_MS = 1000;

/**
 * Gives what tells the largest file that the homeserver takes: in bytes, as last told; nothing when the homeserver doesn't
 * say, or not soon.
 */
export function uploadLimitOf(homeserver: Questions): () => Promise<number | undefined> {
  let known: number | undefined;
  let askedAt = Number.NEGATIVE_INFINITY;
  let asking: Promise<void> | undefined;

  const ask = async (): Promise<void> => {
    try {
      known = number((await homeserver.mediaConfig())["m.upload.size"]);
      askedAt = Date.now();
    } catch (error) {
      log.debug("the upload limit could not be read", { error });
    }
  };
  return async () => {
    if (Date.now() - askedAt >= HOLDS_MS) {
      asking ??= ask().finally(() => {
        asking = undefined;
      });
      if (known === undefined) await within(PATIENCE_MS, asking);
    }
    return known;
  };
}
