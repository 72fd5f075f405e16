import type { OlmMachine } from "@matrix-org/matrix-sdk-crypto-wasm";
import { atOnce } from "../at-once.ts";
import type { OneTimeKeys } from "../session/key-uploads.ts";
import type { SdkClient } from "../session/sdk-client.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import { isDamage } from "../storage/database.ts";
import { IDBFactory, installIndexedDb } from "../storage/indexed-db/factory.ts";

export interface DeviceKeysOptions {
  readonly file: string;
  /** What the file is sealed with. */
  readonly storageKey: Uint8Array;
  /** The device's public key, once there was one: everybody knows the device by it. */
  readonly publicKey: string | undefined;
  readonly oneTimeKeys: OneTimeKeys;
  readonly onMade: (publicKey: string) => void;
  /** The keys are gone, damaged or out of date for good. Heard at the opening, or when that is found in use. */
  readonly onLost: () => void;
}

/** What the library calls its databases by. */
const LIBRARY_NAME = "talvero";

let lastOpening: Promise<unknown> = Promise.resolve();

/** The library looks for its IndexedDB in one global place while it opens, so two sessions must not open at once. */
function inTurn<Opened>(open: () => Promise<Opened>): Promise<Opened> {
  const opening = lastOpening.then(open);
  lastOpening = opening.catch(() => {});
  return opening;
}

/**
 * The library moves its sessions with other devices on in memory, and writes each as it then is whenever it writes one. So
 * whatever goes through them runs one after the other, and what came is on the disk with the sessions that opened it or not
 * at all: the homeserver sends it again, and a session that had moved on could open it no more.
 */
function guardSessions(machine: OlmMachine, factory: IDBFactory): void {
  const inTurn = atOnce(1);
  const { receiveSyncChanges, shareRoomKey, encryptRoomEvent, markRequestAsSent, pushSecretToVerifiedDevices } =
    machine;
  Object.assign(machine, {
    receiveSyncChanges: (...came: Parameters<typeof receiveSyncChanges>) =>
      inTurn(() => factory.together(() => receiveSyncChanges.apply(machine, came))),
    shareRoomKey: (...given: Parameters<typeof shareRoomKey>) => inTurn(() => shareRoomKey.apply(machine, given)),
    encryptRoomEvent: (...given: Parameters<typeof encryptRoomEvent>) =>
      inTurn(() => encryptRoomEvent.apply(machine, given)),
    markRequestAsSent: (...given: Parameters<typeof markRequestAsSent>) =>
      inTurn(() => markRequestAsSent.apply(machine, given)),
    pushSecretToVerifiedDevices: (name: string) => inTurn(() => pushSecretToVerifiedDevices.call(machine, name)),
  });
}

/**
 * The library asks the reader's other devices for the key backup's key only while it has none. That of an earlier backup, of
 * which the homeserver holds another by now, would keep it from that for good.
 */
function askAlsoForNewerBackup(crypto: SdkCrypto, factory: IDBFactory): void {
  const { olmMachine } = crypto;
  const { requestMissingSecretsIfNeeded } = olmMachine;
  olmMachine.requestMissingSecretsIfNeeded = async () => {
    const [held, newest] = await Promise.all([olmMachine.getBackupKeys(), crypto.getKeyBackupInfo()]);
    const heldKey = held.decryptionKey?.megolmV1PublicKey.publicKeyBase64;
    const newestKey = (newest?.auth_data as { readonly public_key?: string } | undefined)?.public_key;
    if (heldKey !== undefined && newestKey !== undefined && heldKey !== newestKey) {
      await factory.remove(`${LIBRARY_NAME}::matrix-sdk-crypto`, "backup_keys", "recovery_key_v1");
    }
    return requestMissingSecretsIfNeeded.call(olmMachine);
  };
}

/** The last run may have ended before it knew that its upload arrived. */
async function tellLeftKeys(machine: OlmMachine, oneTimeKeys: OneTimeKeys): Promise<void> {
  const { KeysUploadRequest } = await import("@matrix-org/matrix-sdk-crypto-wasm");
  for (const request of await machine.outgoingRequests()) {
    if (request instanceof KeysUploadRequest) oneTimeKeys.mayBeSent(request.body);
  }
}

/** The encryption layer, and what closes the file that it works on. */
export interface OpenKeys {
  readonly crypto: SdkCrypto;
  /** Whether something was not written, so that the layer knows more than the disk. It has to be opened anew then. */
  isAhead(): boolean;
  readonly close: () => Promise<void>;
}

/**
 * Opens the encryption layer on the file in which the device's keys lie. Where they are not those that they
 * were, the layer must not be used: nobody would know the device again.
 */
export async function openDeviceKeys(client: SdkClient, options: DeviceKeysOptions): Promise<OpenKeys> {
  const { file, storageKey, publicKey, oneTimeKeys, onMade, onLost } = options;
  const { initAsync } = await import("@matrix-org/matrix-sdk-crypto-wasm");
  await initAsync();
  const failing = (error: unknown): void => {
    if (isDamage(error)) onLost();
  };
  let factory: IDBFactory;
  try {
    factory = new IDBFactory(file, failing);
  } catch (error) {
    failing(error);
    throw error;
  }
  try {
    const crypto = await inTurn(() => {
      installIndexedDb(factory);
      return client.openCrypto(LIBRARY_NAME, storageKey);
    });
    const found = crypto.olmMachine.identityKeys.ed25519.toBase64();
    if (publicKey === undefined) onMade(found);
    else if (found !== publicKey) throw new Error("the device's keys are not those that it had");
    // A new device has sent none, and others can write to it as soon as these are there.
    if (publicKey !== undefined) await tellLeftKeys(crypto.olmMachine, oneTimeKeys);
    guardSessions(crypto.olmMachine, factory);
    askAlsoForNewerBackup(crypto, factory);
    return { crypto, isAhead: () => factory.isBehind, close: () => factory.close() };
  } catch (error) {
    await factory.close();
    // What the disk gives back without complaint and the layer can't read is gone, too.
    if (!factory.isBehind) onLost();
    throw error;
  }
}
