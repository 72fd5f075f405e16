import type { ShowToast } from "../../common/controls/toasts/use-toast.ts";
import type { StatusCore } from "../../common/core/core.ts";
import { reasonOf } from "../../shared/core-error.ts";
import type { StatusChoice } from "../../shared/core-port/people.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/presence/presence-actions");

/** Takes another status. Never fails: the reader is told. */
export async function pickStatus(
  core: Pick<StatusCore, "setStatus">,
  toast: ShowToast,
  choice: StatusChoice,
): Promise<void> {
  try {
    await core.setStatus(choice);
  } catch (error) {
    logger.warn("a picked status could not be kept", { choice, error });
    const text = `Your status could not be saved for your other devices: ${reasonOf(error)}`;
    toast({ kind: "Failure", text });
  }
}

/** Takes the reader's own words back. Never fails: the reader is told. */
export async function clearCustomStatus(core: Pick<StatusCore, "setCustomStatus">, toast: ShowToast): Promise<void> {
  try {
    await core.setCustomStatus();
  } catch (error) {
    logger.warn("the custom status could not be cleared", { error });
    toast({ kind: "Failure", text: `Your custom status could not be cleared: ${reasonOf(error)}` });
  }
}
