import { useId, useRef, useState } from "react";
import { FieldDialog } from "../../common/controls/dialogs/field-dialog.tsx";
import { TextField } from "../../common/controls/fields/text-field.tsx";
import type { Core } from "../../common/core/core.ts";
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/encryption/enter-recovery-key-dialog");

const problemOf = (error: unknown): string =>
  error instanceof CoreError && error.kind === "WrongRecoveryKey"
    ? "That recovery key is not right. Check it and try again."
    : "The recovery key could not be checked. The log holds the details.";

interface EnterRecoveryKeyDialogProps {
  readonly core: Core;
  readonly onClose: () => void;
}

/** Takes the recovery key. Closing the dialogue doesn't call a check back. */
export function EnterRecoveryKeyDialog({ core, onClose }: EnterRecoveryKeyDialogProps) {
  const [text, setText] = useState("");
  const [checking, setChecking] = useState(false);
  const [problem, setProblem] = useState<string>();
  const field = useRef<HTMLInputElement>(null);
  const fieldId = useId();
  const recoveryKey = text.trim();

  const check = async (): Promise<void> => {
    setChecking(true);
    setProblem(undefined);
    try {
      await core.recover(recoveryKey);
      onClose();
    } catch (error) {
      logger.warn("the recovery key was not taken", { error });
      setProblem(problemOf(error));
      // Together with the problem, which the field can only then be focused for.
      setChecking(false);
    }
  };

  return (
    <FieldDialog
      title="Enter your recovery key"
      text="The recovery key verifies this device and unlocks your encrypted message history."
      width="Regular"
      shape="Form"
      label={{ fieldId, text: "Recovery Key" }}
      field={field}
      status={checking ? "Checking the key..." : undefined}
      problem={problem}
      secondary={{ label: "Cancel", kind: "Secondary", onClick: onClose }}
      primary={{
        label: "Continue",
        kind: "Primary",
        disabled: checking || recoveryKey === "",
        onClick: () => void check(),
      }}
      onClose={onClose}
      onBackdrop={onClose}
    >
      <TextField
        ref={field}
        id={fieldId}
        kind="Code"
        value={text}
        autoComplete="off"
        disabled={checking}
        onChange={setText}
      />
    </FieldDialog>
  );
}
