import type { BackupDecryptionKey, Device } from "@matrix-org/matrix-sdk-crypto-wasm";
import { present } from "../../shared/core-port/present.ts";
import { type Content, number, record, text } from "../matrix-event.ts";
import type { Questions } from "../session/homeserver.ts";
import { whereRefused, whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Database } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import type { RoomStore } from "../storage/room-store.ts";
import type { IdentityFacts } from "./recovery-state.ts";
import { BACKUP_SECRET, DEFAULT_KEY, descriptionOf, IDENTITY_SECRETS, SECRETS } from "./secret-storage.ts";
import { isKeyLost } from "./unsaved-key.ts";

/**
 * Kept from the moment that a new identity is taken until its recovery is set up, and of a recovery key that turned out not to
 * open the identity, its id: it opens an older one.
 */
export const OUTDATED_RECOVERY = "crypto/outdated-recovery";

/** Kept once the homeserver wanted the reader's own approval for the account's first identity. */
export const WANTS_APPROVAL = "crypto/wants-approval";

/** Kept once the homeserver turned out to keep no identities. */
export const NO_IDENTITIES = "crypto/no-identities";

/**
 * Kept of the backup's key that lies behind the recovery key, as it lies there, once it turned out to be that of another
 * backup.
 */
const OUTDATED_BACKUP_KEY = "crypto/outdated-backup-key";

/**
 * Kept once an earlier recovery key than the one in force was typed: both their ids. Whoever saves one ends those before it, so
 * nobody has the one in force as long as the other opens anything.
 */
const EARLIER_KEY = "crypto/earlier-recovery-key";

interface EarlierKey {
  readonly typed: string;
  readonly inForce: string;
}

/** Kept of the key backup that has this device's keys: its version. */
const BACKED_UP_TO = "crypto/backed-up-to";

/** Kept of a key backup that is as good as none. */
const BACKUP_VERDICT = "crypto/backup-verdict";

interface BackupVerdict {
  /** None where there was no backup. */
  readonly version?: string;
  /** Its reader goes on without it, or the homeserver took no other. */
  readonly state: "None" | "NotOffered";
}

/**
 * Has the encryption layer learn from the homeserver what `readIdentityFacts` tells; says whether the account has an identity.
 * Fails without a network.
 */
export async function learnIdentity(
  crypto: SdkCrypto,
  { own, userId }: Pick<SessionContext, "own" | "userId">,
): Promise<boolean> {
  const { UserId } = await import("@matrix-org/matrix-sdk-crypto-wasm");
  const { id, type, body } = crypto.olmMachine.queryKeysForUsers([new UserId(userId)]);
  const [answer] = await Promise.all([
    crypto.outgoingRequestProcessor.requestWithRetry("POST", "/_matrix/client/v3/keys/query", {}, body),
    turnToNewestBackup(crypto, own),
  ]);
  await crypto.olmMachine.markRequestAsSent(id, type, answer);
  return record(JSON.parse(answer).master_keys)?.[userId] !== undefined;
}

/**
 * Hands this device's keys to the newest key backup, where it may. The library keeps of each key that it is backed up, but not
 * in which backup: one that was begun while the app was closed would never get those that lay in the one before it.
 */
async function turnToNewestBackup(crypto: SdkCrypto, own: Database): Promise<void> {
  const found = await crypto.checkKeyBackupAndEnable();
  const version = await crypto.getActiveSessionBackupVersion();
  // Earlier versions kept nothing of it: theirs may lie in any.
  const before = keptValue<string>(own, BACKED_UP_TO) ?? "unknown";
  if (!found || version === null || version === before) return;
  await crypto.backupManager.enableOrSwitchKeyBackup(found.backupInfo, before);
  keepValue(own, BACKED_UP_TO, version);
}

/**
 * Tells how the account's encryption stands, as the encryption layer knows it. `isTold` is whether it has an identity where the
 * homeserver has just said so: the layer does only once no list of devices is on its way.
 */
