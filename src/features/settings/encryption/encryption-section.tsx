/*
 * Shows how key recovery stands and offers the actions that fit. Status and notice come from two
 * stores of the core, and the same pair yields both the sentence and the buttons, so the two
 * agree. Most of the work happens in the recovery flow, which also supplies the dialogs and a busy
 * flag that disables the buttons. Failures come back as text and end up in the problem line, or in
 * a toast if the section is gone.
 */
import { useState } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { useFocusBack } from "../../../common/controls/focus/use-focus-back.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useIsShown } from "../../../common/controls/use-is-shown.ts";
import type { Core } from "../../../common/core/core.ts";
import type { VerificationStore } from "../../../common/core/encryption/verification-store.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { useRecoveryFlow } from "../../encryption/use-recovery-flow.tsx";
import { ENCRYPTION_SECTION_WORDS } from "../navigation/section-words.ts";
import { ProblemLine } from "../rows/problem-line.tsx";
import { RowHeading } from "../rows/row-heading.tsx";
import styles from "./encryption-section.module.css";
import {
  offeredRecoveryActions,
  RECOVERY_BUTTONS,
  type RecoveryAction,
  recoveryStatusSentence,
} from "./recovery-offers.ts";

interface EncryptionSectionProps {
  readonly core: Core;
  readonly verification: VerificationStore;
  readonly onClose: () => void;
}

/** Where the recovery of the reader's keys stands on this device, and what they can do about it. */
export function EncryptionSection({ core, verification, onClose }: EncryptionSectionProps) {
  const status = useStore(core.recoveryStatus);
  const notice = useStore(core.encryptionNotice);
  const flow = useRecoveryFlow(core);
  const { problem, clearProblem, run } = useProblem();
  useFocusBack(flow.busy);
  const sentence = recoveryStatusSentence(status, notice);
  // The record type demands a handler for each action, so a new action doesn't compile until it
  // has one here.
  const actions: Readonly<Record<RecoveryAction, () => void>> = {
    EnterKey: () => {
      // Entering the key doesn't go through run, so an earlier problem has to be cleared by hand.
      clearProblem();
      flow.enterKey();
    },
    Verify: () => {
      // Starts before the settings close, and nothing here waits for its outcome.
      verification.start({ kind: "Request" });
      // The notices tell how it goes, and the settings cover them.
      onClose();
    },
    // This action resolves to the words for its failure, or to undefined when there is nothing to
    // tell.
    ResetIdentity: () => void run(flow.resetIdentity),
    ChangeKey: () => void run(flow.changeKey),
  };
  return (
    <>
      <RowHeading row={ENCRYPTION_SECTION_WORDS.rows.recovery} />
      {sentence && (
        <p data-unread={status === undefined || undefined} className={styles.sentence}>
          {sentence}
        </p>
      )}
      <div className={styles.buttons}>
        {offeredRecoveryActions(status, notice).map((action, index) => (
          <Button
            key={action}
            type="button"
            kind={index === 0 ? "Primary" : "Secondary"}
            size="Large"
            disabled={flow.busy}
            onClick={actions[action]}
          >
            {RECOVERY_BUTTONS[action]}
          </Button>
        ))}
      </div>
      <div role="status">{flow.busy && <p className={styles.busy}>One moment...</p>}</div>
      <ProblemLine text={problem} />
      {flow.dialogs}
    </>
  );
}

/** Runs what gives words for its failure. A reader who has left the section by then is told by a toast. */
function useProblem() {
  const toast = useToast();
  const [problem, setProblem] = useState<string>();
  const isShown = useIsShown();
  const clearProblem = (): void => setProblem(undefined);
  const run = async (action: () => Promise<string | undefined>): Promise<void> => {
    // Clears the old line first, so it doesn't stand beside the busy note of a new try.
    clearProblem();
    const failure = await action();
    // Asked after the wait, since the reader may leave during it. While shown, success sets
    // undefined and the line stays empty. Once gone, a failure becomes a toast and a success
    // passes in silence.
    if (isShown()) setProblem(failure);
    else if (failure) toast({ kind: "Failure", text: failure });
  };
  return { problem, clearProblem, run };
}
