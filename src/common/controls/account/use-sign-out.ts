import { useRef, useState } from "react";
import { Logger } from "../../../shared/log.ts";
import { stillIdle } from "../../core/reader-input.ts";
import type { ConfirmationQuestion } from "../dialogs/confirmation-dialog.tsx";
import { useDialogLayer } from "../dialogs/use-dialog-layer.ts";
import { useFocusBack } from "../focus/use-focus-back.ts";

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

const UNSENT_TEXT = " Drafts and whatever is not sent yet are lost.";

const SIGN_OUT_PROBLEM = "The sign-out failed. The log holds the details.";

async function questionFor(core: SigningOut): Promise<ConfirmationQuestion> {
  const hasUnsent = await core.hasUnsent().catch(() => false);
  return hasUnsent ? { ...SIGN_OUT_QUESTION, text: SIGN_OUT_QUESTION.text + UNSENT_TEXT } : SIGN_OUT_QUESTION;
}

/** What a page says while the reader is being signed out: a homeserver that hangs holds that up for some seconds. */
export const SIGNING_OUT = "Signing out...";

/** A page's sign-out button: the action, which asks first, whether it runs, and the line that says when it failed. */
export function useSignOut(core: SigningOut) {
  const { confirm } = useDialogLayer();
  const [problem, setProblem] = useState<string>();
  const [signingOut, setSigningOut] = useState(false);
  /** From the press on: also while the question is still on its way. */
  const isPressed = useRef(false);
  /** Whether the reader has done nothing since they pressed the button last. */
  const isAwaited = useRef<() => boolean>(() => false);
  useFocusBack(signingOut);
  const clearProblem = (): void => setProblem(undefined);
  const signOut = async (): Promise<void> => {
    isAwaited.current = stillIdle();
    if (isPressed.current) return;
    isPressed.current = true;
    clearProblem();
    try {
      const question = await questionFor(core);
      // Under the hands of one who has gone on, it would take the next Enter for a yes.
      if (!isAwaited.current() || !(await confirm(question))) return;
      setSigningOut(true);
      await core.signOut();
    } catch (error) {
      logger.warn("the sign-out failed", { error });
      setProblem(SIGN_OUT_PROBLEM);
    } finally {
      isPressed.current = false;
      setSigningOut(false);
    }
  };
  return { problem, signOut, signingOut, clearProblem };
}
