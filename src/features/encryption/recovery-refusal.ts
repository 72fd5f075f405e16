import { CoreError } from "../../shared/core-error.ts";
import type { RecoveryRefusal } from "../../shared/core-port/encryption.ts";

const REFUSALS: Readonly<Record<string, RecoveryRefusal>> = {
  BackupExists: "RecoveryKey",
  BackupKeyElsewhere: "OtherDevice",
  IdentityUnreachable: "ResetIdentity",
};

const SENTENCES: Readonly<Record<RecoveryRefusal, string>> = {
  RecoveryKey: "This account already has a key backup. Enter its recovery key to use it on this device.",
  OtherDevice:
    "This account already has a key backup, and another of your devices holds its key. Verify this device with it to use the backup here.",
  ResetIdentity:
    "No other device and no recovery key hold your encryption keys. Reset your identity to set up recovery.",
};

/** Why recovery could not be set up, when there is something else that the reader can do; the step tells it too. */
export function refusalOf(error: unknown): RecoveryRefusal | undefined {
  return error instanceof CoreError && Object.hasOwn(REFUSALS, error.kind) ? REFUSALS[error.kind] : undefined;
}

export const refusalSentenceOf = (refusal: RecoveryRefusal): string => SENTENCES[refusal];
