import type { KeysQueryRequest } from "@matrix-org/matrix-sdk-crypto-wasm";
import { present } from "../../shared/core-port/present.ts";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { type Content, count, record, text } from "../matrix-event.ts";
import { serverOf } from "../rooms/links.ts";
import { type Connection, homeserverError, isRequestFailure } from "../session/connection.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { MEGOLM, type RoomStore } from "../storage/room-store.ts";
import type { Changes } from "../sync/changes.ts";
import { standInFor } from "./room-stand-in.ts";
import type { OutgoingStandIn, RoomStandIn, SdkCrypto } from "./sdk-crypto.ts";
import { isUserId } from "./user-ids.ts";

const log = new Logger("matrix-core/crypto/room-keys");

/** How long an encrypted message waits for devices that changed a moment ago. */
const LEARNING_MS = 1000;
/** After one that waited in vain, a room's messages don't wait for so long: each of them would. */
const LATE_MS = 60_000;
/** A room with more invited people is no conversation that is just beginning, and each of them may be on another server. */
const MOST_INVITED = 20;
/** So often a message is encrypted anew while people's devices change. */
const MOST_PASSES = 3;

/** So long it counts that somebody has no device, and is not out of reach. */
const NOBODY_MS = 60_000;
/** So long the homeserver waits for another one. The message is to say that it does so, and not that it is silent itself. */
const OTHERS_MS = 5000;
/** Of so many people somebody can read. */
const MOST_UNREACHED = 20;

interface RoomKeysOptions {
  readonly userId: string;
  readonly connection: Pick<Connection, "request">;
  readonly rooms: RoomStore;
  readonly crypto: () => Promise<SdkCrypto>;
  readonly loadMembers: (roomId: string) => Promise<void>;
  readonly guestsOf: (roomId: string) => readonly string[];
}

/**
 * Encrypts what goes out into rooms. A message's key goes to the devices that are known by then, and whoever signs in with a
 * device that is not can never read the message there. So this looks for them first and last.
 */
export interface RoomKeys {
  /** Hands the outcome to the event. */
  encrypt(roomId: string, event: OutgoingStandIn): Promise<void>;
  devicesChanged(people: readonly string[]): void;
  /** The keys of rooms with this person went to the wrong devices: what is written next has others. */
  personChanged(person: string): void;
  /** The encryption layer is opened anew, and knows no room. */
  forget(): void;
  /** Keeps the people of the rooms that were written in, and the key of a room that somebody left, up to date. */
  membersChanged(opened: SdkCrypto, changes: Changes): void;
}

