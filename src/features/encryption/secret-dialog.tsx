import { useId, useRef, useState } from "react";
import type { ButtonKind } from "../../common/controls/buttons/button.tsx";
import { FieldDialog } from "../../common/controls/dialogs/field-dialog.tsx";
import { useAttempt } from "../../common/controls/dialogs/use-attempt.ts";
import { TextField } from "../../common/controls/fields/text-field.tsx";

interface SecretDialogProps {
  readonly title: string;
  readonly text: string;
  readonly shape: "Question" | "Form";
  readonly field: {
    readonly label: string;
    readonly kind: "Code" | "Password";
    readonly autoComplete: string;
  };
  readonly confirm: { readonly label: string; readonly kind: ButtonKind };
  /** Shown while the secret is checked. */
  readonly checkingLine: string;
  readonly check: (secret: string) => Promise<void>;
  /** What to tell the reader of a failed check, if anything: the dialogue may have gone by then. */
  readonly failed: (error: unknown, isGone: boolean) => string;
  readonly onCancel: () => void;
}

/** Asks for a password or a key until it is right. Whoever opened it closes it; that doesn't call a check back. */
export function SecretDialog({
  title,
  text,
  shape,
  field,
  confirm,
  checkingLine,
  check,
  failed,
  onCancel,
}: SecretDialogProps) {
  const [typed, setTyped] = useState("");
  const { busy: checking, problem, attempt } = useAttempt();
  const input = useRef<HTMLInputElement>(null);
  const fieldId = useId();
  const problemOf = (error: unknown, isGone: boolean): string => {
    const text = failed(error, isGone);
    return isGone && text !== "" ? `${title}: ${text}` : text;
  };

  return (
    <FieldDialog
      title={title}
      text={text}
      width="Regular"
      shape={shape}
      label={{ fieldId, text: field.label }}
      field={input}
      status={checking ? checkingLine : undefined}
      problem={problem}
      secondary={{ label: "Cancel", kind: "Secondary", onClick: onCancel }}
      primary={{
        ...confirm,
        disabled: checking || typed === "",
        onClick: () => void attempt(() => check(typed), problemOf),
      }}
      onClose={onCancel}
      onBackdrop={onCancel}
    >
      <TextField
        ref={input}
        id={fieldId}
        kind={field.kind}
        value={typed}
        autoComplete={field.autoComplete}
        disabled={checking}
        onChange={setTyped}
      />
    </FieldDialog>
  );
}
