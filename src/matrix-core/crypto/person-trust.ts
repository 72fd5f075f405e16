import type { Verification } from "../../shared/core-port/people.ts";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import { isUserId } from "../session/user-ids.ts";
import type { CryptoLink } from "./crypto-link.ts";
import { verificationOf } from "./verification-of.ts";

const log = new Logger("matrix-core/crypto/person-trust");

/** Whether the reader has verified people, as this device knows it. */
export interface PersonTrust {
  /** It asks no homeserver. Not yet verified, for all that is known, while the encryption can't be asked. */
  verificationOf(userId: string): Promise<Verification>;
  /**
   * Asks for the identities of those whom this device doesn't know yet, and follows them from now on: the reader may have
   * verified them on another device. Never fails.
   */
  learn(userIds: readonly string[]): Promise<void>;
  /** Hears of people whose verification may be another one now. */
  follow(listener: (userIds: readonly string[]) => void): () => void;
}

export function personTrust(link: CryptoLink): PersonTrust {
  const listeners = new Listeners<[readonly string[]]>();
  /** Whom the encryption layer follows, as far as this run has seen to it. */
  const learnt = new Set<string>();
  link.whenOpen((crypto, { UserTrustStatusChanged }) => {
    crypto.on(UserTrustStatusChanged, (userId) => listeners.tell([userId]));
  });
  return {
    async verificationOf(userId) {
      try {
        return await verificationOf(await link.crypto(), userId);
      } catch (error) {
        log.debug("a person's verification could not be read", { userId, error });
        return "NotVerified";
      }
    },
    async learn(userIds) {
      const news = userIds.filter((userId) => isUserId(userId) && !learnt.has(userId));
      if (news.length === 0) return;
      try {
        const [{ olmMachine, outgoingRequestsManager }, { UserId }] = await Promise.all([
          link.crypto(),
          import("@matrix-org/matrix-sdk-crypto-wasm"),
        ]);
        await olmMachine.updateTrackedUsers(news.map((userId) => new UserId(userId)));
        for (const userId of news) learnt.add(userId);
        await outgoingRequestsManager.doProcessOutgoingRequests();
      } catch (error) {
        log.debug("people's identities could not be asked for", { error });
      }
    },
    follow: (listener) => listeners.add(listener),
  };
}
