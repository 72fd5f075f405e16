import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { type Content, count, record, text } from "../matrix-event.ts";
import { whereRefused } from "../session/homeserver-error.ts";
import { homeserverError, isRequestFailure } from "../session/request-failure.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue } from "../storage/kept-values.ts";
import type { CryptoLink } from "./crypto-link.ts";
import {
  earlierKeyIds,
  NO_IDENTITIES,
  newestBackup,
  noteBackupOpened,
  noteEarlierKey,
  OUTDATED_RECOVERY,
} from "./identity-facts.ts";
import { takeIdentity } from "./identity-reset.ts";
import type { IdentityWatch } from "./identity-watch.ts";
import { beginBackup, sealBackupKey } from "./new-recovery.ts";
import { signDevice } from "./own-device.ts";
import {
  BACKUP_SECRET,
  DEFAULT_KEY,
  descriptionOf,
  IDENTITY_SECRETS,
  isDescribed,
  openSecret,
  type RecoveryKey,
} from "./secret-storage.ts";

const log = new Logger("matrix-core/crypto/recovering");

interface TypedKey extends RecoveryKey {
  /** Its mark says that this is the one; without a mark any key could be. */
  readonly isMarked: boolean;
  /** New secrets are put behind this one. */
  readonly isInUse: boolean;
}

const BACKUP_KEY_BYTES = 32;

/** Each may take a passphrase's work. */
const MOST_KEYS = 5;

/**
 * Far more rounds than any client asks for. The homeserver tells the number, and could keep this device busy for hours.
 */
const MOST_ROUNDS = 5_000_000;

/**
 * The right key as it was typed, or as another client made it from the words that were: many people know only those.
 */
async function typedKey(
  typed: string,
  { salt, iterations, bits = 256 }: Content = {},
  isRight: (key: Uint8Array<ArrayBuffer>) => Promise<boolean>,
): Promise<Uint8Array<ArrayBuffer> | undefined> {
  const { decodeRecoveryKey, deriveRecoveryKeyFromPassphrase } = await import("matrix-js-sdk/lib/crypto-api/index.js");
  try {
    // Notes and mails break the key's lines and put blanks of their own between its groups.
    const key = decodeRecoveryKey(typed.replace(/[\s\p{Cf}]/gu, ""));
    if (await isRight(key)) return key;
  } catch {
    // These are words, or no key at all.
  }
  const rounds = count(iterations) ?? 0;
  if (text(salt) === undefined || rounds === 0 || rounds > MOST_ROUNDS || bits !== 256) return undefined;
  // Blanks round the words may be part of them, or come from a copy.
  for (const words of new Set([typed, typed.trim()])) {
    const key = await deriveRecoveryKeyFromPassphrase(words, salt as string, rounds);
    if (await isRight(key)) return key;
  }
  return undefined;
}

/**
 * Gives what brings the account's keys to this device, from behind a recovery key or a key backup's own key as it was
 * typed.
 */
