import { CoreError } from "../../shared/core-error.ts";
import type { RecoveryRefusal } from "../../shared/core-port/encryption.ts";
import { Logger } from "../../shared/log.ts";
import { whereNotOffered } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue } from "../storage/kept-values.ts";
import type { CryptoLink } from "./crypto-link.ts";
import { NO_IDENTITIES, recoveryKeyId, WANTS_APPROVAL } from "./identity-facts.ts";
import { startIdentityReset } from "./identity-reset.ts";
import type { IdentityWatch } from "./identity-watch.ts";
import { newRecovery } from "./new-recovery.ts";
import type { RecoveryKeyHolder } from "./recovery-key.ts";
import { type IdentityFacts, refusalOf } from "./recovery-state.ts";
import type { SdkCrypto } from "./sdk-crypto.ts";
import { forgetUnsavedKey } from "./unsaved-key.ts";

const log = new Logger("matrix-core/crypto/recovery");

const REFUSALS: Readonly<Record<RecoveryRefusal, { kind: string; message: string }>> = {
  RecoveryKey: { kind: "BackupExists", message: "the account has a key backup that its recovery key opens" },
  OtherDevice: { kind: "BackupKeyElsewhere", message: "another device holds the account's keys" },
  ResetIdentity: { kind: "IdentityUnreachable", message: "no device and no recovery key hold the account's keys" },
};

/**
 * Setting recovery up, using it on a new device, and changing its key. `typedPassword` gives the account's password while
 * the reader has only just signed in with it.
 */
export function recoveryOperations(
  context: SessionContext,
  link: CryptoLink,
  watch: IdentityWatch,
  holder: RecoveryKeyHolder,
  typedPassword: () => string | undefined,
) {
  const { own, rooms, homeserver } = context;

  // The recovery key opens it, or another device hands its key over after a verification.
  link.whenOpen((crypto, { KeyBackupDecryptionKeyCached }) => {
    crypto.on(KeyBackupDecryptionKeyCached, () => restoreInBackground(crypto));
  });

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
    if (backup !== "NotOffered") return newRecovery(await link.crypto(), holder, context, backup === "None");
    await watch.check();
    throw new CoreError({ kind: "NotOffered", message: "the homeserver keeps nothing that could be recovered" });
  };

  return {
    async setUpRecovery(): Promise<string> {
      const facts = await watch.check();
      const refusal = refusalOf(facts);
      if (refusal) throw new CoreError(REFUSALS[refusal]);
      if (facts.hasIdentity) return newRecovery(await link.crypto(), holder, context, true);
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
    },

    async recoveryKeySaved(): Promise<void> {
      forgetUnsavedKey(own);
    },

    async changeRecoveryKey(): Promise<string> {
      return newRecovery(await link.crypto(), holder, context, false);
    },

    async recover(recoveryKey: string): Promise<void> {
      const id = recoveryKeyId(rooms) ?? (await defaultKeyId(homeserver));
      const client = await link.client();
      const [, description] = (id !== undefined && (await client.secretStorage.getKey(id))) || [];
      if (id === undefined || !description) throw wrongKey();
      const key = await decoded(recoveryKey);
      if (!key || !(await client.secretStorage.checkKey(key, description))) throw wrongKey();

      const crypto = await link.crypto();
      await holder.during({ id, key }, async () => {
        // Without our own public keys the private ones would not be taken.
        const hasIdentity = await crypto.userHasCrossSigningKeys(crypto.olmMachine.userId.toString(), true);
        if (hasIdentity) {
          // Where the recovery key does not open the identity, the next call would replace it.
          if (!(await crypto.getCrossSigningStatus()).privateKeysInSecretStorage) throw wrongKey();
          await crypto.bootstrapCrossSigning({});
        }
        await crypto.loadSessionBackupPrivateKeyFromSecretStorage().catch((error: unknown) => {
          if (!hasIdentity) throw error;
          log.warn("the recovery key opens no key backup", { error });
        });
        // Recovery is never set up without an identity where one can be had.
        if (!hasIdentity) keepValue(own, NO_IDENTITIES, true);
      });
      await crypto.checkKeyBackupAndEnable();
      await watch.check();
    },
  };
}

/** Thousands of keys take a while; messages open as they come. */
function restoreInBackground(crypto: SdkCrypto): void {
  crypto.restoreKeyBackup().then(
    ({ imported, total }) => log.info("the key backup is restored", { imported, total }),
    (error: unknown) => log.warn("the key backup could not be restored", { error }),
  );
}

async function decoded(recoveryKey: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
  const { decodeRecoveryKey } = await import("matrix-js-sdk/lib/crypto-api/index.js");
  try {
    // Notes and mails break the key's lines and put blanks of their own between its groups.
    return decodeRecoveryKey(recoveryKey.replace(/[\s\p{Cf}]/gu, ""));
  } catch {
    return undefined;
  }
}

async function defaultKeyId(homeserver: SessionContext["homeserver"]): Promise<string | undefined> {
  const { key } = await homeserver.accountData("m.secret_storage.default_key").catch(() => ({ key: undefined }));
  return typeof key === "string" ? key : undefined;
}

const wrongKey = (): CoreError =>
  new CoreError({ kind: "WrongRecoveryKey", message: "the recovery key does not open the account's keys" });
