import { present } from "../../shared/core-port/present.ts";
import { record, text } from "../matrix-event.ts";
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

/** Asks the encryption layer and the homeserver how the account's encryption stands. Fails without a network. */
export async function readIdentityFacts(
  crypto: SdkCrypto,
  { homeserver, own, rooms, userId, deviceId }: SessionContext,
): Promise<IdentityFacts> {
  const [hasIdentity, serverBackup] = await Promise.all([
    crypto.userHasCrossSigningKeys(userId, true),
    readBackup(homeserver),
    forgetUntakenKey(own, homeserver),
  ]);
  const [held, activeBackup, devices] = await Promise.all([
    crypto.olmMachine.crossSigningStatus(),
    activeBackupOf(crypto, serverBackup.version),
    verifiedDevices(crypto, userId),
  ]);
  return {
    hasIdentity,
    offersIdentity: hasIdentity || keptValue(own, NO_IDENTITIES) !== true,
    wantsApproval: keptValue(own, WANTS_APPROVAL) === true,
    holdsIdentity: held.hasMaster && held.hasSelfSigning && held.hasUserSigning,
    isVerified: devices.has(deviceId),
    recoveryKey: whatRecoveryOpens(own, rooms, [
      ...(hasIdentity ? IDENTITY_SECRETS : []),
      ...(serverBackup.isOffered ? [BACKUP_SECRET] : []),
    ]),
    backup: backupState(serverBackup, activeBackup),
    hasOtherDevice: [...devices].some((device) => device !== deviceId),
  };
}

interface ServerBackup {
  readonly isOffered: boolean;
  /** None while the account has no backup. */
  readonly version?: string;
}

/** The homeserver's newest key backup. */
export async function readBackup(homeserver: Homeserver): Promise<ServerBackup> {
  return homeserver
    .keyBackup()
    .then(({ version }) => present({ isOffered: true, version: text(version) }))
    .catch(whereRefused(["NotFound"], () => ({ isOffered: true })))
    .catch(whereNotOffered(() => ({ isOffered: false })));
}

function backupState({ isOffered, version }: ServerBackup, active: string | null): IdentityFacts["backup"] {
  if (!isOffered) return "NotOffered";
  if (!version) return "None";
  return version === active ? "Used" : "Locked";
}

/** The version of the key backup in use. */
async function activeBackupOf(crypto: SdkCrypto, newest: string | undefined): Promise<string | null> {
  const active = await crypto.getActiveSessionBackupVersion();
  if (newest === undefined || active === newest) return active;
  // The library looks for the backup once, as it opens, and finds none without a network.
  await crypto.checkKeyBackupAndEnable();
  return crypto.getActiveSessionBackupVersion();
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
