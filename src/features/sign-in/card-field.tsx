/*
 * Draws a labelled text field with an optional hint, and ties the three together by generated ids,
 * so that several fields can stand on one page.
 */
import { type ReactNode, type Ref, useId } from "react";
import { TextField } from "../../common/controls/fields/text-field.tsx";
import styles from "./card.module.css";

interface CardFieldProps {
  readonly label: string;
  readonly kind: "Text" | "Password";
  readonly value: string;
  readonly autoComplete: string;
  readonly onChange: (text: string) => void;
  readonly hint?: ReactNode;
  /** The id of what else is read out with the field. */
  readonly describedBy?: string | undefined;
  /**
   * Not named in the destructuring below, so it travels with the other properties to the text
   * field.
   */
  readonly ref?: Ref<HTMLInputElement>;
}

/** A field of a sign-in card under its label. */
export function CardField({ label, hint, describedBy, ...field }: CardFieldProps) {
  const id = useId();
  // Joins the description only when there is a hint: with describedBy "a" and a hint the field
  // gets both ids, and with neither the attribute is left out.
  const hintId = useId();
  return (
    <>
      <label htmlFor={id} className={styles.label}>
        {label}
      </label>
      <TextField
        id={id}
        aria-describedby={[describedBy, hint && hintId].filter(Boolean).join(" ") || undefined}
        autoCapitalize="none"
        {...field}
      />
      {hint && (
        <p id={hintId} className={styles.hint}>
          {hint}
        </p>
      )}
    </>
  );
}
