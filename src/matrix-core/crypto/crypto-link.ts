import { dirname } from "node:path";
import type { RoomKeyInfo } from "@matrix-org/matrix-sdk-crypto-wasm";
import type { CryptoEvent } from "matrix-js-sdk/lib/crypto-api/index.js";
import { Logger } from "../../shared/log.ts";
import { isDiskFull } from "../../shared/node/disk-space.ts";
import { atOnce } from "../at-once.ts";
import type { ChangeFeed } from "../session/changes.ts";
import type { Connection } from "../session/connection.ts";
import { homeserverError, isRequestFailure } from "../session/request-failure.ts";
import type { SdkClient } from "../session/sdk-client.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { Encryption } from "../session/session-context.ts";
import type { Database } from "../storage/database.ts";
import type { EventStore } from "../storage/event-store.ts";
import type { RoomStore } from "../storage/room-store.ts";
import type { SyncEncryption } from "../sync/sync-apply.ts";
import { CryptoLayer } from "./crypto-layer.ts";
import { openDecrypting } from "./decrypting.ts";
import { type DeviceKeysOptions, type OpenKeys, openDeviceKeys } from "./device-keys.ts";
import { keyNews, openDeviceMessages } from "./device-messages.ts";
import { openDoubtedPeople } from "./doubted-people.ts";
import { openKeyBackup } from "./key-backup.ts";
import { guardKeys } from "./key-guard.ts";
import { openLateKeys } from "./late-keys.ts";
import { handInDevice } from "./own-device.ts";
import { askForDevices } from "./people-devices.ts";
import { openRoomKeys } from "./room-keys.ts";
import { openVerificationSteps, type VerificationSteps } from "./verification-steps.ts";

const log = new Logger("matrix-core/crypto/crypto-link");

/** Events that gain nothing from encryption: what they say stands in their relation, which is never encrypted. */
const SENT_IN_THE_CLEAR = new Set(["m.reaction"]);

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
  readonly verificationSteps: Omit<VerificationSteps, "take">;
  hasKeysToBackUp(): Promise<boolean>;
  /** Hands what is not backed up yet to the key backup, as far as the time allows. */
  backUpKeys(limitMs: number): Promise<void>;
  close(): Promise<void>;
}

export function openCryptoLink(options: CryptoLinkOptions): CryptoLink {
  const { userId, deviceId, connection, database, rooms, events, changes, loadMembers, guestsOf } = options;
  const closing = new AbortController();
  const followers: CryptoFollower[] = [];
  const hasKeyNews = keyNews();

  const open = async (): Promise<OpenKeys> =>
    openDeviceKeys(await connection.client(), { ...options.keys, oneTimeKeys: connection.oneTimeKeys });

  /** Has everybody follow a layer that was opened. */
  const prepare = async (crypto: SdkCrypto): Promise<void> => {
    const { CryptoEvent } = await import("matrix-js-sdk/lib/crypto-api/index.js");
    await guardKeys({ crypto, events: CryptoEvent, userId, onWrong: roomKeys.personChanged });
    const peopleChanged = (people: readonly string[]): void => {
      retryDoubted(people);
      roomKeys.devicesChanged(people);
    };
    crypto.on(CryptoEvent.UserTrustStatusChanged, (person) => peopleChanged([person]));
    crypto.on(CryptoEvent.DevicesUpdated, peopleChanged);
    for (const follow of followers) follow(crypto, CryptoEvent);
    const keysCame = async (keys: readonly Pick<RoomKeyInfo, "roomId" | "sessionId">[]): Promise<void> => {
      for (const key of keys) lateKeys.keyCame(key.roomId.toString(), key.sessionId);
    };
    await crypto.olmMachine.registerRoomKeyUpdatedCallback(keysCame);
    // That a key will not come is told as late as a key is.
    await crypto.olmMachine.registerRoomKeysWithheldCallback(keysCame);
    // The first sync of a large account takes long.
    handInDevice(crypto).catch((error: unknown) => log.info("the device's keys go up after the first sync", { error }));
  };

  const layer = new CryptoLayer({ open, prepare, onPutAway: () => roomKeys.forget(), closing: closing.signal });
  const crypto = (): Promise<SdkCrypto> => layer.crypto();
  const keyBackup = openKeyBackup(layer, closing.signal);
  const decrypt = openDecrypting({
    userId,
    deviceId,
    crypto,
    onMissingKey: keyBackup.askFor,
    onOldCopy: options.keys.onLost,
  });

  const learnKeys = async (person: string): Promise<void> => {
    const [opened, { UserId }] = await Promise.all([crypto(), import("@matrix-org/matrix-sdk-crypto-wasm")]);
    await opened.olmMachine.updateTrackedUsers([new UserId(person)]);
    await askForDevices(opened, [person]);
  };

  const inTurn = atOnce(1);
  const takeDeviceMessages = openDeviceMessages({ userId, isMet: (person) => rooms.isMet(person), learnKeys, inTurn });
  const verificationSteps = openVerificationSteps({ userId, crypto, learnKeys, inTurn });
  const lateKeys = openLateKeys({ database, rooms, events, changes, decrypt, onDecrypted: verificationSteps.take });
  const retryDoubted = openDoubtedPeople({ database, rooms, events, retry: lateKeys.retry });
  const roomKeys = openRoomKeys({ userId, connection, rooms, changes, crypto, loadMembers, guestsOf });

  return {
    crypto,
    whenOpen: (follower) => void followers.push(follower),
    client: connection.client,
    decrypt,
    learnKeys,
    verificationSteps,
    retryLocked: lateKeys.retry,
    hasKeysToBackUp: keyBackup.hasKeysToBackUp,
    backUpKeys: keyBackup.backUpKeys,

    async prepare(roomId) {
      try {
        if (rooms.encryptionOf(roomId)) await roomKeys.prepare(roomId);
      } catch (error) {
        log.debug("the readers of a message are not known yet", { roomId, error });
      }
    },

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
      const unheard = await takeDeviceMessages(opened, answer);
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
        for (const { event, clear, live } of news) if (live) verificationSteps.take(roomId, { ...event, ...clear });
      }
    },

    async close() {
      closing.abort();
      await lateKeys.close();
      await layer.close();
    },
  };
}
