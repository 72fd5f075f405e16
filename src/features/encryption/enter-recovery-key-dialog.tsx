/*
 * Passes what is typed into a secret dialog to the core, and closes the dialog through onClose
 * once the core has taken the key. When the core refuses, the error goes to the failure callback,
 * which logs it and turns it into the sentence for the reader. Cancelling calls the same onClose
 * without asking the core.
 */
import { type ProblemLines, problemLineOf } from "../../common/controls/problem-lines.ts";
import type { Core } from "../../common/core/core.ts";
import { Logger } from "../../shared/log.ts";
import { SecretDialog } from "./secret-dialog.tsx";

const logger = new Logger("features/encryption/enter-recovery-key-dialog");

const PROBLEMS: ProblemLines = {
  WrongRecoveryKey: "That recovery key is not right. Check it and try again.",
  OtherBackup:
    "That is your recovery key, but your key backup has another one. Without that one, set up recovery to begin a new backup.",
};

interface EnterRecoveryKeyDialogProps {
  readonly core: Core;
  readonly onClose: () => void;
}

/** Takes the recovery key. */
export function EnterRecoveryKeyDialog({ core, onClose }: EnterRecoveryKeyDialogProps) {
  return (
    <SecretDialog
      title="Enter your recovery key"
      text="The recovery key verifies this device and unlocks your encrypted message history. If you have lost it, reset your identity in the settings under Encryption."
      shape="Form"
      field={{ label: "Recovery Key", kind: "Code", autoComplete: "off" }}
      confirm={{ label: "Continue", kind: "Primary" }}
      checkingLine="Checking the key..."
      check={async (recoveryKey) => {
        // Awaited before onClose, so that a refusal throws past the closing and the reader can try
        // again.
        await core.recover(recoveryKey);
        onClose();
      }}
      failed={(error) => {
        logger.warn("the recovery key was not taken", { error });
        // An error without a line in PROBLEMS, such as a lost network, falls back to the general
        // sentence.
        return problemLineOf(PROBLEMS, error) ?? "The recovery key could not be checked. The log holds the details.";
      }}
      onCancel={onClose}
    />
  );
}
