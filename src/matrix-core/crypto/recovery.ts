import { CoreError } from "../../shared/core-error.ts";
import type { RecoveryRefusal } from "../../shared/core-port/encryption.ts";
import { Logger } from "../../shared/log.ts";
import type { CoreIdentityReset } from "../interface.ts";
import { openErrands } from "../session/errands.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import type { CryptoLink } from "./crypto-link.ts";
import { earlierKeyIds, judgeBackup, NO_IDENTITIES, recoveryKeyId, WANTS_APPROVAL } from "./identity-facts.ts";
import { startIdentityReset, takeLeftIdentity } from "./identity-reset.ts";
import type { IdentityWatch } from "./identity-watch.ts";
import { newRecovery } from "./new-recovery.ts";
import { signDevice } from "./own-device.ts";
import { recovering } from "./recovering.ts";
import { type IdentityFacts, needsBackupKey, refusalOf } from "./recovery-state.ts";
import { DEFAULT_KEY, retireKeys } from "./secret-storage.ts";
import { forgetUnsavedKey } from "./unsaved-key.ts";

const log = new Logger("matrix-core/crypto/recovery");

/** Set while the keys of the backup are on their way into this device. */
const RESTORING = "crypto/restoring-backup";

const REFUSALS: Readonly<Record<RecoveryRefusal, { kind: string; message: string }>> = {
  RecoveryKey: { kind: "BackupExists", message: "the account has a key backup that its recovery key opens" },
  OtherDevice: { kind: "BackupKeyElsewhere", message: "another device holds the account's keys" },
  ResetIdentity: { kind: "IdentityUnreachable", message: "no device and no recovery key hold the account's keys" },
};

function checkRefusal(facts: IdentityFacts): void {
  const refusal = refusalOf(facts);
  if (refusal) throw new CoreError(REFUSALS[refusal]);
}

/**
 * Recovery, which is the secret storage and the key backup: setting it up, using it on a new device, changing its key, and
 * beginning anew with another identity. `typedPassword` gives the account's password while the reader has only just signed
 * in with it.
 */
export function recoveryOperations(
  context: SessionContext,
  link: CryptoLink,
  watch: IdentityWatch,
  typedPassword: () => string | undefined,
) {
  const { own, rooms, turns, closing, deviceId } = context;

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

  const makeRecovery = async (backup: IdentityFacts["backup"]): Promise<string> => {
    const crypto = await link.crypto();
    const recoveryKey = await turns.run(DEFAULT_KEY, () => newRecovery(crypto, context, backup));
    await watch.look().catch(() => undefined);
    return recoveryKey;
  };

  const retirement = openErrands<{ readonly keyIds: readonly string[] }>(context, "earlier-recovery-keys", {
    work: ({ keyIds }, errand) => turns.run(DEFAULT_KEY, () => retireKeys(errand.context, keyIds)),
  });

  /** Makes the account's first identity with its recovery; gives nothing when the reader has to approve it themselves. */
  const makeFirstIdentity = async ({ backup }: IdentityFacts): Promise<string | undefined> => {
    const identity = await startIdentityReset(context, link, () => makeRecovery(backup));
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

  /** For a homeserver that keeps no identities, or none of this reader's. */
  const recoverBackupOnly = async ({ backup }: IdentityFacts): Promise<string> => {
    if (backup !== "NotOffered") return makeRecovery(backup);
    await watch.check();
    throw new CoreError({ kind: "NotOffered", message: "the homeserver keeps nothing that could be recovered" });
  };

  const setUp = async (facts: IdentityFacts): Promise<string> => {
    checkRefusal(facts);
    if (facts.hasIdentity) {
      // The identity may have been taken over and its signature not sent.
      if (!facts.isVerified) await signDevice(await link.crypto(), deviceId);
      return makeRecovery(facts.backup);
    }
    const recoveryKey = await makeFirstIdentity(facts).catch(async (error: unknown) => {
      // It may have taken the identity, and refused what comes after that.
      const isRefused = error instanceof HomeserverError && !error.mayPass;
      if (isRefused && (await takeLeftIdentity(context, link))) return makeRecovery(facts.backup);
      if (!isRefused || (await watch.check()).hasIdentity) throw error;
      keepValue(own, NO_IDENTITIES, true);
      return recoverBackupOnly(facts);
    });
    if (recoveryKey !== undefined) return recoveryKey;
    // The reset asks the reader for what the homeserver wants, so the recovery step offers it from now on.
    keepValue(own, WANTS_APPROVAL, true);
    throw new CoreError(REFUSALS[refusalOf(await watch.check()) ?? "ResetIdentity"]);
  };

  return {
    /** Where only a key backup's own key is missing, the reader goes on without it. */
    async setUpRecovery(): Promise<string> {
      const facts = await watch.check();
      if (!needsBackupKey(facts)) return setUp(facts);
      await judgeBackup(context, "None");
      return setUp(await watch.check());
    },

    /** From here on the keys before it open nothing any more: one of them may have been stolen. */
    async recoveryKeySaved(): Promise<void> {
      own.durably(() => {
        const saved = forgetUnsavedKey(own);
        // Another device may have changed the key since, and nobody may have that one yet.
        if (saved === undefined || saved !== recoveryKeyId(rooms)) return;
        const keyIds = earlierKeyIds(rooms);
        if (keyIds.length > 0) void retirement.runInBackground({ keyIds });
      });
    },

    async changeRecoveryKey(): Promise<string> {
      const facts = await watch.check();
      // Where another device has just reset the identity, a key made here would open one half, and that one's key the other.
      checkRefusal(facts);
      return makeRecovery(facts.backup);
    },

    resetIdentity: (): Promise<CoreIdentityReset> =>
      startIdentityReset(context, link, async () => makeRecovery((await watch.check()).backup)),

    recover: recovering(context, link, watch),
  };
}
