/*
 * Asks for a device's new name in a dialog with one field and saves it through the device store.
 * The field holds the text as typed, and a trimmed copy is what gets checked and sent. Saving goes
 * through a shared attempt helper, which supplies the busy flag and the problem line; success
 * closes the dialog, failure is put into words.
 */
import { useId, useRef, useState } from "react";
import { FieldDialog } from "../../../common/controls/dialogs/field-dialog.tsx";
import { useAttempt } from "../../../common/controls/dialogs/use-attempt.ts";
import { useOwnClose } from "../../../common/controls/dialogs/use-own-close.ts";
import { TextField } from "../../../common/controls/fields/text-field.tsx";
import { nameInSentence } from "../../../common/controls/name-in-sentence.ts";
import { type ProblemLines, problemLineOf, withReason } from "../../../common/controls/problem-lines.ts";
import type { DeviceListStore } from "../../../common/core/encryption/device-list-store.ts";
import type { OwnDevice } from "../../../shared/core-port/encryption.ts";
import { Logger } from "../../../shared/log.ts";
import { deviceTitle } from "./device-words.ts";

const logger = new Logger("features/settings/devices/rename-device-dialog");

const PROBLEM = "The name could not be saved";
/** Homeservers have limits of their own for names, and say them. */
const REFUSALS: ProblemLines = { Refused: withReason(PROBLEM), Forbidden: withReason(PROBLEM) };

interface RenameDeviceDialogProps {
  readonly device: OwnDevice;
  readonly devices: DeviceListStore;
  readonly onClose: () => void;
}

/** Gives a device another name. */
export function RenameDeviceDialog({ device, devices, onClose }: RenameDeviceDialogProps) {
  // Starts from the device's own name and not from its title, so a nameless device opens with an
  // empty field instead of its id. Later changes to the device don't overwrite what is being
  // typed.
  const [typed, setTyped] = useState(device.name ?? "");
  const { busy: saving, problem, attempt } = useAttempt();
  const input = useRef<HTMLInputElement>(null);
  const fieldId = useId();
  const close = useOwnClose(onClose);
  // "  Work laptop " is sent as "Work laptop", and blanks alone count as empty, which disables
  // saving.
  const name = typed.trim();

  const save = async (): Promise<void> => {
    await devices.rename(device.id, name);
    // Reached only when the rename resolves; a rejection skips it, so the dialog doesn't close on
    // a failed save.
    close();
  };
  const failed = (error: unknown, isGone: boolean): string => {
    logger.warn("the device's name could not be saved", { error });
    // Errors without a line of their own among the refusals get the general sentence, which points
    // to the log.
    const text = problemLineOf(REFUSALS, error) ?? `${PROBLEM}. The log holds the details.`;
    // Without the dialog around it the sentence wouldn't tell which device it is about, so the
    // title goes in front.
    return isGone ? `${nameInSentence(deviceTitle(device))}: ${text}` : text;
  };

  return (
    <FieldDialog
      title="Rename device"
      text="Everyone you share encrypted rooms with can see this name."
      width="Narrow"
      shape="Form"
      label={{ fieldId, text: "Device Name" }}
      field={input}
      status={saving ? "Saving the name..." : undefined}
      problem={problem}
      secondary={{ label: "Cancel", kind: "Secondary", onClick: close }}
      primary={{
        label: "Save",
        kind: "Primary",
        disabled: saving || name === "",
        onClick: () => void attempt(save, failed),
      }}
      onClose={close}
      onBackdrop={close}
    >
      <TextField
        ref={input}
        id={fieldId}
        kind="Text"
        value={typed}
        autoComplete="off"
        disabled={saving}
        onChange={setTyped}
      />
    </FieldDialog>
  );
}
