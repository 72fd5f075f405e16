import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue } from "../storage/kept-values.ts";
import { backupState, OUTDATED_RECOVERY, recoveryKeyId } from "./identity-facts.ts";
import type { RecoveryKeyHolder } from "./recovery-key.ts";
import { forgetUntakenKey, keepUnsavedKey, loseUnsavedKey } from "./unsaved-key.ts";

/**
 * Makes a recovery key and puts the account's secrets behind it; gives the key for the reader to keep. A key backup is begun
 * where there is none that somebody may still open.
 */
export async function newRecovery(
  crypto: SdkCrypto,
  holder: RecoveryKeyHolder,
  context: Pick<SessionContext, "own" | "rooms" | "homeserver">,
): Promise<string> {
  const { own, rooms, homeserver } = context;
  const backup = await backupState(crypto, context);
  const setupNewKeyBackup = backup !== "Used" && backup !== "NotOffered";
  const created = await crypto.createRecoveryKeyFromPassphrase();
  if (created.encodedPrivateKey === undefined) throw new Error("the recovery key has no written form");
  const replaces = recoveryKeyId(rooms);
  keepUnsavedKey(own, { replaces });
  let made: string | undefined;
  const putSecretsBehindIt = async (): Promise<void> => {
    try {
      await crypto.bootstrapSecretStorage({
        createSecretStorageKey: async () => created,
        setupNewSecretStorage: true,
        setupNewKeyBackup,
      });
    } finally {
      made = holder.id();
    }
  };
  try {
    await holder.during(undefined, putSecretsBehindIt);
  } catch (error) {
    loseUnsavedKey(own, { replaces, made });
    await forgetUntakenKey(own, homeserver).catch(() => undefined);
    throw error;
  }
  keepUnsavedKey(own, { replaces, made });
  keepValue(own, OUTDATED_RECOVERY, undefined);
  return created.encodedPrivateKey;
}