export function recovering(
  context: SessionContext,
  link: CryptoLink,
  watch: IdentityWatch,
): (typed: string) => Promise<void> {
  const { own, rooms, homeserver, deviceId } = context;

  /** A piece of the account's data, also where the sync has yet to tell of it. */
  const dataOf = async (type: string): Promise<Content> =>
    rooms.accountData(0, type) ??
    (await homeserver.accountData(type).catch(whereRefused(["NotFound"], (): Content => ({}))));

  /** Takes the key backup's key where `find` gives it, which can ask whether one is right; says whether it did. */
  const takeBackupKey = async (
    find: (about: Content, isRight: (key: Uint8Array) => Promise<boolean>) => Promise<Uint8Array | undefined>,
  ): Promise<boolean> => {
    const { version, about } = await newestBackup(await link.crypto(), homeserver);
    if (version === undefined) return false;
    const { BackupDecryptionKey } = await import("@matrix-org/matrix-sdk-crypto-wasm");
    const key = await find(about, async (key) => {
      const { megolmV1PublicKey } = BackupDecryptionKey.fromBase64(
        Buffer.from(key).toString("base64").replace(/=+$/, ""),
      );
      return megolmV1PublicKey.publicKeyBase64 === about.public_key;
    });
    if (!key) return false;
    await (await link.crypto()).storeSessionBackupPrivateKey(key, version);
    return true;
  };

  /** Opens a key backup by its own key; says whether it was that. */
  const openBackup = (typed: string): Promise<boolean> =>
    takeBackupKey(({ private_key_salt: salt, private_key_iterations: iterations }, isRight) =>
      typedKey(typed, { salt, iterations }, isRight),
    );

  /** Takes the account's identity by its secrets; says whether they are of the one that it has. */
  const openIdentity = async (crypto: SdkCrypto, secrets: readonly (string | undefined)[]): Promise<boolean> => {
    if (secrets.includes(undefined)) return false;
    const [masterKey, self_signing_key, userSigningKey] = secrets;
    try {
      await takeIdentity(crypto, { masterKey, self_signing_key, userSigningKey });
      return true;
    } catch (error) {
      log.warn("the recovery key does not open the identity", { error });
      return false;
    }
  };

  const sign = (crypto: SdkCrypto): Promise<void> =>
    signDevice(crypto, deviceId).catch((error: unknown) => {
      throw isRequestFailure(error) ? homeserverError(error) : error;
    });

  /** Takes the key backup's key; says whether it is that of the present one. */
  const openBackupBySecret = async (secret = ""): Promise<boolean> => {
    const key = Buffer.from(secret, "base64");
    if (key.length !== BACKUP_KEY_BYTES) return false;
    return takeBackupKey(async (_, isRight) => ((await isRight(key)) ? key : undefined));
  };

  /**
   * Opens what lies behind a recovery key. Other clients, and set-ups that broke off, leave the identity behind it without the
   * backup, or the other way round.
   */
  const openSecrets = async (crypto: SdkCrypto, found: TypedKey, typed: string): Promise<void> => {
    const { id, isInUse, isMarked } = found;
    const [{ hasIdentity, holdsIdentity, isVerified, backup }, backupSecret, ...secrets] = await Promise.all([
      watch.check(),
      ...[BACKUP_SECRET, ...IDENTITY_SECRETS].map((name) => openSecret(context, found, name)),
    ]);
    const wantsIdentity = hasIdentity && !(holdsIdentity && isVerified);
    const opensIdentity = wantsIdentity && (await openIdentity(crypto, secrets));
    if (wantsIdentity && isInUse && isMarked) keepValue(own, OUTDATED_RECOVERY, opensIdentity ? undefined : id);
    const inForce = text((await dataOf(DEFAULT_KEY)).key);
    if (opensIdentity && !isInUse && inForce !== undefined) noteEarlierKey(own, { typed: id, inForce });
    // Where this fails, the next try finds the identity here, and would note nothing of it.
    if (opensIdentity) await sign(crypto);
    let opensBackup = await openBackupBySecret(backupSecret);
    // Many made a passphrase for the backup first and took it for the recovery key later.
    if (!opensBackup && (await openBackup(typed))) {
      opensBackup = true;
      if (isInUse) await sealBackupKey(crypto, context, found);
    }
    const wantsBackup = backup === "Locked" || backup === "Apart";
    if (wantsBackup && isInUse && (isMarked || opensIdentity || opensBackup)) noteBackupOpened(context, opensBackup);
    if ((wantsIdentity || wantsBackup) && !opensIdentity && !opensBackup) {
      await watch.check();
      throw isMarked && !wantsIdentity ? otherBackup() : wrongKey();
    }
    if (opensIdentity && backup === "None" && isInUse) {
      await beginBackup(crypto, context);
      await sealBackupKey(crypto, context, found);
    }
    // Recovery is never set up without an identity where one can be had.
    if (!hasIdentity) keepValue(own, NO_IDENTITIES, true);
  };

  /**
   * Which of the account's recovery keys was typed: the one in use, or one before it that still opens something.
   */
  const recoveryKeyOf = async (typed: string): Promise<TypedKey | undefined> => {
    const inUse = text((await dataOf(DEFAULT_KEY)).key);
    for (const id of new Set([...(inUse === undefined ? [] : [inUse]), ...earlierKeyIds(rooms).slice(0, MOST_KEYS)])) {
      const description = await dataOf(descriptionOf(id));
      // Without a mark of its key anybody can have written how that is made, in a way that lets them guess the words.
      const isMarked = description.mac !== undefined;
      const made = isMarked ? record(description.passphrase) : undefined;
      const key = await typedKey(typed, made, (key) => isDescribed(key, description));
      if (key) return { id, key, isMarked, isInUse: id === inUse };
    }
    return undefined;
  };

  return async (typed) => {
    const crypto = await link.crypto();
    const found = await recoveryKeyOf(typed);
    if (found) await openSecrets(crypto, found, typed);
    else {
      await watch.check();
      if (!(await openBackup(typed))) throw wrongKey();
    }
    await watch.check(true);
  };
}

const otherBackup = (): CoreError =>
  new CoreError({ kind: "OtherBackup", message: "the recovery key is right, and the key backup has another one" });

const wrongKey = (): CoreError =>
  new CoreError({ kind: "WrongRecoveryKey", message: "the recovery key does not open the account's keys" });
