import type { Content, MatrixEvent } from "../matrix-event.ts";
import type { IncomingStandIn, OutgoingStandIn } from "../session/sdk-crypto.ts";

/** Answers for an event in the clear what the encryption layer asks of one that came with a sync. */
export function standInForIncoming(roomId: string, event: MatrixEvent): IncomingStandIn {
  return {
    getRoomId: () => roomId,
    getId: () => event.event_id,
    getType: () => event.type,
    getSender: () => event.sender,
    getStateKey: () => event.state_key,
    getContent: () => event.content,
    getTs: () => event.origin_server_ts,
    getUnsigned: () => event.unsigned ?? {},
    isState: () => event.state_key !== undefined,
    isEncrypted: () => false,
    isDecryptionFailure: () => false,
  };
}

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
