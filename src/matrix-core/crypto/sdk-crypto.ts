import type { KeysQueryRequest, OlmMachine } from "@matrix-org/matrix-sdk-crypto-wasm";
import type { MatrixClient, MatrixEvent as SdkEvent } from "matrix-js-sdk";
import type { CryptoEventHandlerMap } from "matrix-js-sdk/lib/crypto-api/CryptoEventHandlerMap.js";
import type { CryptoApi } from "matrix-js-sdk/lib/crypto-api/index.js";

/** What the encryption layer asks of a room. */
export interface RoomStandIn {
  readonly roomId: string;
  getJoinedMembers(): readonly RoomMember[];
  getEncryptionTargetMembers(): Promise<readonly RoomMember[]>;
  shouldEncryptForInvitedMembers(): boolean;
  getHistoryVisibility(): string;
  getBlacklistUnverifiedDevices(): null;
}

export interface RoomMember {
  readonly userId: string;
  readonly membership: string;
}

/**
 * The SDK's encryption layer with the parts that its public types leave out. They can change with any version, so the
 * version is pinned, nothing else in the core touches them, and the tests with two devices run on every upgrade.
 */
export interface SdkCrypto extends CryptoApi {
  readonly olmMachine: OlmMachine;
  readonly outgoingRequestProcessor: { makeOutgoingRequest(request: KeysQueryRequest | object): Promise<void> };
  readonly outgoingRequestsManager: { doProcessOutgoingRequests(): Promise<void> };
  readonly backupManager: { readonly keyBackupCheckInProgress: Promise<unknown> | null };
  readonly perSessionBackupDownloader: { onDecryptionKeyMissingError(roomId: string, sessionId: string): void };
  onIncomingKeyVerificationRequest(sender: string, transactionId: string): void;
  onCryptoEvent(room: RoomStandIn, event: { getContent(): object }): Promise<void>;
  onRoomMembership(event: { getRoomId(): string }, member: RoomMember, oldMembership?: string): void;
  onSyncCompleted(state: object): void;
  markAllTrackedUsersAsDirty(): Promise<void>;
  onLiveEventFromSync(event: SdkEvent): Promise<void>;
  encryptEvent(event: SdkEvent, room: RoomStandIn): Promise<void>;
  on<Name extends keyof CryptoEventHandlerMap>(event: Name, listener: CryptoEventHandlerMap[Name]): this;
  stop(): void;
}

export function sdkCrypto(client: MatrixClient): SdkCrypto {
  const crypto = client.getCrypto();
  if (!crypto) throw new Error("the encryption is not open");
  return crypto as unknown as SdkCrypto;
}
