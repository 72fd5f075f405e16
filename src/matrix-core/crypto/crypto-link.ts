import { dirname } from "node:path";
import type { RoomKeyInfo } from "@matrix-org/matrix-sdk-crypto-wasm";
import type { CryptoEvent } from "matrix-js-sdk/lib/crypto-api/index.js";
import { Logger } from "../../shared/log.ts";
import { isDiskFull } from "../../shared/node/disk-space.ts";
import { within } from "../../shared/within.ts";
import { atOnce } from "../at-once.ts";
import { readBareEvent } from "../event-reader.ts";
import { type MatrixEvent, text, VERIFICATION_REQUEST } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import type { ChangeFeed } from "../session/changes.ts";
import { type Connection, homeserverError, isRequestFailure } from "../session/connection.ts";
import type { SdkClient } from "../session/sdk-client.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { Encryption } from "../session/session-context.ts";
import type { Database } from "../storage/database.ts";
import type { EventStore, Lock } from "../storage/event-store.ts";
import type { RoomStore } from "../storage/room-store.ts";
import type { SyncEncryption } from "../sync/sync-apply.ts";
import { type DeviceKeysOptions, type OpenKeys, openDeviceKeys } from "./device-keys.ts";
import { keyNews, takeDeviceMessages } from "./device-messages.ts";
import { standInForIncoming } from "./event-stand-in.ts";
import { guardKeys } from "./key-guard.ts";
import { openLateKeys } from "./late-keys.ts";
import { openRoomKeys } from "./room-keys.ts";
import { verificationOf } from "./verification-of.ts";

const log = new Logger("matrix-core/crypto/crypto-link");

/** Events that gain nothing from encryption: what they say stands in their relation, which is never encrypted. */
const SENT_IN_THE_CLEAR = new Set(["m.reaction"]);

const DECRYPTED_AT_ONCE = 16;

/**
 * A device hands a new message's key to the backup some seconds later. Whoever signs in meanwhile finds it there only when
 * they ask again, which is worth the while for messages that are not older than this.
 */
const RECENT_MS = 10 * 60_000;
const ASKED_AGAIN_AFTER_MS = [6000, 10_000, 60_000];

const TRUST_SETTLES_MS = 100;

/** How long closing waits for what the library does by itself. */
const LIBRARY_ENDS_MS = 1000;

/** The library tells the sender's reason in these words only. */
const WITHHELD_FROM_UNVERIFIED = "The sender has disabled encrypting to unverified devices.";

interface CryptoLinkOptions {
  readonly userId: string;
  readonly deviceId: string;
  readonly keys: Omit<DeviceKeysOptions, "oneTimeKeys">;
  readonly connection: Connection;
  readonly database: Database;
  readonly rooms: RoomStore;
  readonly events: EventStore;
  readonly changes: ChangeFeed;
  readonly loadMembers: (roomId: string) => Promise<void>;
  /** Whom the homeserver has yet to invite to a room. They can read what is written there meanwhile. */
  readonly guestsOf: (roomId: string) => readonly string[];
}

/** Follows what the encryption layer tells; called before anything of a sync reaches it. */
type CryptoFollower = (crypto: SdkCrypto, events: typeof CryptoEvent) => void;

/** The only way to the SDK's encryption layer. Whatever needs it waits until it is open. */
export interface CryptoLink extends Encryption, SyncEncryption {
  crypto(): Promise<SdkCrypto>;
  /** For families while they start. */
  whenOpen(follower: CryptoFollower): void;
  /** The SDK's line to the homeserver, for what its encryption layer keeps there. */
  client(): Promise<SdkClient>;
  /** Asks for a person's identity and devices and follows them from now on. */
  learnKeys(userId: string): Promise<void>;
  hasKeysToBackUp(): Promise<boolean>;
  /** Hands what is not backed up yet to the key backup, as far as the time allows. */
  backUpKeys(limitMs: number): Promise<void>;
  close(): Promise<void>;
}

