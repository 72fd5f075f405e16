import type { Content } from "../matrix-event.ts";
import type { OutgoingStandIn } from "../session/sdk-crypto.ts";

/** Answers for an event that is to be encrypted what the encryption layer asks, which hands the outcome to `encrypted`. */
export function standInForOutgoing(
  roomId: string,
  type: string,
  content: Content,
  encrypted: (type: string, content: Content) => void,
): OutgoingStandIn {
  return {
    getRoomId: () => roomId,
    getType: () => type,
    getContent: () => content,
    getTxnId: () => undefined,
    isState: () => false,
    makeEncrypted: encrypted,
  };
}
