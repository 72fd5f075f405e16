import { CoreError } from "../../shared/core-error.ts";
import type { RecoveryRefusal } from "../../shared/core-port/encryption.ts";
import { Logger } from "../../shared/log.ts";
import { type Content, count, record, text } from "../matrix-event.ts";
import { whereNotOffered } from "../session/homeserver-error.ts";
import { homeserverError, isRequestFailure } from "../session/request-failure.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import type { CryptoLink } from "./crypto-link.ts";
import {
  BACKUP_VERDICT,
  type BackupVerdict,
  backupKeyIds,
  IDENTITY_SECRETS,
  NO_IDENTITIES,
  OUTDATED_RECOVERY,
  readBackup,
  recoveryKeyId,
  WANTS_APPROVAL,
} from "./identity-facts.ts";
import { startIdentityReset, takeIdentity } from "./identity-reset.ts";
import type { IdentityWatch } from "./identity-watch.ts";
import { newRecovery } from "./new-recovery.ts";
import type { RecoveryKeyHolder } from "./recovery-key.ts";
import { type IdentityFacts, needsBackupKey, refusalOf } from "./recovery-state.ts";
import { forgetUnsavedKey } from "./unsaved-key.ts";

const log = new Logger("matrix-core/crypto/recovery");

/** Set while the keys of the backup are on their way into this device. */
const RESTORING = "crypto/restoring-backup";

const REFUSALS: Readonly<Record<RecoveryRefusal, { kind: string; message: string }>> = {
  RecoveryKey: { kind: "BackupExists", message: "the account has a key backup that its recovery key opens" },
  OtherDevice: { kind: "BackupKeyElsewhere", message: "another device holds the account's keys" },
  ResetIdentity: { kind: "IdentityUnreachable", message: "no device and no recovery key hold the account's keys" },
};

/**
 * Recovery, which is the secret storage and the key backup: setting it up, using it on a new device, and changing its
 * key. `typedPassword` gives the account's password while the reader has only just signed in with it.
 */