export async function readIdentityFacts(
  crypto: SdkCrypto,
  context: SessionContext,
  isTold?: boolean,
): Promise<IdentityFacts> {
  const { own, rooms, userId, deviceId } = context;
  const [holdsIdentity, devices, backup] = await Promise.all([
    holdsOwnIdentity(crypto),
    verifiedDevices(crypto, userId),
    backupState(crypto, context),
  ]);
  // Whatever the homeserver says, one that is known here is there.
  const isKnown = holdsIdentity || devices.size > 0;
  const hasIdentity = isKnown || (isTold ?? (await hasOwnIdentity(crypto, userId)));
  return {
    hasIdentity,
    offersIdentity: hasIdentity || keptValue(own, NO_IDENTITIES) !== true,
    wantsApproval: keptValue(own, WANTS_APPROVAL) === true,
    holdsIdentity,
    isVerified: devices.has(deviceId),
    recoveryKey: whatRecoveryOpens(own, rooms, { hasIdentity, holdsIdentity, backup }),
    backup,
    // One that only stands in for the reader while they have none open can't be asked for anything.
    hasOtherDevice: [...devices].some(([id, { isDehydrated }]) => id !== deviceId && !isDehydrated),
  };
}

async function hasOwnIdentity({ olmMachine }: SdkCrypto, userId: string): Promise<boolean> {
  const { UserId } = await import("@matrix-org/matrix-sdk-crypto-wasm");
  return (await olmMachine.getIdentity(new UserId(userId))) !== undefined;
}

async function holdsOwnIdentity({ olmMachine }: SdkCrypto): Promise<boolean> {
  const { hasMaster, hasSelfSigning, hasUserSigning } = await olmMachine.crossSigningStatus();
  return hasMaster && hasSelfSigning && hasUserSigning;
}

interface ServerBackup {
  readonly isOffered: boolean;
  /** None while the account has no backup. */
  readonly version?: string;
  /** How many keys are in it, where that is told. */
  readonly count?: number;
  /** Its public key, and how its key is made from a passphrase where it was. */
  readonly about: Content;
}

const serverBackup = ({ version, count, auth_data }: Content): ServerBackup =>
  present({ isOffered: true, version: text(version), count: number(count), about: record(auth_data) ?? {} });

/** The homeserver's newest key backup, as far as the library knows. */
export async function newestBackup(crypto: SdkCrypto, homeserver: Questions): Promise<ServerBackup> {
  const known = await crypto.backupManager.getServerBackupInfo();
  if (known !== undefined) return serverBackup({ ...known });
  // It keeps to itself why it got no answer.
  const found = await askForBackup(homeserver);
  if (found.version !== undefined) await crypto.checkKeyBackupAndEnable();
  return found;
}

async function askForBackup(homeserver: Questions): Promise<ServerBackup> {
  return homeserver
    .keyBackup()
    .then(serverBackup)
    .catch(whereRefused(["NotFound"], () => ({ isOffered: true, about: {} })))
    .catch(whereRefusedForGood(() => ({ isOffered: false, about: {} })));
}

/** Keeps that the homeserver's newest key backup is as good as none. */
export async function judgeBackup(
  { own, homeserver }: Pick<SessionContext, "own" | "homeserver">,
  state: BackupVerdict["state"],
): Promise<void> {
  const { version } = await askForBackup(homeserver);
  if (version === undefined && state !== "NotOffered") return;
  const verdict: BackupVerdict = present({ version, state });
  keepValue(own, BACKUP_VERDICT, verdict);
}

/** How the homeserver's newest key backup stands to this device. */
async function backupState(
  crypto: SdkCrypto,
  { homeserver, own, rooms, userId, deviceId }: SessionContext,
): Promise<IdentityFacts["backup"]> {
  const newest = await newestBackup(crypto, homeserver);
  const { isOffered, version, count, about } = newest;
  if (!isOffered) return "NotOffered";
  // Also a backup whose key isn't here is active, where somebody signed it whom the reader trusts.
  const isActive = version !== undefined && (await crypto.getActiveSessionBackupVersion()) === version;
  const key = await heldKeyOf(crypto, newest);
  if (isActive && key) return "Used";
  const verdict = keptValue<BackupVerdict>(own, BACKUP_VERDICT);
  if (verdict && verdict.version === version) return verdict.state;
  if (version === undefined) return "None";
  if (opensBackup(own, rooms)) return "Locked";
  // Nobody ever got the key of one whose making broke off. Nothing lies in it but what this device wrote there, if it is its own.
  const isOwn = record(record(about.signatures)?.[userId])?.[`ed25519:${deviceId}`] !== undefined;
  return count === 0 || (isOwn && !key) ? "None" : "Apart";
}