export function openCryptoLink(options: CryptoLinkOptions): CryptoLink {
  const { userId, deviceId, connection, database, rooms, events, changes, loadMembers, guestsOf } = options;
  const wasm = () => import("@matrix-org/matrix-sdk-crypto-wasm");
  const inTurn = atOnce(DECRYPTED_AT_ONCE);
  const followers: CryptoFollower[] = [];
  const askedFor = new Set<string>();
  const hasKeyNews = keyNews();
  const closing = new AbortController();
  let keys: OpenKeys | undefined;
  let opening: Promise<SdkCrypto> | undefined;

  const open = async (isFree?: Promise<void>): Promise<SdkCrypto> => {
    const [client] = await Promise.all([connection.client(), isFree]);
    keys = await openDeviceKeys(client, { ...options.keys, oneTimeKeys: connection.oneTimeKeys });
    const { crypto } = keys;
    const { CryptoEvent } = await import("matrix-js-sdk/lib/crypto-api/index.js");
    await guardKeys({ crypto, events: CryptoEvent, userId, onWrong: roomKeys.personChanged });
    for (const follow of followers) follow(crypto, CryptoEvent);
    const keysCame = async (keys: readonly Pick<RoomKeyInfo, "roomId" | "sessionId">[]): Promise<void> => {
      for (const key of keys) lateKeys.keyCame(key.roomId.toString(), key.sessionId);
    };
    await crypto.olmMachine.registerRoomKeyUpdatedCallback(keysCame);
    // That a key will not come is told as late as a key is.
    await crypto.olmMachine.registerRoomKeysWithheldCallback(keysCame);
    return crypto;
  };

  /** Puts a layer away that knows more than the disk: the next one begins with what lies there. */
  const putAway = async ({ crypto, close }: OpenKeys): Promise<void> => {
    log.warn("the encryption is opened anew, as something could not be written");
    keys = undefined;
    roomKeys.forget();
    crypto.stop();
    await close();
  };

  const crypto = (): Promise<SdkCrypto> => {
    const isFree = keys?.isAhead() && !closing.signal.aborted ? putAway(keys) : undefined;
    if (opening && !isFree) return opening;
    opening = open(isFree).catch((error: unknown) => {
      log.error("the encryption could not be opened", { error });
      opening = undefined;
      throw error;
    });
    return opening;
  };

  const decrypt: Encryption["decrypt"] = (roomId, event) => inTurn(() => decryptNow(roomId, event));

  const decryptNow: Encryption["decrypt"] = async (roomId, event) => {
    const [layer, { DecryptionSettings, RoomId, ShieldStateCode, TrustRequirement }] = await Promise.all([
      crypto(),
      wasm(),
    ]);
    try {
      const opened = await layer.olmMachine.decryptRoomEvent(
        JSON.stringify(event),
        new RoomId(roomId),
        new DecryptionSettings(TrustRequirement.Untrusted),
      );
      // The library opens these all the same. A homeserver could put anybody's words into anybody's mouth.
      const { code } = opened.shieldState(false);
      const { MismatchedSender, UnknownDevice, UnsignedDevice, VerificationViolation } = ShieldStateCode;
      if (code === MismatchedSender) return { locked: "forged" };
      const isUnsigned = code === UnsignedDevice || code === UnknownDevice;
      if ((isUnsigned || code === VerificationViolation) && event.sender !== userId) {
        const verification = await verificationOf(layer, event.sender);
        if (verification === "Changed") return { locked: "identity" };
        if (verification === "Verified" && isUnsigned) return { locked: "device" };
      }
      const clear = readBareEvent(JSON.parse(opened.event));
      return clear ? { type: clear.type, content: clear.content } : { locked: "broken" };
    } catch (error) {
      const locked = await lockOf(error);
      if (await isMissingOwnKey(event, error)) {
        log.warn("this device sent a message with a key that it doesn't have: its files are an old copy", { roomId });
        options.keys.onLost();
      }
      if (locked !== "broken") {
        askBackup(roomId, event).catch((error: unknown) => log.warn("a key could not be asked for", { error }));
      }
      return { locked };
    }
  };

  const askBackup = async (roomId: string, { content, origin_server_ts }: MatrixEvent): Promise<void> => {
    const session = text(content.session_id);
    if (session === undefined) return;
    const { perSessionBackupDownloader } = await crypto();
    perSessionBackupDownloader.onDecryptionKeyMissingError(roomId, session);
    if (askedFor.has(session) || Date.now() - origin_server_ts > RECENT_MS) return;
    askedFor.add(session);
    for (const ms of ASKED_AGAIN_AFTER_MS) {
      await pause(ms, closing.signal);
      if (closing.signal.aborted) return;
      perSessionBackupDownloader.onDecryptionKeyMissingError(roomId, session);
    }
  };

  /** Whether this device sent the event and lacks the key: it keeps each one that it makes before it uses it. */
  const isMissingOwnKey = async ({ sender, content, unsigned }: MatrixEvent, error: unknown): Promise<boolean> => {
    if (sender !== userId || unsigned?.transaction_id === undefined) return false;
    // The store keeps also what an earlier device sent whose keys were lost.
    if (content.device_id !== deviceId) return false;
    const { DecryptionErrorCode, MegolmDecryptionError } = await wasm();
    return error instanceof MegolmDecryptionError && error.code === DecryptionErrorCode.MissingRoomKey;
  };

  const lockOf = async (error: unknown): Promise<Lock> => {
    const { DecryptionErrorCode, MegolmDecryptionError } = await wasm();
    if (!(error instanceof MegolmDecryptionError)) return "keys";
    const { code, maybe_withheld: withheld } = error;
    if (code !== DecryptionErrorCode.MissingRoomKey && code !== DecryptionErrorCode.UnknownMessageIndex)
      return "broken";
    if (withheld === undefined) return "keys";
    return withheld === WITHHELD_FROM_UNVERIFIED ? "unverified" : "withheld";
  };

  const learnKeys = async (person: string): Promise<void> => {
    const [{ olmMachine, outgoingRequestProcessor }, { UserId }] = await Promise.all([crypto(), wasm()]);
    await olmMachine.updateTrackedUsers([new UserId(person)]);
    await outgoingRequestProcessor.makeOutgoingRequest(olmMachine.queryKeysForUsers([new UserId(person)]));
  };

  /** Hands on what belongs to a verification that runs in a room. */
  const tellVerification = async (roomId: string, event: MatrixEvent): Promise<void> => {
    const isRequest = event.type === "m.room.message" && event.content.msgtype === VERIFICATION_REQUEST;
    if (!isRequest && !event.type.startsWith("m.key.verification.")) return;
    const opened = await crypto();
    // The identity must be known before the verification begins, or only the device is verified.
    if (isRequest) await learnKeys(event.sender);
    await opened.onLiveEventFromSync(standInForIncoming(roomId, event));
  };
  const verificationCame = (roomId: string, event: MatrixEvent): void => {
    tellVerification(roomId, event).catch((error: unknown) =>
      log.warn("a step of a verification could not be taken", { error }),
    );
  };

  const lateKeys = openLateKeys({
    database,
    rooms,
    events,
    changes,
    decrypt,
    onDecrypted: verificationCame,
  });

  // Once the reader has verified a person anew, or wants that no more, what was kept back may be read; and once that person
  // has signed their device.
  const trustChanged = new Set<string>();
  const openDoubted = (): void => {
    const people = [...trustChanged];
    trustChanged.clear();
    if (!database.isOpen) return;
    for (const room of events.roomsInDoubt(people)) {
      const roomId = rooms.idOf(room);
      if (roomId !== undefined) void lateKeys.retry(roomId).catch(() => undefined);
    }
  };
  const doubtAgain = (people: readonly string[]): void => {
    // One answer about a large room's members tells of thousands.
    if (trustChanged.size === 0) setTimeout(openDoubted, TRUST_SETTLES_MS).unref();
    for (const person of people) trustChanged.add(person);
  };
  followers.push((crypto, { DevicesUpdated, UserTrustStatusChanged }) => {
    crypto.on(UserTrustStatusChanged, (person) => doubtAgain([person]));
    crypto.on(DevicesUpdated, doubtAgain);
  });

  const roomKeys = openRoomKeys({ userId, connection, rooms, changes, crypto, loadMembers, guestsOf });
  followers.push((crypto, { DevicesUpdated, UserTrustStatusChanged }) => {
    crypto.on(DevicesUpdated, (people) => roomKeys.devicesChanged(people));
    crypto.on(UserTrustStatusChanged, (person) => roomKeys.devicesChanged([person]));
  });

  return {
    crypto,
    whenOpen: (follower) => void followers.push(follower),
    client: connection.client,
    decrypt,
    learnKeys,
    retryLocked: lateKeys.retry,

    async encrypt(roomId, type, content) {
      if (!rooms.encryptionOf(roomId) || SENT_IN_THE_CLEAR.has(type)) return { type, content };
      try {
        return await roomKeys.encrypt(roomId, type, content);
      } catch (error) {
        throw isRequestFailure(error) ? homeserverError(error) : error;
      }
    },

    async takeKeys(answer, whole) {
      const opened = await crypto();
      if (whole) await opened.markAllTrackedUsersAsDirty();
      if (!hasKeyNews(answer) && !whole) return;
      if (isDiskFull(dirname(options.keys.file))) throw new Error("the disk has no room for the keys that came");
      const unheard = await takeDeviceMessages(opened, answer, learnKeys);
      // Whoever sent what can't be opened needs new sessions, and the rooms' keys through them.
      roomKeys.devicesChanged(whole ? undefined : [...unheard, ...(answer.device_lists?.changed ?? [])]);
    },

    afterSync(step) {
      crypto()
        .then((opened) => {
          roomKeys.membersChanged(opened, step);
          opened.onSyncCompleted({});
        })
        .catch((error: unknown) => log.warn("the encryption could not follow a sync", { error }));
      for (const { roomId, events: news } of step.rooms.values()) {
        for (const { event, clear, live } of news) if (live) verificationCame(roomId, { ...event, ...clear });
      }
    },

    async hasKeysToBackUp() {
      const opened = await opening?.catch(() => undefined);
      if (!opened) return false;
      if ((await opened.getActiveSessionBackupVersion()) === null) return false;
      const { total, backedUp } = await opened.olmMachine.roomKeyCounts();
      return total > backedUp;
    },

    async backUpKeys(limitMs) {
      if (!(await this.hasKeysToBackUp())) return;
      let isLate = false;
      const upload = async (): Promise<void> => {
        const opened = await crypto();
        while (!isLate) {
          const request = await opened.olmMachine.backupRoomKeys();
          if (!request) return;
          await opened.outgoingRequestProcessor.makeOutgoingRequest(request);
        }
      };
      const done = upload().catch((error: unknown) => log.warn("the last keys were not backed up", { error }));
      isLate = !(await within(limitMs, done));
    },

    async close() {
      closing.abort();
      await lateKeys.close();
      const opened = await opening?.catch(() => undefined);
      if (opened) {
        // The library looks for a backup and sends what it has by itself, and must not find its machine gone.
        const working = [
          opened.backupManager.keyBackupCheckInProgress,
          opened.outgoingRequestsManager.doProcessOutgoingRequests(),
        ];
        await within(LIBRARY_ENDS_MS, Promise.allSettled(working));
      }
      opened?.stop();
      await keys?.close();
    },
  };
}
