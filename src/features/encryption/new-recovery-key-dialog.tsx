/*
 * Shows a recovery key in a read-only box, with one button that copies it and one by which the
 * reader confirms that it is saved. A copy attempt ends in a small state that becomes the dialog's
 * status or its problem line. Copying and confirming are independent: a failed copy leaves the key
 * on show and the confirming button usable.
 */
import { useId, useRef, useState } from "react";
import { FieldDialog } from "../../common/controls/dialogs/field-dialog.tsx";
import { ReadOnlyKeyBox } from "../../common/controls/fields/text-field.tsx";
import type { System } from "../../common/core/system.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/encryption/new-recovery-key-dialog");

const COPY_PROBLEM = "The key could not be copied. Select it and copy it by hand.";

interface NewRecoveryKeyDialogProps {
  readonly recoveryKey: string;
  readonly system: System;
  readonly onSaved: () => void;
}

/** Shows a new recovery key, the only time that anybody does. Only the reader's word that it is saved closes it. */
export function NewRecoveryKeyDialog({ recoveryKey, system, onSaved }: NewRecoveryKeyDialogProps) {
  // One value holds both outcomes, so the success and the problem line cannot stand together; a
  // second attempt replaces the result of the first.
  const [copying, setCopying] = useState<"None" | "Copied" | "Failed">("None");
  const box = useRef<HTMLTextAreaElement>(null);
  const id = useId();
  // Catches its own failure, so the button can drop the promise with void.
  const copy = async (): Promise<void> => {
    try {
      await system.copyText(recoveryKey);
      setCopying("Copied");
    } catch (error) {
      logger.warn("the recovery key could not be copied", { error });
      setCopying("Failed");
    }
  };
  return (
    <FieldDialog
      title="Save your recovery key"
      text="Keep it in a password manager or another safe place. You need it to read your encrypted messages on a new device. Talvero cannot show it again."
      width="Regular"
      shape="Form"
      label={{ fieldId: id, text: "Recovery key" }}
      field={box}
      status={copying === "Copied" ? "Copied to the clipboard." : undefined}
      problem={copying === "Failed" ? COPY_PROBLEM : undefined}
      secondary={{ label: "Copy", kind: "Secondary", onClick: () => void copy() }}
      primary={{ label: "I have saved it", kind: "Primary", onClick: onSaved }}
    >
      <ReadOnlyKeyBox ref={box} id={id} label="Recovery key" value={recoveryKey} />
    </FieldDialog>
  );
}
