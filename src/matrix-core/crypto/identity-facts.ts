import { record, text } from "../matrix-event.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Database } from "../storage/database.ts";
import { keptValue } from "../storage/kept-values.ts";
import type { RoomStore } from "../storage/room-store.ts";
import type { IdentityFacts } from "./recovery-state.ts";
import type { SdkCrypto } from "./sdk-crypto.ts";

const SECRETS = [
  "m.cross_signing.master",
  "m.cross_signing.self_signing",
  "m.cross_signing.user_signing",
  "m.megolm_backup.v1",
] as const;

/**
 * Kept from the moment that a new identity is taken until its recovery is set up: the recovery key on the homeserver
 * opens the old one.
 */
export const OUTDATED_RECOVERY = "crypto/outdated-recovery";

/** Kept once the homeserver wanted the reader's own approval for the account's first identity. */
export const WANTS_APPROVAL = "crypto/wants-approval";

/** Asks the encryption layer and the homeserver how the account's encryption stands. Fails without a network. */
export async function readIdentityFacts(
  crypto: SdkCrypto,
  { homeserver, own, rooms, userId, deviceId }: SessionContext,
): Promise<IdentityFacts> {
  const [hasIdentity, serverBackup] = await Promise.all([
    crypto.userHasCrossSigningKeys(userId, true),
    homeserver.keyBackup().catch((error: unknown) => {
      if (error instanceof HomeserverError && error.kind === "NotFound") return undefined;
      throw error;
    }),
  ]);
  const [held, activeBackup, devices] = await Promise.all([
    crypto.olmMachine.crossSigningStatus(),
    activeBackupOf(crypto, serverBackup?.version),
    verifiedDevices(crypto, userId),
  ]);
  return {
    hasIdentity,
    wantsApproval: keptValue(own, WANTS_APPROVAL) === true,
    holdsIdentity: held.hasMaster && held.hasSelfSigning && held.hasUserSigning,
    isVerified: devices.has(deviceId),
    recoveryKey: whatRecoveryOpens(own, rooms),
    backup: !serverBackup?.version ? "None" : serverBackup.version === activeBackup ? "Used" : "Locked",
    hasOtherDevice: [...devices].some((device) => device !== deviceId),
  };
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

function whatRecoveryOpens(own: Database, rooms: RoomStore): IdentityFacts["recoveryKey"] {
  const id = recoveryKeyId(rooms);
  if (id === undefined || !rooms.accountData(0, `m.secret_storage.key.${id}`)?.algorithm) return "None";
  if (keptValue(own, OUTDATED_RECOVERY)) return "Lacks";
  const opens = (secret: string): boolean => record(rooms.accountData(0, secret)?.encrypted)?.[id] !== undefined;
  return SECRETS.every(opens) ? "Opens" : "Lacks";
}
