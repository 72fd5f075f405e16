import { Logger } from "../../shared/log.ts";
import { pause } from "../pause.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { CryptoLink } from "./crypto-link.ts";
import { canAskForKeys, type IdentityFacts } from "./recovery-state.ts";

const log = new Logger("matrix-core/crypto/missing-keys");

/** When the other devices are first asked, and the longest time between two such questions. */
const FIRST_WAIT_MS = 3000;
const LONGEST_WAIT_MS = 2 * 60_000;

/**
 * Gives what asks the reader's other devices for the account's keys that this one lacks: after its verification, or where
 * another device began a new key backup. `onCome` hears when there is nothing more to ask for.
 */
export function askingForKeys(
  { closing }: SessionContext,
  link: CryptoLink,
  onCome: () => void,
): (facts: IdentityFacts) => void {
  let isAsking = false;

  /** They hand the keys over only once they know this device as verified, and may hear of that later than of the question. */
  const ask = async (): Promise<void> => {
    const crypto = await link.crypto();
    for (let waitMs = FIRST_WAIT_MS; waitMs <= LONGEST_WAIT_MS; waitMs *= 2) {
      await pause(waitMs, closing);
      if (closing.aborted) return;
      // Nobody tells of each key that comes.
      if (!(await crypto.olmMachine.requestMissingSecretsIfNeeded())) return onCome();
      await crypto.outgoingRequestsManager.doProcessOutgoingRequests();
    }
  };

  return (facts) => {
    if (isAsking || !canAskForKeys(facts)) return;
    isAsking = true;
    ask()
      .catch((error: unknown) => log.warn("other devices could not be asked for the keys", { error }))
      .finally(() => {
        isAsking = false;
      });
  };
}
