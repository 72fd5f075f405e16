/*
 * Logs a setting's write that was refused and, for two kinds of refusal, tells the reader by a
 * toast.
 */
import { useCallback } from "react";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { CoreError, reasonOf } from "../../../shared/core-error.ts";
import { Logger } from "../../../shared/log.ts";
import type { FailureWords } from "../failure-words.ts";

const logger = new Logger("features/settings/rows/use-kept");

/** Gives what watches the write of a setting and tells the reader when it was not kept. */
export function useKept(): (change: Promise<unknown>, words: FailureWords) => void {
  const toast = useToast();
  // The returned function stays the same for as long as `toast` does.
  return useCallback(
    (change, { notSaved, refused }) => {
      change.catch((error) => {
        logger.warn("a setting was not kept", { error });
        // An error of another kind, or one that is no `CoreError`, matches neither test below and
        // is only logged.
        const kind = error instanceof CoreError ? error.kind : undefined;
        if (kind === "Store") toast({ kind: "Failure", text: notSaved });
        if (kind === "InvalidSetting") toast({ kind: "Failure", text: `${refused}: ${reasonOf(error)}.` });
      });
    },
    [toast],
  );
}
