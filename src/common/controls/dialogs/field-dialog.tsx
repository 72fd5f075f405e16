import { type ReactNode, type RefObject, useEffect, useId } from "react";
import { type DialogButton, DialogButtonColumns } from "../buttons/button.tsx";
import { classNames } from "../class-names.ts";
import { DialogOverlay } from "./dialog-overlay.tsx";
import styles from "./field-dialog.module.css";

interface FieldDialogProps {
  readonly title: string;
  readonly text?: string | undefined;
  readonly width: "Narrow" | "Regular";
  /** A question keeps its sentence nearer to the title. */
  readonly shape: "Question" | "Form";
  readonly label?: { readonly fieldId: string; readonly text: string } | undefined;
  readonly children?: ReactNode;
  /** Takes the first focus, and the focus again with every new problem. */
  readonly field?: RefObject<HTMLInputElement | HTMLTextAreaElement | null> | undefined;
  readonly status?: string | undefined;
  readonly problem?: string | undefined;
  readonly secondary: Omit<DialogButton, "type">;
  readonly primary: Omit<DialogButton, "type" | "onClick"> & { readonly onClick: () => void };
  readonly onClose?: (() => void) | undefined;
  readonly onBackdrop?: (() => void) | undefined;
}

/** The frame of every small form with one field. What it says and whether it is busy is its owner's. */
export function FieldDialog({
  title,
  text,
  width,
  shape,
  label,
  children,
  field,
  status,
  problem,
  secondary,
  primary,
  onClose,
  onBackdrop,
}: FieldDialogProps) {
  const textId = useId();
  useEffect(() => {
    if (!problem) return;
    field?.current?.focus();
    field?.current?.select();
  }, [problem, field]);

  return (
    <DialogOverlay
      label={title}
      describedBy={text && textId}
      initialFocus={field}
      onClose={onClose}
      onBackdrop={onBackdrop}
    >
      <form
        className={classNames(styles.card, width === "Narrow" && styles.narrow)}
        noValidate
        onSubmit={(event) => {
          event.preventDefault();
          // React hands it on to a form from which the dialogue was opened.
          event.stopPropagation();
          if (!primary.disabled) primary.onClick();
        }}
      >
        <h2 className={styles.title}>{title}</h2>
        {text && (
          <p id={textId} className={classNames(styles.text, shape === "Question" && styles.question)}>
            {text}
          </p>
        )}
        {label && (
          <label htmlFor={label.fieldId} className={styles.label}>
            {label.text}
          </label>
        )}
        {children}
        {/* Always there: words that come together with their region may not be read out. */}
        <div role="status">{status && <p className={styles.status}>{status}</p>}</div>
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
        <DialogButtonColumns
          first={{ ...secondary, type: "button" }}
          second={{ label: primary.label, kind: primary.kind, disabled: primary.disabled, type: "submit" }}
        />
      </form>
    </DialogOverlay>
  );
}
