/*
 * Puts the people picker into a dialogue with a title and room for further content below. It makes
 * the search field's ref itself, as the overlay needs it for the first focus and the picker
 * attaches it to the input.
 */
import { type ReactNode, useRef } from "react";
import { DialogHead } from "../../../common/controls/dialogs/dialog-head.tsx";
import { DialogOverlay } from "../../../common/controls/dialogs/dialog-overlay.tsx";
import { PeoplePicker, type PeoplePickerProps } from "./people-picker.tsx";
import styles from "./picker-dialog.module.css";

/**
 * Callers give the picker's props directly but not searchRef, which the dialogue owns.
 */
interface PickerDialogProps extends Omit<PeoplePickerProps, "searchRef"> {
  readonly title: string;
  /** What the dialogue has under the picker. */
  readonly children?: ReactNode;
  readonly onClose: () => void;
}

/** A dialogue that picks people. */
export function PickerDialog({ title, children, onClose, ...picker }: PickerDialogProps) {
  // Both uses must share this one ref, or the dialogue would open without the focus in the words.
  const words = useRef<HTMLInputElement>(null);
  return (
    <DialogOverlay label={title} initialFocus={words} onClose={onClose} onBackdrop={onClose}>
      <div className={styles.card}>
        <DialogHead title={title} onClose={onClose} />
        <PeoplePicker {...picker} searchRef={words} />
        {children}
      </div>
    </DialogOverlay>
  );
}
