import type { Verification } from "../../shared/core-port/people.ts";
import { Listeners } from "../../shared/listeners.ts";
import type { CryptoLink } from "./crypto-link.ts";
import { hasNewIdentity } from "./new-identity.ts";

/** Whether the reader has verified people, as this device knows it; it asks no homeserver. */
export interface PersonTrust {
  verificationOf(userId: string): Promise<Verification>;
  /** Hears of people whose verification may be another one now. */
  follow(listener: (userIds: readonly string[]) => void): () => void;
}

export function personTrust(link: CryptoLink): PersonTrust {
  const listeners = new Listeners<[readonly string[]]>();
  link.whenOpen((crypto, { UserTrustStatusChanged }) => {
    crypto.on(UserTrustStatusChanged, (userId) => listeners.tell([userId]));
  });
  return {
    async verificationOf(userId) {
      const crypto = await link.crypto();
      if ((await crypto.getUserVerificationStatus(userId)).isVerified()) return "Verified";
      return (await hasNewIdentity(crypto, userId)) ? "Changed" : "NotVerified";
    },
    follow: (listener) => listeners.add(listener),
  };
}
