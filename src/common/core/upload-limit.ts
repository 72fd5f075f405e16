import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import type { Core } from "./core.ts";

const logger = new Logger("common/core/upload-limit");

/** A homeserver that is slow to tell its limit doesn't hold a file up; the core or the upload itself will refuse it. */
const PATIENCE_MS = 2000;

/** The size of the largest file that the homeserver takes, where it says so soon. Never fails. */
export async function readUploadLimit(core: Pick<Core, "uploadLimit">): Promise<number | undefined> {
  let limit: number | undefined;
  const asked = core.uploadLimit().then(
    (told) => {
      limit = told;
    },
    (error: unknown) => logger.warn("the upload limit could not be read", { error }),
  );
  await within(PATIENCE_MS, asked);
  return limit;
}
