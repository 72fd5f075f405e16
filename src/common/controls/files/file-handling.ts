/*
 * Asks the system to save a file and turns both ways of failing, a "Failed" outcome and a rejected
 * call, into one reason for a single toast. The reason stands before a full stop in the toast's
 * sentence, so it must read as the end of one.
 */
import type { FileSource } from "../../../shared/bridge/payloads.ts";
import { Logger } from "../../../shared/log.ts";
import type { System } from "../../core/system.ts";
import type { ShowToast } from "../toasts/use-toast.ts";

const logger = new Logger("common/controls/files/file-handling");

const REFUSED_REASON = "the app refused the save";

/** Lets the reader save a message's file, and tells them when it could not be. */
export async function saveFile(
  system: Pick<System, "saveFile">,
  toast: ShowToast,
  source: FileSource,
  name: string,
): Promise<void> {
  const reason = await failureOf(system, source, name);
  if (reason !== undefined) toast({ kind: "Failure", text: `The file could not be saved: ${reason}.` });
}

async function failureOf(
  system: Pick<System, "saveFile">,
  source: FileSource,
  name: string,
): Promise<string | undefined> {
  try {
    const outcome = await system.saveFile(source, name);
    // Whatever outcome is not "Failed" ends quietly, without a toast.
    if (outcome.outcome !== "Failed") return undefined;
    logger.warn("a file could not be saved", { kind: outcome.kind });
    return outcome.reason;
  } catch (error) {
    logger.warn("a file's save was refused", { error });
    return REFUSED_REASON;
  }
}
