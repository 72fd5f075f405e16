import { useEffect, useRef, useState } from "react";
import { useSignOut } from "../../common/controls/account/use-sign-out.ts";
import { Button, type ButtonKind } from "../../common/controls/buttons/button.tsx";
import { useFocusBack } from "../../common/controls/focus/use-focus-back.ts";
import { PageCard } from "../../common/controls/notices/page-card.tsx";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../common/core/core.ts";
import type { VerificationStore } from "../../common/core/encryption/verification-store.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { RecoveryRefusal } from "../../shared/core-port/encryption.ts";
import { ownLine } from "./own-verification.ts";
import { PersonVerificationDialog } from "./person-verification-dialog.tsx";
import styles from "./recovery-pages.module.css";
import { refusalSentenceOf } from "./recovery-refusal.ts";
import { useSyncTrouble } from "./sync-lines.ts";
import { useRecoveryFlow } from "./use-recovery-flow.tsx";
import { VERIFY_WITH_DEVICE } from "./verification-look.ts";
import { VerificationNotice } from "./verification-notice.tsx";

const LEAD = "Recovery is not set up. Set it up to read your encrypted messages on a new device or after signing out.";

interface RecoveryStepPageProps {
  readonly core: Core;
  readonly refusal: RecoveryRefusal | undefined;
  readonly verification: VerificationStore;
  /** Told whether the page must stay until its flow has ended. */
  readonly onHeld: (held: boolean) => void;
}

interface Answer {
  readonly label: string;
  readonly kind: ButtonKind;
  readonly run: () => void;
}

/** Sets recovery up, or leads to what the reader can do where that is refused. */
export function RecoveryStepPage({ core, refusal, verification, onHeld }: RecoveryStepPageProps) {
  const flow = useRecoveryFlow(core);
  const { busy, unfinished } = flow;
  const { problem: signOutProblem, signOut, clearProblem } = useSignOut(core);
  const trouble = useSyncTrouble(core);
  const [failure, setFailure] = useState<string>();
  const toast = useToast();
  const line = useStore(core.encryptionNotice)?.verification;
  // The page itself offers to verify this device. Only how that goes is told.
  const ownVerification = ownLine(useStore(verification));
  useEffect(() => onHeld(unfinished), [unfinished, onHeld]);
  useFocusBack(busy);
  const buttonRow = useRef<HTMLDivElement>(null);
  const verificationPlace = useRef<HTMLDivElement>(null);
  const isVerifying = ownVerification !== undefined;
  // The page before this one took the focus with it.
  // biome-ignore lint/correctness/useExhaustiveDependencies(isVerifying): a verification that ends takes the focus with it.
  // biome-ignore lint/correctness/useExhaustiveDependencies(refusal): another page may have taken the button that had it.
  useEffect(() => {
    const { activeElement, body } = document;
    const isLost = activeElement === body || activeElement === verificationPlace.current;
    if (isLost) buttonRow.current?.querySelector("button")?.focus();
  }, [isVerifying, refusal]);

  const told = ownVerification?.text;
  // In a low window the emoji come below its edge.
  useEffect(() => {
    if (told !== undefined) verificationPlace.current?.scrollIntoView({ block: "nearest" });
  }, [told]);

  const run = async (action: () => Promise<string | undefined>): Promise<void> => {
    setFailure(undefined);
    clearProblem();
    const problem = await action();
    // Whom the homeserver refuses recovery is let in without, and this page goes.
    if (problem && core.recoveryStep.snapshot()?.kind === "Passed") toast({ kind: "Failure", text: problem });
    else setFailure(problem);
  };
  const answers: Readonly<Record<RecoveryRefusal, Answer>> = {
    RecoveryKey: { label: "Enter recovery key", kind: "Primary", run: flow.enterKey },
    OtherDevice: {
      label: VERIFY_WITH_DEVICE,
      kind: "Secondary",
      run: () => verification.start({ kind: "Request" }),
    },
    ResetIdentity: { label: "Reset identity", kind: "Primary", run: () => void run(flow.resetIdentity) },
  };
  const buttons: readonly Answer[] = [
    { label: "Set up recovery", kind: "Primary", run: () => void run(() => flow.setUp(refusal)) },
    ...(refusal ? [answers[refusal]] : []),
    { label: "Sign out", kind: "Secondary", run: () => void signOut() },
  ];
  const problem = signOutProblem ?? failure ?? (refusal && refusalSentenceOf(refusal));

  return (
    <PageCard title="Set up recovery" lead={LEAD}>
      <div ref={buttonRow} className={styles.buttons}>
        {buttons.map(({ label, kind, run: press }, index) => (
          <Button
            key={label}
            kind={kind}
            size="Large"
            type="button"
            // The page opens with the keyboard here: without it whoever listens never hears what the page is for.
            aria-description={index === 0 ? LEAD : undefined}
            disabled={busy}
            onClick={press}
          >
            {label}
          </Button>
        ))}
      </div>
      <div role="status">
        {busy && <p className={styles.line}>One moment...</p>}
        {trouble && <p className={styles.line}>{trouble}</p>}
      </div>
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
      <div ref={verificationPlace} aria-live="polite" tabIndex={-1} className={styles.verification}>
        <VerificationNotice
          line={line?.kind === "Unverified" && !ownVerification ? undefined : line}
          core={core}
          verification={verification}
        />
      </div>
      <PersonVerificationDialog verification={verification} />
      {flow.dialogs}
    </PageCard>
  );
}
