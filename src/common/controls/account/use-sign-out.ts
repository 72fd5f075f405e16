import { useRef, useState } from "react";
import { Logger } from "../../../shared/log.ts";
import type { ConfirmationQuestion } from "../dialogs/confirmation-dialog.tsx";
import { type DialogLayerHandle, useDialogLayer } from "../dialogs/use-dialog-layer.ts";

const logger = new Logger("common/controls/account/use-sign-out");

/** What signing out needs of the page's core. */
interface SigningOut {
  readonly signOut: () => Promise<unknown>;
  readonly hasUnsent: () => Promise<boolean>;
}

const SIGN_OUT_QUESTION: ConfirmationQuestion = {
  title: "Sign out",
  text: "Talvero forgets this account on this device. Your messages stay on the server; encrypted ones need your recovery key or another device to read again.",
  confirmLabel: "Sign out",
  danger: true,
};

const UNSENT_TEXT = " Drafts and messages that are not sent yet are lost.";

const SIGN_OUT_PROBLEM = "The sign-out failed. The log holds the details.";

/** Signs out once the reader agrees; gives whether they did. A failure of the request is the caller's to report. */
async function signOutAfterAsking(core: SigningOut, { confirm }: DialogLayerHandle): Promise<boolean> {
  const hasUnsent = await core.hasUnsent().catch(() => false);
  const question = hasUnsent ? { ...SIGN_OUT_QUESTION, text: SIGN_OUT_QUESTION.text + UNSENT_TEXT } : SIGN_OUT_QUESTION;
  if (!(await confirm(question))) return false;
  await core.signOut();
  return true;
}

/** A page's sign-out button: the action, and the line that says when it failed. */
export function useSignOut(core: SigningOut) {
  const layer = useDialogLayer();
  const [problem, setProblem] = useState<string>();
  const isRunning = useRef(false);
  const clearProblem = (): void => setProblem(undefined);
  const signOut = async (): Promise<void> => {
    if (isRunning.current) return;
    isRunning.current = true;
    clearProblem();
    try {
      await signOutAfterAsking(core, layer);
    } catch (error) {
      logger.warn("the sign-out failed", { error });
      setProblem(SIGN_OUT_PROBLEM);
    } finally {
      isRunning.current = false;
    }
  };
  return { problem, signOut, clearProblem };
}
