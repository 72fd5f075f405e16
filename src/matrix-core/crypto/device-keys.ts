import type { SdkClient } from "../session/sdk-client.ts";
import { isDamage } from "../storage/database.ts";
import { IDBFactory, installIndexedDb } from "../storage/indexed-db/factory.ts";
import type { SdkCrypto } from "./sdk-crypto.ts";

export interface DeviceKeysOptions {
  readonly file: string;
  /** What the file is sealed with. */
  readonly storageKey: Uint8Array;
  /** The device's public key, once there was one: everybody knows the device by it. */
  readonly publicKey: string | undefined;
  readonly onMade: (publicKey: string) => void;
  /** The keys are gone, damaged or out of date for good. Heard at the opening, or when that is found in use. */
  readonly onLost: () => void;
}

let lastOpening: Promise<unknown> = Promise.resolve();

/** The library looks for its IndexedDB in one global place while it opens, so two sessions must not open at once. */
function inTurn<Opened>(open: () => Promise<Opened>): Promise<Opened> {
  const opening = lastOpening.then(open);
  lastOpening = opening.catch(() => {});
  return opening;
}

/** The encryption layer, and what closes the file that it works on. */
interface OpenKeys {
  readonly crypto: SdkCrypto;
  readonly close: () => Promise<void>;
}

/**
 * Opens the encryption layer on the file in which the device's keys lie. Where they are not those that they
 * were, the layer must not be used: nobody would know the device again.
 */
export async function openDeviceKeys(client: SdkClient, options: DeviceKeysOptions): Promise<OpenKeys> {
  const { file, storageKey, publicKey, onMade, onLost } = options;
  const { initAsync } = await import("@matrix-org/matrix-sdk-crypto-wasm");
  await initAsync();
  let isDiskAtFault = false;
  const failing = (error: unknown): void => {
    isDiskAtFault = true;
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
      return client.openCrypto("talvero", storageKey);
    });
    const found = crypto.olmMachine.identityKeys.ed25519.toBase64();
    if (publicKey === undefined) onMade(found);
    else if (found !== publicKey) throw new Error("the device's keys are not those that it had");
    return { crypto, close: () => factory.close() };
  } catch (error) {
    await factory.close();
    // What the disk gives back without complaint and the layer can't read is gone, too.
    if (!isDiskAtFault) onLost();
    throw error;
  }
}
