import { Logger } from "../../shared/log.ts";
import type { Core } from "./core.ts";

const logger = new Logger("common/core/upload-limit");

/**
 * The size of the largest file that the homeserver takes, where the core knows it; the core doesn't wait long for it. Never
 * fails.
 */
export async function readUploadLimit(core: Pick<Core, "uploadLimit">): Promise<number | undefined> {
  try {
    return await core.uploadLimit();
  } catch (error) {
    logger.warn("the upload limit could not be read", { error });
    return undefined;
  }
}
