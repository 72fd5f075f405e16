import { present } from "../../shared/core-port/present.ts";
import { type Content, record, text } from "../matrix-event.ts";
import type { Homeserver } from "../session/homeserver.ts";
import { whereNotOffered, whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Database } from "../storage/database.ts";
import { keptValue } from "../storage/kept-values.ts";
import type { RoomStore } from "../storage/room-store.ts";
import type { IdentityFacts } from "./recovery-state.ts";
import type { SdkCrypto } from "./sdk-crypto.ts";
import { forgetUntakenKey, isKeyLost } from "./unsaved-key.ts";

const IDENTITY_SECRETS = ["m.cross_signing.master", "m.cross_signing.self_signing", "m.cross_signing.user_signing"];
const BACKUP_SECRET = "m.megolm_backup.v1";

/**
 * Kept from the moment that a new identity is taken until its recovery is set up: the recovery key on the homeserver
 * opens the old one.
 */
export const OUTDATED_RECOVERY = "crypto/outdated-recovery";

/** Kept once the homeserver wanted the reader's own approval for the account's first identity. */
export const WANTS_APPROVAL = "crypto/wants-approval";

/** Kept once the homeserver turned out to keep no identities. */
export const NO_IDENTITIES = "crypto/no-identities";

/** Kept of a key backup that isn't what the account's data make of it. */
export const BACKUP_VERDICT = "crypto/backup-verdict";

export interface BackupVerdict {
  readonly version: string;
  /** The recovery key turned out not to open it, or its reader goes on without it. */
  readonly state: "Apart" | "Locked";
}

/** Asks the encryption layer and the homeserver how the account's encryption stands. Fails without a network. */
export async function readIdentityFacts(
  crypto: SdkCrypto,
  { homeserver, own, rooms, userId, deviceId }: SessionContext,
): Promise<IdentityFacts> {
  const [hasIdentity, newest] = await Promise.all([
    crypto.userHasCrossSigningKeys(userId, true),
    readBackup(homeserver),
    forgetUntakenKey(own, homeserver),
  ]);
  const [held, isUsed, devices] = await Promise.all([
    crypto.olmMachine.crossSigningStatus(),
    usesBackup(crypto, newest),
    verifiedDevices(crypto, userId),
  ]);
  const backup = isUsed ? "Used" : unusedBackup(own, rooms, newest);
  return {
    hasIdentity,
    offersIdentity: hasIdentity || keptValue(own, NO_IDENTITIES) !== true,
    wantsApproval: keptValue(own, WANTS_APPROVAL) === true,
    holdsIdentity: held.hasMaster && held.hasSelfSigning && held.hasUserSigning,
    isVerified: devices.has(deviceId),
    recoveryKey: whatRecoveryOpens(own, rooms, [
      ...(hasIdentity ? IDENTITY_SECRETS : []),
      ...(newest.isOffered && backup !== "Apart" ? [BACKUP_SECRET] : []),
    ]),
    backup,
    hasOtherDevice: [...devices].some((device) => device !== deviceId),
  };
}

interface ServerBackup {
  readonly isOffered: boolean;
  /** None while the account has no backup. */
  readonly version?: string;
  /** Its public key, and how its key is made from a passphrase where it was. */
  readonly about: Content;
}

/** The homeserver's newest key backup. */
export async function readBackup(homeserver: Homeserver): Promise<ServerBackup> {
  return homeserver
    .keyBackup()
    .then(({ version, auth_data }) =>
      present({ isOffered: true, version: text(version), about: record(auth_data) ?? {} }),
    )
    .catch(whereRefused(["NotFound"], () => ({ isOffered: true, about: {} })))
    .catch(whereNotOffered(() => ({ isOffered: false, about: {} })));
}

function unusedBackup(own: Database, rooms: RoomStore, { isOffered, version }: ServerBackup): IdentityFacts["backup"] {
  if (!isOffered) return "NotOffered";
  if (!version) return "None";
  const verdict = keptValue<BackupVerdict>(own, BACKUP_VERDICT);
  if (verdict?.version === version) return verdict.state;
  return record(rooms.accountData(0, BACKUP_SECRET)?.encrypted) ? "Locked" : "Apart";
}

/** Whether this device hands its keys to the backup and can read what is in it. */
export async function usesBackup(crypto: SdkCrypto, { version, about }: ServerBackup): Promise<boolean> {
  if (version === undefined) return false;
  // The library looks for the backup once, as it opens, and finds none without a network.
  if ((await crypto.getActiveSessionBackupVersion()) !== version) await crypto.checkKeyBackupAndEnable();
  if ((await crypto.getActiveSessionBackupVersion()) !== version) return false;
  // Also a backup whose key isn't here is used, where somebody signed it whom the reader trusts.
  const { decryptionKey } = await crypto.olmMachine.getBackupKeys();
  return decryptionKey?.megolmV1PublicKey.publicKeyBase64 === about.public_key;
}

/** The reader's devices that their identity has signed. */
export async function verifiedDevices(crypto: SdkCrypto, userId: string): Promise<ReadonlySet<string>> {
  const devices = (await crypto.getUserDeviceInfo([userId], true)).get(userId);
  const verified = new Set<string>();
  for (const device of devices?.keys() ?? []) {
    const status = await crypto.getDeviceVerificationStatus(userId, device);
    if (status?.signedByOwner) verified.add(device);
  }
  return verified;
}

/** The id of the recovery key in use, as the account's data name it. */
export function recoveryKeyId(rooms: RoomStore): string | undefined {
  return text(rooms.accountData(0, "m.secret_storage.default_key")?.key);
}

function whatRecoveryOpens(own: Database, rooms: RoomStore, secrets: readonly string[]): IdentityFacts["recoveryKey"] {
  const id = recoveryKeyId(rooms);
  if (id === undefined || !rooms.accountData(0, `m.secret_storage.key.${id}`)?.algorithm) return "None";
  if (keptValue(own, OUTDATED_RECOVERY) || isKeyLost(own, id)) return "Lacks";
  const opens = (secret: string): boolean => record(rooms.accountData(0, secret)?.encrypted)?.[id] !== undefined;
  return secrets.every(opens) ? "Opens" : "Lacks";
}
