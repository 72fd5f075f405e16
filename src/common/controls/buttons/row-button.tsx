import type { ReactNode } from "react";
import { classNames } from "../class-names.ts";
import type { RovingItemProps } from "../focus/roving-focus.ts";
import { FOCUS_AWAY } from "./focus-away.ts";
import styles from "./row-button.module.css";

interface RowButtonProps {
  readonly children?: ReactNode;
  readonly id?: string | undefined;
  readonly selected: boolean;
  readonly onClick?: (() => void) | undefined;
  readonly className?: string | undefined;
  readonly label?: string | undefined;
  /** Given, the row is a check box for assistive technology. */
  readonly checked?: boolean | undefined;
  /** Says so to assistive technology only: the row keeps its focus, and what a press does is its owner's decision. */
  readonly disabled?: boolean | undefined;
  readonly keepsFocusAway?: boolean | undefined;
  /** The row lies on a floating card. */
  readonly inCard?: boolean | undefined;
  /** The list's keyboard selection lights the row, not the pointer. */
  readonly litBySelection?: boolean | undefined;
  readonly roving?: RovingItemProps | undefined;
}

/** A row of a list, as wide as the list. */
export function RowButton({
  children,
  id,
  selected,
  onClick,
  className,
  label,
  checked,
  disabled,
  keepsFocusAway = false,
  inCard = false,
  litBySelection = false,
  roving,
}: RowButtonProps) {
  const state =
    checked === undefined
      ? { "aria-current": selected ? ("page" as const) : undefined }
      : { role: "checkbox", "aria-checked": checked };
  return (
    <button
      type="button"
      id={id}
      aria-label={label}
      aria-disabled={disabled}
      {...state}
      {...(keepsFocusAway && FOCUS_AWAY)}
      {...roving}
      onClick={() => onClick?.()}
      className={classNames(
        styles.row,
        inCard && styles.inCard,
        !litBySelection && styles.litByPointer,
        selected && styles.selected,
        className,
      )}
    >
      {children}
    </button>
  );
}

interface LoadMoreButtonProps {
  readonly onClick: () => void;
  readonly disabled?: boolean | undefined;
  readonly inCard?: boolean | undefined;
}

/** Stands under the last row of a list while more can be read. */
export function LoadMoreButton({ onClick, disabled, inCard }: LoadMoreButtonProps) {
  return (
    <RowButton selected={false} onClick={onClick} disabled={disabled} inCard={inCard} className={styles.loadMore}>
      Load more
    </RowButton>
  );
}
