import type { KeysQueryRequest, OlmMachine, Sas } from "@matrix-org/matrix-sdk-crypto-wasm";
import type { CryptoEventHandlerMap } from "matrix-js-sdk/lib/crypto-api/CryptoEventHandlerMap.js";
import type { CryptoApi, KeyBackupInfo, Verifier } from "matrix-js-sdk/lib/crypto-api/index.js";
import type { Content } from "../matrix-event.ts";

/** What the encryption layer asks of a room. */
export interface RoomStandIn {
  readonly roomId: string;
  getJoinedMembers(): readonly RoomMember[];
  getEncryptionTargetMembers(): Promise<readonly RoomMember[]>;
  shouldEncryptForInvitedMembers(): boolean;
  getHistoryVisibility(): string;
  getBlacklistUnverifiedDevices(): null;
}

/** What it asks of an event that is to be encrypted. */
export interface OutgoingStandIn {
  getRoomId(): string;
  getType(): string;
  getContent(): Content;
  getTxnId(): undefined;
  isState(): false;
  makeEncrypted(type: string, content: Content): void;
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
  readonly outgoingRequestProcessor: {
    makeOutgoingRequest(request: KeysQueryRequest | object): Promise<void>;
    /** Gives the answer as it is. */
    requestWithRetry(method: "POST", path: string, query: object, body: string): Promise<string>;
  };
  readonly outgoingRequestsManager: { doProcessOutgoingRequests(): Promise<void> };
  readonly backupManager: {
    readonly keyBackupCheckInProgress: Promise<unknown> | null;
    /** As it was at the last look; none where there was no backup, `undefined` where that look failed. */
    getServerBackupInfo(): Promise<KeyBackupInfo | null | undefined>;
    deleteAllKeyBackupVersions(): Promise<void>;
    /** Hands all keys to a backup, where another one was in use before. */
    enableOrSwitchKeyBackup(backup: KeyBackupInfo, before: string): Promise<void>;
  };
  readonly perSessionBackupDownloader: { onDecryptionKeyMissingError(roomId: string, sessionId: string): void };
  onIncomingKeyVerificationRequest(sender: string, transactionId: string): void;
  onCryptoEvent(room: RoomStandIn, event: { getContent(): object }): Promise<void>;
  onRoomMembership(event: { getRoomId(): string }, member: RoomMember, oldMembership?: string): void;
  onSyncCompleted(state: object): void;
  markAllTrackedUsersAsDirty(): Promise<void>;
  encryptEvent(event: OutgoingStandIn, room: RoomStandIn): Promise<void>;
  on<Name extends keyof CryptoEventHandlerMap>(event: Name, listener: CryptoEventHandlerMap[Name]): this;
  stop(): void;
}

/** A comparison of emoji, with what it would confirm. That changes where the other side begins anew. */
export interface SdkVerifier extends Verifier {
  readonly inner: Pick<Sas, "emoji" | "timedOut">;
}
