import type { CryptoCallbacks } from "matrix-js-sdk/lib/crypto-api/index.js";

/** A recovery key while it is needed, and no longer. */
export interface RecoveryKeyHolder {
  /** How the encryption layer asks for the key, and hands over one that it has just made. */
  readonly callbacks: CryptoCallbacks;
  /** The id of the key that is held. */
  id(): string | undefined;
  /** Holds the key while `work` runs; without one, the key that `work` makes. */
  during<Result>(key: HeldKey | undefined, work: () => Promise<Result>): Promise<Result>;
}

interface HeldKey {
  readonly id: string;
  readonly key: Uint8Array<ArrayBuffer>;
}

export function recoveryKeyHolder(): RecoveryKeyHolder {
  let held: HeldKey | undefined;
  return {
    callbacks: {
      async getSecretStorageKey({ keys }) {
        return held && held.id in keys ? [held.id, held.key] : null;
      },
      cacheSecretStorageKey(id, _, key) {
        held = { id, key };
      },
    },
    id: () => held?.id,
    async during(key, work) {
      held = key;
      try {
        return await work();
      } finally {
        held = undefined;
      }
    },
  };
}
