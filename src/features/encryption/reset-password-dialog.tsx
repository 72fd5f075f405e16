/*
 * Passes the typed password to the core through SecretDialog, and gives the recovery key that
 * comes back to onFinished. A failure takes the other path: `failed` turns the error into the
 * words that the dialogue shows, and the reader can try again. The dialogue doesn't close itself;
 * its caller takes it away in onFinished or onCancel.
 */
import type { Core } from "../../common/core/core.ts";
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { resetProblemOf, WRONG_PASSWORD_PROBLEM } from "./reset-problems.ts";
import { SecretDialog } from "./secret-dialog.tsx";

const logger = new Logger("features/encryption/reset-password-dialog");

interface ResetPasswordDialogProps {
  readonly core: Core;
  readonly onFinished: (recoveryKey: string) => void;
  readonly onCancel: () => void;
}

/** Confirms an identity reset with the account's password. */
export function ResetPasswordDialog({ core, onFinished, onCancel }: ResetPasswordDialogProps) {
  return (
    <SecretDialog
      title="Confirm with your password"
      text="Enter your account password to finish resetting your identity."
      shape="Question"
      field={{ label: "Password", kind: "Password", autoComplete: "current-password" }}
      confirm={{ label: "Reset identity", kind: "Danger" }}
      checkingLine="Resetting your identity..."
      check={async (password) => onFinished(await core.finishIdentityReset(password))}
      failed={(error, isGone) => {
        // Logged before the isGone test, so a failure that comes after the dialogue went still
        // leaves a trace.
        logger.warn("the identity reset was not finished", { error });
        // That is what a cancel is for.
        if (isGone) return "";
        const isWrong = error instanceof CoreError && error.kind === "WrongPassword";
        return isWrong ? WRONG_PASSWORD_PROBLEM : resetProblemOf(error);
      }}
      onCancel={onCancel}
    />
  );
}
