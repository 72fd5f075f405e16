import { randomUUID } from "node:crypto";
import { Logger } from "../../shared/log.ts";
import { type HomeserverError, whereRefusedForGood } from "../session/homeserver-error.ts";
import { homeserverError, isRequestFailure } from "../session/request-failure.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { SessionContext } from "../session/session-context.ts";
import { askAgain } from "../session/wait-after.ts";
import { keepValue } from "../storage/kept-values.ts";
import { heldKeyOf, judgeBackup, learnIdentity, newestBackup, OUTDATED_RECOVERY } from "./identity-facts.ts";
import type { IdentityFacts } from "./recovery-state.ts";
import {
  BACKUP_SECRET,
  describeKey,
  IDENTITY_SECRETS,
  PATIENCE,
  putInForce,
  type RecoveryKey,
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
  await askAgain(begin, { ...PATIENCE, closing: context.closing }).catch(whereRefusedForGood(goWithout));
}

/** Puts the key backup's key behind a recovery key, if this device has it. */
export async function sealBackupKey(crypto: SdkCrypto, context: SessionContext, key: RecoveryKey): Promise<void> {
  const backupKey = await heldKeyOf(crypto, await newestBackup(crypto, context.homeserver));
  if (backupKey) await sealSecret(context, key, BACKUP_SECRET, backupKey.toBase64());
}

/** Puts all that this device holds of the account's keys behind a recovery key. */
async function sealAll(crypto: SdkCrypto, context: SessionContext, key: RecoveryKey): Promise<void> {
  const { masterKey, self_signing_key, userSigningKey } = (await crypto.olmMachine.exportCrossSigningKeys()) ?? {};
  const identity = [masterKey, self_signing_key, userSigningKey];
  await allEnded([
    sealBackupKey(crypto, context, key),
    ...IDENTITY_SECRETS.map(async (name, index) => {
      const secret = identity[index];
      if (secret !== undefined) await sealSecret(context, key, name, secret);
    }),
  ]);
}

/** What fails is told once nothing is on its way any more: it would write over the next try. */
async function allEnded(works: readonly Promise<void>[]): Promise<void> {
  const failure = (await Promise.allSettled(works)).find((outcome) => outcome.status === "rejected");
  if (failure) throw failure.reason;
}

/**
 * Makes a recovery key and puts the account's secrets behind it; gives the key for the reader to keep. `backup` is how the
 * homeserver's key backup stands. A new one begins where this device can't open that: whoever saved the recovery key would be
 * asked for another one.
 *
 * The recovery key before it opens everything until all is there that the homeserver could refuse, and the new one is in force
 * once it does.
 */
export async function newRecovery(
  crypto: SdkCrypto,
  context: SessionContext,
  backup: IdentityFacts["backup"],
): Promise<string> {
  const { own, userId } = context;
  const { privateKey, encodedPrivateKey } = await crypto.createRecoveryKeyFromPassphrase();
  if (encodedPrivateKey === undefined) throw new Error("the recovery key has no written form");
  const key: RecoveryKey = { id: randomUUID(), key: privateKey };
  const needsBackup = backup !== "Used" && backup !== "NotOffered";
  await allEnded([describeKey(context, key), ...(needsBackup ? [beginBackup(crypto, context)] : [])]);
  await sealAll(crypto, context, key);
  keepUnsavedKey(own, key.id);
  // Of the device's signature and the backup, which may both be new.
  const learning = learnIdentity(crypto, userId).catch(() => undefined);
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
