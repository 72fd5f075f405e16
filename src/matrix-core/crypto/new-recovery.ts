import { Logger } from "../../shared/log.ts";
import { homeserverError, isRequestFailure } from "../session/request-failure.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue } from "../storage/kept-values.ts";
import { backupState, judgeBackup, OUTDATED_RECOVERY, recoveryKeyId } from "./identity-facts.ts";
import type { RecoveryKeyHolder } from "./recovery-key.ts";
import { forgetUntakenKey, keepUnsavedKey, loseUnsavedKey } from "./unsaved-key.ts";

const log = new Logger("matrix-core/crypto/new-recovery");

/** Begins a key backup. Where the homeserver takes none, the reader goes on without: they would never get any further. */
export async function beginBackup(
  crypto: SdkCrypto,
  context: Pick<SessionContext, "own" | "homeserver">,
): Promise<void> {
  try {
    await crypto.resetKeyBackup();
  } catch (error) {
    if (!isRequestFailure(error) || homeserverError(error).mayPass) throw error;
    log.warn("the homeserver takes no key backup", { error });
    await judgeBackup(context, "NotOffered");
  }
}

/**
 * Makes a recovery key and puts the account's secrets behind it; gives the key for the reader to keep. It opens a new key
 * backup where this device can't open the one that there is: whoever saved the key would be asked for another one.
 */
export async function newRecovery(
  crypto: SdkCrypto,
  holder: RecoveryKeyHolder,
  context: Pick<SessionContext, "own" | "rooms" | "homeserver">,
): Promise<string> {
  const { own, rooms, homeserver } = context;
  const backup = await backupState(crypto, context);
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
      });
      if (backup !== "Used" && backup !== "NotOffered") await beginBackup(crypto, context);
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
