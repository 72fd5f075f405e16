/*
 * Renders the card for an account that can't be opened, with a lead picked by the kind of trouble.
 * The main button leads through `tryAgain` to the core, and the other action asks a question
 * before it leaves the account. `attempt` is the state between them: it decides whether the button
 * works, which line the foot shows and whether the other action is offered.
 */
import { useState } from "react";
import type { ConfirmationQuestion } from "../../common/controls/dialogs/confirmation-dialog.tsx";
import { useDialogLayer } from "../../common/controls/dialogs/use-dialog-layer.ts";
import { useFocusBack } from "../../common/controls/focus/use-focus-back.ts";
import { PageCard } from "../../common/controls/notices/page-card.tsx";
import type { Core } from "../../common/core/core.ts";
import type { AccountTrouble } from "../../shared/core-port/account.ts";
import { Logger } from "../../shared/log.ts";
import { CardFoot } from "./card-foot.tsx";

const logger = new Logger("features/sign-in/unavailable-card");

const STILL_HERE = "Your account and your messages are still on this device.";
/**
 * A kind of trouble without an entry here doesn't compile. `Damaged` is the one lead that doesn't
 * promise that account and messages are still here.
 */
const LEADS: Readonly<Record<AccountTrouble, string>> = {
  DiskFull: `The disk is full. Make some room, then try again. ${STILL_HERE}`,
  KeyLocked: `The system's password store keeps the key to your messages and doesn't hand it out. Unlock it, then try again. ${STILL_HERE}`,
  Damaged: "The file that says who is signed in is damaged. Try again, or sign in anew.",
  Failed: `Something keeps Talvero from opening your account. The log holds the details. ${STILL_HERE}`,
};

const LEAVE_QUESTION: ConfirmationQuestion = {
  title: "Sign in anew",
  text: "Talvero sets the files of this account aside and begins new ones. What you wrote and had not sent stays behind, and encrypted messages need your recovery key or another device to read again.",
  confirmLabel: "Sign in anew",
  danger: true,
};

interface UnavailableCardProps {
  readonly core: Core;
  readonly trouble: AccountTrouble;
}

/** Stands where an account is stored and can't be opened: says why, and leads on. */
export function UnavailableCard({ core, trouble }: UnavailableCardProps) {
  const { confirm } = useDialogLayer();
  const [attempt, setAttempt] = useState<"None" | "Running" | "Failed">("None");
  const isRunning = attempt === "Running";
  useFocusBack(isRunning);

  const tryAgain = async (): Promise<void> => {
    // This also takes away the problem of an earlier try. A success sets nothing, so the card
    // stays locked in "Running" for as long as it is shown.
    setAttempt("Running");
    try {
      await core.reopenAccount();
    } catch (error) {
      logger.warn("the account could not be opened again", { error });
      setAttempt("Failed");
    }
  };
  const leave = async (): Promise<void> => {
    if (await confirm(LEAVE_QUESTION)) await core.leaveAccount();
  };

  return (
    <PageCard
      title="Your account can't be opened"
      lead={LEADS[trouble]}
      onSubmit={() => {
        // `canSubmit` covers the button; this check keeps any other submit from starting a second
        // `reopenAccount` beside the first.
        if (!isRunning) void tryAgain();
      }}
    >
      <CardFoot
        label="Try again"
        canSubmit={!isRunning}
        stage={isRunning ? "Opening your account." : undefined}
        problem={attempt === "Failed" ? "It can still not be opened." : undefined}
        actions={isRunning ? [] : [{ label: "Sign in anew", onPress: () => void leave() }]}
      />
    </PageCard>
  );
}
