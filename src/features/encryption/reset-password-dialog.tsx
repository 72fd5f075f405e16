import { useId, useRef, useState } from "react";
import { FieldDialog } from "../../common/controls/dialogs/field-dialog.tsx";
import { TextField } from "../../common/controls/fields/text-field.tsx";
import type { Core } from "../../common/core/core.ts";
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { resetProblemOf, WRONG_PASSWORD_PROBLEM } from "./reset-problems.ts";

const logger = new Logger("features/encryption/reset-password-dialog");

interface ResetPasswordDialogProps {
  readonly core: Core;
  readonly onFinished: (recoveryKey: string) => void;
  readonly onCancel: () => void;
}

/** Confirms an identity reset with the account's password. */
export function ResetPasswordDialog({ core, onFinished, onCancel }: ResetPasswordDialogProps) {
  const [password, setPassword] = useState("");
  const [finishing, setFinishing] = useState(false);
  const [problem, setProblem] = useState<string>();
  const field = useRef<HTMLInputElement>(null);
  const fieldId = useId();

  const finish = async (): Promise<void> => {
    setFinishing(true);
    setProblem(undefined);
    try {
      onFinished(await core.finishIdentityReset(password));
    } catch (error) {
      logger.warn("the identity reset was not finished", { error });
      const isWrong = error instanceof CoreError && error.kind === "WrongPassword";
      setProblem(isWrong ? WRONG_PASSWORD_PROBLEM : resetProblemOf(error));
      // Together with the problem, which the field can only then be focused for.
      setFinishing(false);
    }
  };

  return (
    <FieldDialog
      title="Confirm with your password"
      text="Enter your account password to finish resetting your identity."
      width="Regular"
      shape="Question"
      label={{ fieldId, text: "Password" }}
      field={field}
      status={finishing ? "Resetting your identity..." : undefined}
      problem={problem}
      secondary={{ label: "Cancel", kind: "Secondary", onClick: onCancel }}
      primary={{
        label: "Reset identity",
        kind: "Danger",
        disabled: finishing || password === "",
        onClick: () => void finish(),
      }}
      onClose={onCancel}
      onBackdrop={onCancel}
    >
      <TextField
        ref={field}
        id={fieldId}
        kind="Password"
        value={password}
        autoComplete="current-password"
        disabled={finishing}
        onChange={setPassword}
      />
    </FieldDialog>
  );
}
