/*
 * Confirms the sign-out of another device by asking for the account's password. The secret dialog
 * holds the field and calls back with what was typed; this component passes it to the device store
 * and turns a failure into words. It is used when the homeserver wants the password here and not
 * on a web page.
 */
import { useOwnClose } from "../../../common/controls/dialogs/use-own-close.ts";
import { nameInSentence } from "../../../common/controls/name-in-sentence.ts";
import type { DeviceListStore } from "../../../common/core/encryption/device-list-store.ts";
import { CoreError } from "../../../shared/core-error.ts";
import type { OwnDevice } from "../../../shared/core-port/encryption.ts";
import { Logger } from "../../../shared/log.ts";
import { WRONG_PASSWORD_PROBLEM } from "../../encryption/reset-problems.ts";
import { SecretDialog } from "../../encryption/secret-dialog.tsx";
import { deviceTitle } from "./device-words.ts";

const logger = new Logger("features/settings/devices/sign-out-device-dialog");

interface SignOutDeviceDialogProps {
  readonly device: OwnDevice;
  readonly devices: DeviceListStore;
  readonly onClose: () => void;
}

/** Signs another device out with the account's password. */
export function SignOutDeviceDialog({ device, devices, onClose }: SignOutDeviceDialogProps) {
  const close = useOwnClose(onClose);
  return (
    <SecretDialog
      title={`Sign out ${nameInSentence(deviceTitle(device))}`}
      text="That device loses access to your account and its encrypted messages. Enter your password to confirm."
      shape="Question"
      field={{ label: "Password", kind: "Password", autoComplete: "current-password" }}
      confirm={{ label: "Sign out", kind: "Danger" }}
      checkingLine="Signing the device out..."
      check={async (password) => {
        // The wait matters: closing comes after the store has succeeded, and a rejection leaves
        // the dialog open for the failure line.
        await devices.signOut(device.id, password);
        close();
      }}
      failed={(error) => {
        logger.warn("the device could not be signed out", { error });
        // The error is of unknown type, so its class is checked before its kind is read. Only a
        // wrong password gets its own line; everything else refers to the log.
        return error instanceof CoreError && error.kind === "WrongPassword"
          ? WRONG_PASSWORD_PROBLEM
          : "The device could not be signed out. The log holds the details.";
      }}
      onCancel={close}
    />
  );
}
