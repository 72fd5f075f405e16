import type { ComponentPropsWithRef, Ref } from "react";
import { classNames } from "../class-names.ts";
import styles from "./field.module.css";

interface TextFieldProps extends Omit<ComponentPropsWithRef<"input">, "type" | "value" | "onChange" | "children"> {
  readonly kind: "Text" | "Password" | "Code";
  readonly value: string;
  /** Takes the whole new text at every change. */
  readonly onChange: (text: string) => void;
  readonly label?: string | undefined;
}

/** A text box of one line. It shows the text that its owner passes. */
export function TextField({ kind, onChange, label, className, ...others }: TextFieldProps) {
  return (
    <input
      aria-label={label}
      {...others}
      type={kind === "Password" ? "password" : "text"}
      spellCheck={false}
      onChange={(event) => onChange(event.target.value)}
      className={classNames(styles.field, kind === "Code" && styles.code, className)}
    />
  );
}

interface ReadOnlyKeyBoxProps {
  readonly id?: string | undefined;
  readonly label: string;
  readonly value: string;
  readonly ref?: Ref<HTMLTextAreaElement> | undefined;
}

/** Shows a key to select and copy. */
export function ReadOnlyKeyBox({ id, label, value, ref }: ReadOnlyKeyBoxProps) {
  return (
    <textarea
      id={id}
      ref={ref}
      aria-label={label}
      value={value}
      rows={2}
      readOnly
      spellCheck={false}
      className={classNames(styles.field, styles.code, styles.lines, styles.key)}
    />
  );
}

interface MultilineFieldProps {
  /** Bound to the label element that names the field. */
  readonly id: string;
  readonly value: string;
  readonly onChange: (text: string) => void;
  readonly maxLength?: number | undefined;
  readonly readOnly?: boolean | undefined;
  readonly className?: string | undefined;
}

/** A text box of several lines. */
export function MultilineField({ onChange, className, ...others }: MultilineFieldProps) {
  return (
    <textarea
      {...others}
      spellCheck={false}
      onChange={(event) => onChange(event.target.value)}
      className={classNames(styles.field, styles.lines, styles.text, className)}
    />
  );
}
