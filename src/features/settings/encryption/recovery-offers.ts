import type { EncryptionNotice, RecoveryStatus } from "../../../shared/core-port/encryption.ts";
import { VERIFY_WITH_DEVICE } from "../../encryption/verification-look.ts";

/** What the reader can do about the recovery of their keys. */
export type RecoveryAction = "EnterKey" | "Verify" | "ResetIdentity" | "ChangeKey";

export const RECOVERY_BUTTONS: Readonly<Record<RecoveryAction, string>> = {
  EnterKey: "Enter recovery key",
  Verify: VERIFY_WITH_DEVICE,
  ResetIdentity: "Reset identity",
  ChangeKey: "Change recovery key",
};

type Status = RecoveryStatus | undefined;
type Notice = EncryptionNotice | undefined;

const ONLY_HERE =
  "Your homeserver keeps no backup of the keys to your encrypted messages: this device can read them until you sign out.";

/** Where recovery stands; nothing while it is off. */
export function recoveryStatusSentence(status: Status, notice: Notice): string | undefined {
  switch (status) {
    case "Disabled":
      return undefined;
    case "Enabled":
      return "Recovery is set up. Your keys are backed up and locked with your recovery key.";
    case "WithoutBackup":
      return `Your recovery key verifies a new device. ${ONLY_HERE}`;
    case "NotOffered":
      return ONLY_HERE;
    case "Incomplete":
      return notice?.recovery === "ResetIdentity"
        ? "This device does not have your keys, and no recovery key or other device holds them. Reset your identity to set up recovery again."
        : "This device does not have your keys yet. Enter your recovery key to read your encrypted message history.";
    default:
      return "Checking recovery with the homeserver.";
  }
}

/** What fits best comes first. */
export function offeredRecoveryActions(status: Status, notice: Notice): readonly RecoveryAction[] {
  if (status === "Enabled" || status === "WithoutBackup") return ["ChangeKey"];
  if (status !== "Incomplete") return [];
  if (notice?.recovery === "ResetIdentity") return ["ResetIdentity"];
  // Nobody but the reader knows that the recovery key is lost. Without it and another device there is no other way on.
  return notice?.verification?.kind === "Unverified"
    ? ["EnterKey", "Verify", "ResetIdentity"]
    : ["EnterKey", "ResetIdentity"];
}
