import { useEffect } from "react";
import { type ShowToast, useToast } from "../../common/controls/toasts/use-toast.ts";
import type { Core, StatusCore } from "../../common/core/core.ts";
import { reasonOf } from "../../shared/core-error.ts";
import type { StatusChoice, StatusRefusal } from "../../shared/core-port/people.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/presence/presence-actions");

/** What the reader is told of a change of their status that failed. */
export const FAILED_WORDS: Readonly<Record<StatusRefusal["change"], string>> = {
  Pick: "Your status could not be saved for your other devices",
  Set: "Your status could not be set",
  Clear: "Your custom status could not be cleared",
};

/** Tells the reader what the homeserver would not take of their status, however long after they said it. */
export function useStatusRefusals(core: Pick<Core, "followStatusRefusals">): void {
  const toast = useToast();
  useEffect(
    () =>
      core.followStatusRefusals(({ change, reason }) =>
        toast({ kind: "Failure", text: `${FAILED_WORDS[change]}: ${reason}` }),
      ),
    [core, toast],
  );
}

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
    toast({ kind: "Failure", text: `${FAILED_WORDS.Pick}: ${reasonOf(error)}` });
  }
}

/** Takes the reader's own words back. Never fails: the reader is told. */
export async function clearCustomStatus(core: Pick<StatusCore, "setCustomStatus">, toast: ShowToast): Promise<void> {
  try {
    await core.setCustomStatus();
  } catch (error) {
    logger.warn("the custom status could not be cleared", { error });
    toast({ kind: "Failure", text: `${FAILED_WORDS.Clear}: ${reasonOf(error)}` });
  }
}
