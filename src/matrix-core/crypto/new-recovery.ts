import { randomUUID } from "node:crypto";
import { Logger } from "../../shared/log.ts";
import { allEnded } from "../at-once.ts";
import { type HomeserverError, whereRefusedForGood } from "../session/homeserver-error.ts";
import { homeserverError, isRequestFailure } from "../session/request-failure.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { SessionContext } from "../session/session-context.ts";
import { askAgain } from "../session/wait-after.ts";
import { keepValue } from "../storage/kept-values.ts";
import {
  heldKeyOf,
  judgeBackup,
  learnIdentity,
  newestBackup,
  noteBackupOpened,
  OUTDATED_RECOVERY,
} from "./identity-facts.ts";
import type { IdentityFacts } from "./recovery-state.ts";
import {
  BACKUP_SECRET,
  describeKey,
  PATIENCE,
  putInForce,
  type RecoveryKey,
  SECRETS,
  sealedSecret,
  sealSecret,
} from "./secret-storage.ts";
import { keepUnsavedKey, loseUnsavedKey } from "./unsaved-key.ts";

const log = new Logger("matrix-core/crypto/new-recovery");

/** Begins a key backup. Where the homeserver takes none, the reader goes on without: they would never get any further. */
export async function beginBackup(crypto: SdkCrypto, context: SessionContext): Promise<void> {
  const begin = (): Promise<void> =>
    crypto.resetKeyBackup().catch((error: unknown) => {
      throw isRequestFailure(error) ? homeserverError(error) : error;
    });
  const goWithout = async (error: HomeserverError): Promise<void> => {
    log.warn("the homeserver takes no key backup", { error });
    await judgeBackup(context, "NotOffered");
  };
  // What lies behind the recovery key is the one before it, until this one's key does.
  noteBackupOpened(context, false);
  await askAgain(begin, { ...PATIENCE, closing: context.closing }).catch(whereRefusedForGood(goWithout));
}

async function heldBackupKey(crypto: SdkCrypto, { homeserver }: SessionContext): Promise<string | undefined> {
  return (await heldKeyOf(crypto, await newestBackup(crypto, homeserver)))?.toBase64();
}

/** Puts the key backup's key behind a recovery key, if this device has it. */
export async function sealBackupKey(crypto: SdkCrypto, context: SessionContext, key: RecoveryKey): Promise<void> {
  const [sealed, secret] = await Promise.all([sealedSecret(context, BACKUP_SECRET), heldBackupKey(crypto, context)]);
  if (secret !== undefined) await sealSecret(context, key, BACKUP_SECRET, secret, sealed);
}

/**
 * Makes a recovery key and puts the account's secrets behind it; gives the key for the reader to keep. `backup` is how the
 * homeserver's key backup stands. A new one begins where this device can't open that: whoever saved the recovery key would be
 * asked for another one.
 *
 * The new key is in force once it opens everything. The one before it opens what it did until the reader says that they have
 * the new one, and `retireKeys` ends that: the app can end at any step, and a homeserver refuse any.
 */
export async function newRecovery(
  crypto: SdkCrypto,
  context: SessionContext,
  backup: IdentityFacts["backup"],
): Promise<string> {
  const { own } = context;
  const { privateKey, encodedPrivateKey } = await crypto.createRecoveryKeyFromPassphrase();
  if (encodedPrivateKey === undefined) throw new Error("the recovery key has no written form");
  const key: RecoveryKey = { id: randomUUID(), key: privateKey };
  const needsBackup = backup !== "Used" && backup !== "NotOffered";
  const sealed = SECRETS.map((name) => sealedSecret(context, name));
  await allEnded([describeKey(context, key), needsBackup && beginBackup(crypto, context), ...sealed]);
  const { masterKey, self_signing_key, userSigningKey } = (await crypto.olmMachine.exportCrossSigningKeys()) ?? {};
  const held = [masterKey, self_signing_key, userSigningKey, await heldBackupKey(crypto, context)];
  const seal = async (name: string, index: number): Promise<void> => {
    const secret = held[index];
    if (secret !== undefined) await sealSecret(context, key, name, secret, (await sealed[index]) ?? {});
  };
  await allEnded(SECRETS.map(seal));
  keepUnsavedKey(own, key.id);
  // Of the device's signature and the backup, which may both be new.
  const learning = learnIdentity(crypto, context).catch(() => undefined);
  try {
    await putInForce(context, key);
  } catch (error) {
    loseUnsavedKey(own, key.id);
    throw error;
  }
  keepValue(own, OUTDATED_RECOVERY, undefined);
  await learning;
  return encodedPrivateKey;
}
