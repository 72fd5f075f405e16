import type { Core } from "../../common/core/core.ts";
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { SecretDialog } from "./secret-dialog.tsx";

const logger = new Logger("features/encryption/enter-recovery-key-dialog");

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
        await core.recover(recoveryKey);
        onClose();
      }}
      failed={(error) => {
        logger.warn("the recovery key was not taken", { error });
        return error instanceof CoreError && error.kind === "WrongRecoveryKey"
          ? "That recovery key is not right. Check it and try again."
          : "The recovery key could not be checked. The log holds the details.";
      }}
      onCancel={onClose}
    />
  );
}
