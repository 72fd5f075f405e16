import { present } from "../../shared/core-port/present.ts";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { type Content, count, text } from "../matrix-event.ts";
import { homeserverError, isRequestFailure } from "../session/connection.ts";
import { MEGOLM, type RoomStore } from "../storage/room-store.ts";
import type { Changes } from "../sync/changes.ts";
import { standInFor } from "./room-stand-in.ts";
import type { OutgoingStandIn, RoomStandIn, SdkCrypto } from "./sdk-crypto.ts";
import { isUserId } from "./user-ids.ts";

const log = new Logger("matrix-core/crypto/room-keys");

/** How long an encrypted message waits for devices that changed a moment ago. */
const LEARNING_MS = 1000;
/** A room with more invited people is no conversation that is just beginning, and each of them may be on another server. */
const MOST_INVITED = 20;
/** So often a message is encrypted anew while people's devices change. */
const MOST_PASSES = 3;

interface RoomKeysOptions {
  readonly userId: string;
  readonly rooms: RoomStore;
  readonly crypto: () => Promise<SdkCrypto>;
  readonly loadMembers: (roomId: string) => Promise<void>;
}

/**
 * Encrypts what goes out into rooms. A message's key goes to the devices that are known by then, and whoever signs in with a
 * device that is not can never read the message there. So this looks for them first and last.
 */
export interface RoomKeys {
  /** Hands the outcome to the event. */
  encrypt(roomId: string, event: OutgoingStandIn): Promise<void>;
  devicesChanged(people: readonly string[]): void;
  /** Keeps the people of the rooms that were written in, and the key of a room that somebody left, up to date. */
  membersChanged(opened: SdkCrypto, changes: Changes): void;
}

export function openRoomKeys({ userId, rooms, crypto, loadMembers }: RoomKeysOptions): RoomKeys {
  const wasm = () => import("@matrix-org/matrix-sdk-crypto-wasm");
  const registered = new Map<string, Promise<void>>();
  const deviceChanges = new Listeners<[people: readonly string[]]>();

  /** Asks for the devices of a room's people. The library goes on without an answer, and writes for nobody. */
  const learnPeople = async ({ olmMachine, outgoingRequestProcessor }: SdkCrypto, room: RoomStandIn): Promise<void> => {
    const { KeysQueryRequest, UserId } = await wasm();
    const people = await room.getEncryptionTargetMembers();
    await olmMachine.updateTrackedUsers(people.map((person) => new UserId(person.userId)));
    const questions = (await olmMachine.outgoingRequests()).filter((request) => request instanceof KeysQueryRequest);
    try {
      await Promise.all(questions.map((question) => outgoingRequestProcessor.makeOutgoingRequest(question)));
    } catch (error) {
      // What is refused for good must not keep the message from those whose devices are known.
      if (!isRequestFailure(error) || homeserverError(error).mayPass) throw error;
    }
  };

  /** Makes the room known to the encryption layer, which then follows its members' devices. */
  const register = (roomId: string): Promise<void> => {
    const encryption = rooms.room(roomId)?.encryption;
    if (!encryption) return Promise.resolve();
    let registration = registered.get(roomId);
    if (!registration) {
      registration = crypto().then(async (opened) => {
        const room = standInFor(roomId, rooms, loadMembers);
        await opened.onCryptoEvent(room, { getContent: () => settingsOf(encryption) });
        // The files may be an old copy, put back, whose key was used further on already.
        await opened.forceDiscardSession(roomId);
        await learnPeople(opened, room);
      });
      registration.catch(() => registered.delete(roomId));
      registered.set(roomId, registration);
    }
    return registration;
  };

  /** Asks for the devices that changed lately, and for those of the invited: nobody tells where they sign in. */
  const learnChanges = async (opened: SdkCrypto, room: RoomStandIn): Promise<void> => {
    const isForInvited = room.shouldEncryptForInvitedMembers();
    const invited = isForInvited ? rooms.memberIds(rooms.ensure(room.roomId), "invite").filter(isUserId) : [];
    if (invited.length > 0 && invited.length <= MOST_INVITED) {
      const { UserId } = await wasm();
      const question = opened.olmMachine.queryKeysForUsers(invited.map((person) => new UserId(person)));
      await opened.outgoingRequestProcessor.makeOutgoingRequest(question);
    }
    await opened.outgoingRequestsManager.doProcessOutgoingRequests();
  };

  return {
    async encrypt(roomId, event) {
      await register(roomId);
      const opened = await crypto();
      const room = standInFor(roomId, rooms, loadMembers);
      let isForAll = false;
      const unfollow = deviceChanges.add((people) => {
        if (people.some((person) => rooms.member(rooms.ensure(roomId), person))) isForAll = false;
      });
      try {
        for (let pass = 0; pass < MOST_PASSES && !isForAll; pass += 1) {
          isForAll = true;
          await opened.encryptEvent(event, room);
          const learning = learnChanges(opened, room).catch((error: unknown) =>
            log.debug("people's devices could not be asked for", { roomId, error }),
          );
          await within(LEARNING_MS, learning);
        }
      } finally {
        unfollow();
      }
    },

    devicesChanged: (people) => deviceChanges.tell(people),

    membersChanged(opened, { rooms: changed }) {
      for (const { room, roomId, state } of changed.values()) {
        if (!registered.has(roomId)) continue;
        for (const { type, state_key } of state) {
          if (type !== "m.room.member" || !isUserId(state_key)) continue;
          const membership = rooms.member(room, state_key)?.membership ?? "leave";
          opened.onRoomMembership({ getRoomId: () => roomId }, { userId: state_key, membership });
          if (membership !== "join" && state_key !== userId) void opened.forceDiscardSession(roomId);
        }
      }
    },
  };
}

/** How a room is encrypted. Where its settings were redacted, others go on as before, and so does this device. */
function settingsOf({ algorithm, rotation_period_ms, rotation_period_msgs }: Content): object {
  return present({
    algorithm: text(algorithm) ?? MEGOLM,
    rotation_period_ms: count(rotation_period_ms),
    rotation_period_msgs: count(rotation_period_msgs),
  });
}
