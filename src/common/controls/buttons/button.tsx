import type { ComponentPropsWithRef, ReactNode, Ref } from "react";
import { classNames } from "../class-names.ts";
import styles from "./button.module.css";

export type ButtonKind = "Primary" | "Danger" | "Success" | "Secondary" | "Row";

const KIND_CLASSES: Record<ButtonKind, string | undefined> = {
  Primary: styles.primary,
  Danger: styles.danger,
  Success: styles.success,
  Secondary: styles.secondary,
  Row: styles.row,
};

/** What a button that opens a menu says of it; nothing for a button that opens none. */
export const menuStateOf = (expanded: boolean | undefined) =>
  expanded === undefined ? {} : ({ "aria-haspopup": "menu", "aria-expanded": expanded } as const);

interface ButtonProps extends ComponentPropsWithRef<"button"> {
  readonly kind: ButtonKind;
  readonly size?: "Regular" | "Large" | undefined;
  readonly type: "button" | "submit";
  /** Replaces the visible words for assistive technology. */
  readonly label?: string | undefined;
  /** Given, the button opens a menu, and this says whether it is open. */
  readonly expanded?: boolean | undefined;
}

export function Button({ kind, size = "Regular", label, expanded, className, ...others }: ButtonProps) {
  return (
    <button
      aria-label={label}
      {...menuStateOf(expanded)}
      {...others}
      className={classNames(styles.button, KIND_CLASSES[kind], size === "Large" && styles.large, className)}
    />
  );
}

/** One button of a dialogue's foot. */
export interface DialogButton {
  readonly label: string;
  readonly kind: ButtonKind;
  readonly type: "button" | "submit";
  readonly disabled?: boolean | undefined;
  readonly onClick?: (() => void) | undefined;
}

interface DialogButtonColumnsProps {
  readonly first: DialogButton;
  readonly second: DialogButton;
  readonly secondRef?: Ref<HTMLButtonElement> | undefined;
  readonly className?: string | undefined;
}

/** A dialogue's foot: two buttons of equal width. */
export function DialogButtonColumns({ first, second, secondRef, className }: DialogButtonColumnsProps): ReactNode {
  return (
    <div className={classNames(styles.columns, className)}>
      <Button
        kind={first.kind}
        size="Large"
        type={first.type}
        disabled={first.disabled}
        onClick={() => first.onClick?.()}
      >
        {first.label}
      </Button>
      <Button
        ref={secondRef}
        kind={second.kind}
        size="Large"
        type={second.type}
        disabled={second.disabled}
        onClick={() => second.onClick?.()}
      >
        {second.label}
      </Button>
    </div>
  );
}