/** The key that opens a backup, if it is on this device. */
export async function heldKeyOf(
  { olmMachine }: SdkCrypto,
  { about }: ServerBackup,
): Promise<BackupDecryptionKey | undefined> {
  const { decryptionKey } = await olmMachine.getBackupKeys();
  return decryptionKey?.megolmV1PublicKey.publicKeyBase64 === about.public_key ? decryptionKey : undefined;
}

/** The reader's devices that their identity has signed, by id. It waits so long for a list that is on its way. */
export async function verifiedDevices(
  { olmMachine }: SdkCrypto,
  userId: string,
  waitSeconds?: number,
): Promise<ReadonlyMap<string, Device>> {
  const { UserId } = await import("@matrix-org/matrix-sdk-crypto-wasm");
  const devices = (await olmMachine.getUserDevices(new UserId(userId), waitSeconds)).devices();
  const verified = devices.filter((device) => device.isCrossSignedByOwner());
  return new Map(verified.map((device) => [device.deviceId.toString(), device]));
}

/** The id of the recovery key in use, as the account's data name it. */
export function recoveryKeyId(rooms: RoomStore): string | undefined {
  return text(rooms.accountData(0, DEFAULT_KEY)?.key);
}

/** The ids of the recovery keys that still open something beside the one in use. */
export function earlierKeyIds(rooms: RoomStore): readonly string[] {
  const ids = SECRETS.flatMap((name) => Object.keys(record(rooms.accountData(0, name)?.encrypted) ?? {}));
  return [...new Set(ids)].filter((id) => id !== recoveryKeyId(rooms));
}

const isBehind = (rooms: RoomStore, secret: string, keyId: string | undefined): boolean =>
  keyId !== undefined && record(rooms.accountData(0, secret)?.encrypted)?.[keyId] !== undefined;

/** The backup's key as it lies behind the recovery key in use. */
function sealedBackupKey(rooms: RoomStore): string | undefined {
  const sealed = record(rooms.accountData(0, BACKUP_SECRET)?.encrypted)?.[recoveryKeyId(rooms) ?? ""];
  return sealed === undefined ? undefined : JSON.stringify(sealed);
}

/** Whether the recovery key in use opens the newest key backup, as far as anybody knows. */
function opensBackup(own: Database, rooms: RoomStore): boolean {
  const sealed = sealedBackupKey(rooms);
  return sealed !== undefined && sealed !== keptValue(own, OUTDATED_BACKUP_KEY);
}

/** Keeps whether it did. */
export function noteBackupOpened({ own, rooms }: Pick<SessionContext, "own" | "rooms">, isOpened: boolean): void {
  keepValue(own, OUTDATED_BACKUP_KEY, isOpened ? undefined : sealedBackupKey(rooms));
}

export const noteEarlierKey = (own: Database, key: EarlierKey): void => keepValue(own, EARLIER_KEY, key);

function isEarlierKeyUsed(own: Database, rooms: RoomStore): boolean {
  const key = keptValue<EarlierKey>(own, EARLIER_KEY);
  return key !== undefined && key.inForce === recoveryKeyId(rooms) && earlierKeyIds(rooms).includes(key.typed);
}

function whatRecoveryOpens(
  own: Database,
  rooms: RoomStore,
  { hasIdentity, holdsIdentity, backup }: Pick<IdentityFacts, "hasIdentity" | "holdsIdentity" | "backup">,
): IdentityFacts["recoveryKey"] {
  const id = recoveryKeyId(rooms);
  if (id === undefined || !rooms.accountData(0, descriptionOf(id))?.algorithm) return "None";
  if (isKeyLost(own, id) || isEarlierKeyUsed(own, rooms)) return "Lacks";
  const outdated = keptValue(own, OUTDATED_RECOVERY);
  const opensIdentity =
    outdated !== true && outdated !== id && IDENTITY_SECRETS.every((secret) => isBehind(rooms, secret, id));
  const isBackupBehind = opensBackup(own, rooms);
  // Whatever else it lacks, the reader is asked for a key that gives this device something.
  if ((hasIdentity && !holdsIdentity && opensIdentity) || (backup === "Locked" && isBackupBehind)) return "Opens";
  const isWhole = (!hasIdentity || opensIdentity) && (backup === "Apart" || backup === "NotOffered" || isBackupBehind);
  return isWhole ? "Opens" : "Lacks";
}