export function openRoomKeys({ userId, connection, rooms, crypto, loadMembers, guestsOf }: RoomKeysOptions): RoomKeys {
  const wasm = () => import("@matrix-org/matrix-sdk-crypto-wasm");
  const standIn = (roomId: string): RoomStandIn => standInFor(roomId, rooms, loadMembers, guestsOf);
  const registered = new Map<string, Promise<void>>();
  const deviceChanges = new Listeners<[people: readonly string[]]>();
  /** Rooms in which nobody is left whose devices were never asked for. */
  const withoutStrangers = new Set<string>();
  /** Until when a room's messages don't wait for devices. */
  const late = new Map<string, number>();

  /**
   * Asks once more for people of whom no device is known, where the homeserver has not told them. The library goes on without
   * an answer, and writes for nobody.
   */
  const learnStrangers = async (
    { olmMachine, outgoingRequestProcessor }: SdkCrypto,
    room: RoomStandIn,
  ): Promise<void> => {
    const { KeysQueryRequest, UserId } = await wasm();
    const people = new Set((await room.getEncryptionTargetMembers()).map(({ userId }) => userId));
    const isForStranger = async ({ body }: KeysQueryRequest): Promise<boolean> => {
      for (const person of Object.keys(JSON.parse(body).device_keys)) {
        const known = people.has(person) && (await olmMachine.getUserDevices(new UserId(person))).devices();
        if (known && known.length === 0) return true;
      }
      return false;
    };
    try {
      for (const question of await olmMachine.outgoingRequests()) {
        if (!(question instanceof KeysQueryRequest) || !(await isForStranger(question))) continue;
        await outgoingRequestProcessor.makeOutgoingRequest(question);
      }
    } catch (error) {
      // What is refused for good must not keep the message from those whose devices are known.
      if (!isRequestFailure(error) || homeserverError(error).mayPass) throw error;
    }
  };

  /** When the rooms were looked at in which nobody else has a device. */
  const withoutDevices = new Map<string, number>();

  /**
   * Fails where none of a room's other people could ever read a message, as their homeservers don't answer: it goes out once
   * they tell of their devices.
   */
  const demandReaders = async (
    { olmMachine, outgoingRequestProcessor }: SdkCrypto,
    room: RoomStandIn,
  ): Promise<void> => {
    if (Date.now() - (withoutDevices.get(room.roomId) ?? 0) < NOBODY_MS) return;
    const { UserId } = await wasm();
    const others = (await room.getEncryptionTargetMembers())
      .map((member) => member.userId)
      .filter((id) => id !== userId);
    if (others.length === 0 || others.length > MOST_UNREACHED) return;
    for (const person of others) {
      if ((await olmMachine.getUserDevices(new UserId(person))).devices().length > 0) return;
    }
    const device_keys = Object.fromEntries(others.map((person) => [person, []]));
    // Homeservers look for the time in either place.
    const question = { query: { timeout: OTHERS_MS }, body: { timeout: OTHERS_MS, device_keys } };
    const answer = await connection.request("POST", "/keys/query", question);
    const failures = record(record(answer)?.failures) ?? {};
    const servers = [...new Set(others.map(serverOf))];
    if (servers.every((server) => server in failures)) {
      throw new HomeserverError({ kind: "OtherServer", message: `${servers.join(", ")} doesn't answer` });
    }
    withoutDevices.set(room.roomId, Date.now());
    // The library asks a server that failed no more for a while.
    const again = olmMachine.queryKeysForUsers(others.map((person) => new UserId(person)));
    await outgoingRequestProcessor.makeOutgoingRequest(again);
  };

  /** Makes the room known to the encryption layer, which then follows its members' devices. */
  const register = (roomId: string): Promise<void> => {
    const encryption = rooms.room(roomId)?.encryption;
    if (!encryption) return Promise.resolve();
    let registration = registered.get(roomId);
    if (!registration) {
      registration = crypto().then(async (opened) => {
        await opened.onCryptoEvent(standIn(roomId), {
          getContent: () => settingsOf(encryption),
        });
        // The files may be an old copy, put back, whose key was used further on already.
        await opened.forceDiscardSession(roomId);
      });
      registration.catch(() => registered.delete(roomId));
      registered.set(roomId, registration);
    }
    return registration;
  };

  /** Asks for the devices of the invited: nobody tells where they sign in. */
  const learnInvited = async (opened: SdkCrypto, room: RoomStandIn): Promise<void> => {
    const members = await room.getEncryptionTargetMembers();
    const invited = members.filter(({ membership }) => membership === "invite").map((member) => member.userId);
    if (invited.length === 0 || invited.length > MOST_INVITED) return;
    const { UserId } = await wasm();
    const question = opened.olmMachine.queryKeysForUsers(invited.map((person) => new UserId(person)));
    await opened.outgoingRequestProcessor.makeOutgoingRequest(question);
  };

  return {
    async encrypt(roomId, event) {
      const opened = await crypto();
      await register(roomId);
      const room = standIn(roomId);
      let isForAll = false;
      const unfollow = deviceChanges.add((people) => {
        if (people.some((person) => rooms.member(rooms.ensure(roomId), person))) isForAll = false;
      });
      const isPatient = (): boolean => Date.now() >= (late.get(roomId) ?? 0);
      const invited = isPatient() ? learnInvited(opened, room) : undefined;
      invited?.catch((error: unknown) => log.debug("the devices of the invited are not known", { roomId, error }));
      try {
        await demandReaders(opened, room);
        for (let pass = 0; pass < MOST_PASSES && !isForAll; pass += 1) {
          isForAll = true;
          await opened.encryptEvent(event, room);
          if (!withoutStrangers.has(roomId)) await learnStrangers(opened, room);
          withoutStrangers.add(roomId);
          if (!isPatient()) continue;
          const learning = Promise.allSettled([invited, opened.outgoingRequestsManager.doProcessOutgoingRequests()]);
          if (!(await within(LEARNING_MS, learning))) late.set(roomId, Date.now() + LATE_MS);
        }
      } finally {
        unfollow();
      }
    },

    devicesChanged: (people) => deviceChanges.tell(people),
    forget: () => registered.clear(),

    personChanged(person) {
      for (const roomId of registered.keys()) {
        if (!rooms.member(rooms.ensure(roomId), person)) continue;
        crypto()
          .then((opened) => opened.forceDiscardSession(roomId))
          .catch((error: unknown) => log.warn("a room's key could not be thrown away", { roomId, error }));
      }
    },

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
