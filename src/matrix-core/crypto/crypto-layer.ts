import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { OpenKeys } from "./device-keys.ts";

const log = new Logger("matrix-core/crypto/crypto-layer");

/** How long closing waits for what the library does by itself. */
const LIBRARY_ENDS_MS = 1000;

type State =
  /** Nobody has needed the layer yet, or it could not be opened. */
  | { readonly is: "Closed" }
  | { readonly is: "Opening"; readonly keys: Promise<OpenKeys> }
  | { readonly is: "Open"; readonly keys: OpenKeys };

interface CryptoLayerOptions {
  readonly open: () => Promise<OpenKeys>;
  /** Completes once everybody follows a layer that was opened. Nobody uses it before. */
  readonly prepare: (crypto: SdkCrypto) => Promise<void>;
  /** A layer is put away, and the next one knows nothing of what this one was told. */
  readonly onPutAway: () => void;
  readonly closing: AbortSignal;
}

/** The one encryption layer of a session: opened when it is needed, and anew once it knows more than the disk. */
export class CryptoLayer {
  readonly #options: CryptoLayerOptions;
  #state: State = { is: "Closed" };

  constructor(options: CryptoLayerOptions) {
    this.#options = options;
  }

  /** Gives the layer, and opens it where it is not open. */
  async crypto(): Promise<SdkCrypto> {
    const { closing } = this.#options;
    const state = this.#state;
    const isAhead = state.is === "Open" && state.keys.isAhead() && !closing.aborted;
    if (state.is !== "Closed" && !isAhead) return (await state.keys).crypto;
    closing.throwIfAborted();
    const opening = this.#open(isAhead ? state.keys : undefined);
    this.#state = { is: "Opening", keys: opening };
    try {
      const keys = await opening;
      this.#state = { is: "Open", keys };
      return keys.crypto;
    } catch (error) {
      log.error("the encryption could not be opened", { error });
      this.#state = { is: "Closed" };
      throw error;
    }
  }

  /** Gives the layer if there is one. */
  async opened(): Promise<SdkCrypto | undefined> {
    return (await this.#keys())?.crypto;
  }

  async close(): Promise<void> {
    const keys = await this.#keys();
    if (!keys) return;
    const { backupManager, outgoingRequestsManager } = keys.crypto;
    // The library looks for a backup and sends what it has by itself, and must not find its machine gone.
    const working = [backupManager.keyBackupCheckInProgress, outgoingRequestsManager.doProcessOutgoingRequests()];
    await within(LIBRARY_ENDS_MS, Promise.allSettled(working));
    await end(keys);
  }

  async #keys(): Promise<OpenKeys | undefined> {
    if (this.#state.is === "Closed") return undefined;
    return Promise.resolve(this.#state.keys).catch(() => undefined);
  }

  async #open(ahead: OpenKeys | undefined): Promise<OpenKeys> {
    const { open, prepare, onPutAway } = this.#options;
    if (ahead) {
      log.warn("the encryption is opened anew, as something could not be written");
      onPutAway();
      // The next one begins with what lies on the disk.
      await end(ahead);
    }
    const keys = await open();
    try {
      await prepare(keys.crypto);
      return keys;
    } catch (error) {
      await end(keys);
      throw error;
    }
  }
}

async function end({ crypto, close }: OpenKeys): Promise<void> {
  crypto.stop();
  await close();
}
