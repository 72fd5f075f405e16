import { useState } from "react";
import { Logger } from "../../../shared/log.ts";
import type { ConfirmationQuestion } from "../dialogs/confirmation-dialog.tsx";
import { type DialogLayerHandle, useDialogLayer } from "../dialogs/use-dialog-layer.ts";

const logger = new Logger("common/controls/account/use-sign-out");

/** What signing out needs of the page's core. */
interface SigningOut {
  readonly signOut: () => Promise<unknown>;
}

const SIGN_OUT_QUESTION: ConfirmationQuestion = {
  title: "Sign out",
  text: "Talvero forgets this account on this device. Your messages stay on the server; encrypted ones need your recovery key or another device to read again.",
  confirmLabel: "Sign out",
  danger: true,
};

const SIGN_OUT_PROBLEM = "The sign-out failed. The log holds the details.";

/** Signs out once the reader agrees; gives whether they did. A failure of the request is the caller's to report. */
async function signOutAfterAsking(core: SigningOut, { confirm }: DialogLayerHandle): Promise<boolean> {
  if (!(await confirm(SIGN_OUT_QUESTION))) return false;
  await core.signOut();
  return true;
}

/** A page's sign-out button: the action, and the line that says when it failed. */
export function useSignOut(core: SigningOut) {
  const layer = useDialogLayer();
  const [problem, setProblem] = useState<string>();
  const clearProblem = (): void => setProblem(undefined);
  const signOut = async (): Promise<void> => {
    clearProblem();
    try {
      await signOutAfterAsking(core, layer);
    } catch (error) {
      logger.warn("the sign-out failed", { error });
      setProblem(SIGN_OUT_PROBLEM);
    }
  };
  return { problem, signOut, clearProblem };
}
