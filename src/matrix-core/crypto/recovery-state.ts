import type {
  EncryptionNotice,
  RecoveryRefusal,
  RecoveryStatus,
  RecoveryStep,
} from "../../shared/core-port/encryption.ts";

/** What is known of the account's encryption, here and on the homeserver. */
export interface IdentityFacts {
  /** The account has a cryptographic identity. */
  readonly hasIdentity: boolean;
  /** It has one, or the homeserver may take one. */
  readonly offersIdentity: boolean;
  /** The homeserver takes a first identity only with the reader's approval. */
  readonly wantsApproval: boolean;
  /** Its private keys are on this device. */
  readonly holdsIdentity: boolean;
  /** The identity has signed this device. */
  readonly isVerified: boolean;
  /** What a recovery key opens: nothing, as there is none; every secret; or not all of them. */
  readonly recoveryKey: "None" | "Opens" | "Lacks";
  /**
   * The homeserver's key backup: none, or none that its reader still wants; in use by this device; or one whose key is not
   * here. Apart is one that only a key of its own opens, which its reader may have from an earlier client. Some offer no backup.
   */
  readonly backup: "None" | "Used" | "Locked" | "Apart" | "NotOffered";
  /** Another device of the reader's is verified and so holds the keys. */
  readonly hasOtherDevice: boolean;
}

export function recoveryStatusOf(facts: IdentityFacts | undefined): RecoveryStatus {
  if (!facts) return "Unknown";
  const { recoveryKey, hasIdentity, offersIdentity, backup } = facts;
  if (!offersIdentity && backup === "NotOffered") return "NotOffered";
  if (recoveryKey === "None" || needsBackupKey(facts)) return "Disabled";
  // A recovery key that does not open everything is worth as much as none to a device that can make a new one.
  if (recoveryKey === "Lacks") return refusalOf(facts) ? "Incomplete" : "Disabled";
  if (lacksKeys(facts)) return "Incomplete";
  if (hasIdentity !== offersIdentity || backup === "None") return "Disabled";
  return backup === "NotOffered" ? "WithoutBackup" : "Enabled";
}

/** Keys of the account's are somewhere, but not here. */
const lacksKeys = (facts: IdentityFacts): boolean => lacksIdentity(facts) || facts.backup === "Locked";
const lacksIdentity = ({ hasIdentity, holdsIdentity }: IdentityFacts): boolean => hasIdentity && !holdsIdentity;

/** Another device of the reader's can hand over what this one lacks: it does so to verified ones. */
export const canAskForKeys = (facts: IdentityFacts): boolean =>
  facts.isVerified && facts.hasOtherDevice && (lacksKeys(facts) || facts.backup === "Apart");

/** No other device of the reader's can verify this one: what is left is the recovery key, or a reset. */
export const isAlone = ({ hasIdentity, isVerified, hasOtherDevice }: IdentityFacts): boolean =>
  hasIdentity && !isVerified && !hasOtherDevice;

/** Nothing but the key backup's own key gets the reader further. Whoever has lost it goes on without that backup. */
export const needsBackupKey = (facts: IdentityFacts): boolean =>
  facts.backup === "Apart" && !(lacksIdentity(facts) && (facts.recoveryKey === "Opens" || facts.hasOtherDevice));

/** Why recovery can't be set up now; nothing when it can. */
export function refusalOf(facts: IdentityFacts): RecoveryRefusal | undefined {
  if (needsBackupKey(facts)) return "RecoveryKey";
  if (!facts.hasIdentity && facts.wantsApproval) return "ResetIdentity";
  if (!lacksKeys(facts)) return undefined;
  if (facts.recoveryKey === "Opens") return "RecoveryKey";
  if (facts.hasOtherDevice) return "OtherDevice";
  // A backup that nobody can open any more is simply replaced; an identity is replaced only when the reader says so.
  return lacksIdentity(facts) ? "ResetIdentity" : undefined;
}

/** `hasPassed` is what an earlier check had found, for the time until the next one. */
export function recoveryStepOf(facts: IdentityFacts | undefined, hasPassed: boolean): RecoveryStep {
  const status = recoveryStatusOf(facts);
  if (!facts || status === "Unknown") return { kind: hasPassed ? "Passed" : "Checking" };
  if (status !== "Disabled") return { kind: "Passed" };
  const refusal = refusalOf(facts);
  return refusal ? { kind: "SetUp", refusal } : { kind: "SetUp" };
}

/** What the notice says of the keys: how the reader gets at them, when they are not here. */
export function recoveryNoticeOf(facts: IdentityFacts | undefined): EncryptionNotice["recovery"] {
  if (!facts || recoveryStatusOf(facts) !== "Incomplete") return undefined;
  if (facts.recoveryKey === "Opens") return "EnterKey";
  return facts.hasOtherDevice ? undefined : "ResetIdentity";
}