export function recoveryOperations(
  context: SessionContext,
  link: CryptoLink,
  watch: IdentityWatch,
  holder: RecoveryKeyHolder,
  typedPassword: () => string | undefined,
) {
  const { own, rooms, homeserver, closing, userId, deviceId } = context;

  /** Thousands of keys take a while; messages open as they come. What a close or a kill breaks off begins anew at a start. */
  const restoreInBackground = async (crypto: SdkCrypto): Promise<void> => {
    try {
      keepValue(own, RESTORING, true);
      const { imported, total } = await crypto.restoreKeyBackup();
      if (closing.aborted) return;
      keepValue(own, RESTORING, undefined);
      log.info("the key backup is restored", { imported, total });
    } catch (error) {
      log.warn("the key backup could not be restored", { error });
    }
  };

  // The recovery key opens it, or another device hands its key over after a verification.
  link.whenOpen((crypto, { KeyBackupDecryptionKeyCached }) => {
    crypto.on(KeyBackupDecryptionKeyCached, () => void restoreInBackground(crypto));
    if (keptValue(own, RESTORING)) void context.synced.then(() => restoreInBackground(crypto));
    // A new backup takes the place of the others all the same, and somebody may yet find the key of one.
    crypto.backupManager.deleteAllKeyBackupVersions = async () => undefined;
  });

  /** Says whether there is a backup. */
  const judgeBackup = async (state: BackupVerdict["state"]): Promise<boolean> => {
    const { version } = await readBackup(homeserver);
    if (version === undefined) return false;
    const verdict: BackupVerdict = { version, state };
    keepValue(own, BACKUP_VERDICT, verdict);
    return true;
  };

  /** Makes the account's first identity with its recovery; gives nothing when the reader has to approve it themselves. */
  const makeFirstIdentity = async (): Promise<string | undefined> => {
    const identity = await startIdentityReset(context, link, watch, holder);
    try {
      const { kind } = identity.confirmation();
      const password = typedPassword();
      if (kind === "AccountPage" || (kind === "Password" && password === undefined)) return undefined;
      // Most homeservers ask only where an identity would be replaced: another device can have made one just now.
      if (kind === "Password" && (await watch.check()).hasIdentity) return undefined;
      return await identity.finish(password);
    } catch (error) {
      if (error instanceof CoreError && error.kind === "WrongPassword") return undefined;
      throw error;
    } finally {
      identity.close();
    }
  };

  /** For a homeserver that keeps no identities. */
  const recoverBackupOnly = async ({ backup }: IdentityFacts): Promise<string> => {
    if (backup !== "NotOffered") return newRecovery(await link.crypto(), holder, context);
    await watch.check();
    throw new CoreError({ kind: "NotOffered", message: "the homeserver keeps nothing that could be recovered" });
  };

  const setUp = async (facts: IdentityFacts): Promise<string> => {
    const refusal = refusalOf(facts);
    if (refusal) throw new CoreError(REFUSALS[refusal]);
    if (facts.hasIdentity) {
      const crypto = await link.crypto();
      // The identity may have been taken over and its signature not sent.
      if (!facts.isVerified) await crypto.crossSignDevice(deviceId);
      return newRecovery(crypto, holder, context);
    }
    const recoveryKey = await makeFirstIdentity().catch(
      whereNotOffered(() => {
        keepValue(own, NO_IDENTITIES, true);
        return recoverBackupOnly(facts);
      }),
    );
    if (recoveryKey !== undefined) return recoveryKey;
    // The reset asks the reader for what the homeserver wants, so the recovery step offers it from now on.
    keepValue(own, WANTS_APPROVAL, true);
    throw new CoreError(REFUSALS[refusalOf(await watch.check()) ?? "ResetIdentity"]);
  };

  /** Opens a key backup by its own key; says whether it was that. */
  const openBackup = async (typed: string): Promise<boolean> => {
    const { version, about } = await readBackup(homeserver);
    if (version === undefined) return false;
    const { BackupDecryptionKey } = await import("@matrix-org/matrix-sdk-crypto-wasm");
    const made = { salt: about.private_key_salt, iterations: about.private_key_iterations };
    const key = await typedKey(typed, made, async (key) => {
      const { megolmV1PublicKey } = BackupDecryptionKey.fromBase64(
        Buffer.from(key).toString("base64").replace(/=+$/, ""),
      );
      return megolmV1PublicKey.publicKeyBase64 === about.public_key;
    });
    if (!key) return false;
    await (await link.crypto()).storeSessionBackupPrivateKey(key, version);
    return true;
  };

  /** Takes the account's identity from behind the recovery key that is held; says whether it was there. */
  const openIdentity = async (crypto: SdkCrypto): Promise<boolean> => {
    const { secretStorage } = await link.client();
    try {
      const [masterKey, self_signing_key, userSigningKey] = await Promise.all(
        IDENTITY_SECRETS.map((secret) => secretStorage.get(secret)),
      );
      await takeIdentity(crypto, userId, deviceId, { masterKey, self_signing_key, userSigningKey });
      return true;
    } catch (error) {
      if (isRequestFailure(error)) throw homeserverError(error);
      log.warn("the recovery key does not open the identity", { error });
      return false;
    }
  };

  /** The same for the key backup. */
  const openBackupSecret = async (crypto: SdkCrypto): Promise<boolean> => {
    try {
      await crypto.loadSessionBackupPrivateKeyFromSecretStorage();
      return true;
    } catch (error) {
      if (isRequestFailure(error)) throw homeserverError(error);
      log.warn("the recovery key does not open the key backup", { error });
      return false;
    }
  };

  /**
   * Opens what lies behind the recovery key that is held. Other clients, and set-ups that broke off, leave the identity behind
   * it without the backup, or the other way round.
   */
  const openSecrets = async (crypto: SdkCrypto, { id, isInUse, isMarked }: TypedKey, typed: string): Promise<void> => {
    const { hasIdentity, holdsIdentity, isVerified, backup } = await watch.check();
    const wantsIdentity = hasIdentity && !(holdsIdentity && isVerified);
    const opensIdentity = wantsIdentity && (await openIdentity(crypto));
    if (wantsIdentity && isInUse && isMarked) keepValue(own, OUTDATED_RECOVERY, opensIdentity ? undefined : id);
    let opensBackup = await openBackupSecret(crypto);
    // Many made a passphrase for the backup first and took it for the recovery key later.
    if (!opensBackup && (await openBackup(typed))) {
      opensBackup = true;
      if (isInUse) await crypto.bootstrapSecretStorage({});
    }
    const wantsBackup = backup === "Locked" || backup === "Apart";
    if (wantsBackup && !opensBackup) await judgeBackup("Apart");
    if ((wantsIdentity || wantsBackup) && !opensIdentity && !opensBackup) {
      await watch.check();
      throw wrongKey();
    }
    if (opensIdentity && backup === "None" && isInUse) await crypto.bootstrapSecretStorage({ setupNewKeyBackup: true });
    // Recovery is never set up without an identity where one can be had.
    if (!hasIdentity) keepValue(own, NO_IDENTITIES, true);
  };

  /** Which of the account's recovery keys was typed: the one in use, or one before it that still opens the key backup. */
  const recoveryKeyOf = async (typed: string): Promise<TypedKey | undefined> => {
    const { secretStorage } = await link.client();
    const inUse = recoveryKeyId(rooms) ?? (await defaultKeyId(homeserver));
    for (const id of new Set([...(inUse === undefined ? [] : [inUse]), ...backupKeyIds(rooms).slice(0, MOST_KEYS)])) {
      const [, description] = (await secretStorage.getKey(id)) ?? [];
      if (!description) continue;
      // Without a mark of its key anybody can have written how that is made, in a way that lets them guess the words.
      const isMarked = description.mac !== undefined;
      const made = isMarked ? record(description.passphrase) : undefined;
      const key = await typedKey(typed, made, (key) => secretStorage.checkKey(key, description));
      if (key) return { id, key, isMarked, isInUse: id === inUse };
    }
    return undefined;
  };

  return {
    /** Where only a key backup's own key is missing, the reader goes on without it. */
    async setUpRecovery(): Promise<string> {
      const facts = await watch.check();
      if (!needsBackupKey(facts)) return setUp(facts);
      await judgeBackup("Locked");
      try {
        return await setUp(await watch.check());
      } catch (error) {
        const isRefused = error instanceof CoreError && Object.values(REFUSALS).some(({ kind }) => kind === error.kind);
        if (!isRefused) keepValue(own, BACKUP_VERDICT, undefined);
        throw error;
      }
    },

    async recoveryKeySaved(): Promise<void> {
      forgetUnsavedKey(own);
    },

    async changeRecoveryKey(): Promise<string> {
      return newRecovery(await link.crypto(), holder, context);
    },

    async recover(typed: string): Promise<void> {
      const crypto = await link.crypto();
      const found = await recoveryKeyOf(typed);
      if (found) await holder.during(found, () => openSecrets(crypto, found, typed));
      else if (!(await openBackup(typed))) throw wrongKey();
      await crypto.checkKeyBackupAndEnable();
      await watch.check();
    },
  };
}

interface TypedKey {
  readonly id: string;
  readonly key: Uint8Array<ArrayBuffer>;
  /** Its mark says that this is the one; without a mark any key could be. */
  readonly isMarked: boolean;
  /** New secrets are put behind this one. */
  readonly isInUse: boolean;
}

/** Each may take a passphrase's work. */
const MOST_KEYS = 5;

/** Far more rounds than any client asks for. The homeserver tells the number, and could keep this device busy for hours. */
const MOST_ROUNDS = 5_000_000;

/** The right key as it was typed, or as another client made it from the words that were: many people know only those. */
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
  const key = await deriveRecoveryKeyFromPassphrase(typed, salt as string, rounds);
  return (await isRight(key)) ? key : undefined;
}

async function defaultKeyId(homeserver: SessionContext["homeserver"]): Promise<string | undefined> {
  const { key } = await homeserver.accountData("m.secret_storage.default_key").catch(() => ({ key: undefined }));
  return typeof key === "string" ? key : undefined;
}

const wrongKey = (): CoreError =>
  new CoreError({ kind: "WrongRecoveryKey", message: "the recovery key does not open the account's keys" });
