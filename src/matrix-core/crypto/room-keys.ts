import { present } from "../../shared/core-port/present.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { allEnded, atOnce } from "../at-once.ts";
import { type Content, count, text } from "../matrix-event.ts";
import type { ChangeFeed, Changes } from "../session/changes.ts";
import type { Connection } from "../session/connection.ts";
import type { RoomStandIn, SdkCrypto } from "../session/sdk-crypto.ts";
import { isUserId } from "../session/user-ids.ts";
import { MEGOLM, type RoomStore } from "../storage/room-store.ts";
import { standInForOutgoing } from "./event-stand-in.ts";
import { askForDevices, hasReaders, learnStrangers } from "./people-devices.ts";
import { readersOf, standInFor } from "./room-stand-in.ts";

const log = new Logger("matrix-core/crypto/room-keys");

/** How long an encrypted message waits for devices that changed a moment ago. */
const LEARNING_MS = 1000;
/** After one that waited in vain, a room's messages don't wait for so long: each of them would. */
const LATE_MS = 60_000;
/** So long the next message makes do with what was answered as its writer began: the invited hardly sign in meanwhile. */
const EARLY_MS = 5000;
/** A room with more invited people is no conversation that is just beginning, and each of them may be on another server. */
const MOST_INVITED = 20;
/** So often a message is encrypted anew while people's devices change. */
const MOST_PASSES = 3;

/** So long it counts that somebody has no device, and is not out of reach. */
const NOBODY_MS = 60_000;
/** Nobody tells when a device can be reached that could not: after so long the key is offered anew to whoever lacks it. */
const REACH_MS = 5 * 60_000;
/** So long and so often a key is used where its room doesn't say, and so often at most. */
const KEY_MS = 7 * 24 * 3_600_000;
const KEY_MESSAGES = 100;
const MOST_KEY_MESSAGES = 10_000;

/**
 * Whom a room's key was handed out to. The library would look at all their devices for each message, and there may be
 * thousands. While it is certain that nothing has changed, a message needs the key alone.
 */
interface Reach {
  readonly people: ReadonlySet<string>;
  readonly invited: readonly string[];
  /** Those of them whom the homeserver has yet to invite. */
  readonly guests: string;
  /** Set once somebody may have come, gone, or have other devices. */
  isInDoubt: boolean;
  /**
   * The library ends for good where it is to use a key for longer, or more often, than the room allows, and where the clock was
   * set back to before the key was made.
   */
  since: number;
  until: number;
  messagesLeft: number;
}

/** A room that was written in since the encryption was opened. */
interface WrittenRoom {
  readonly registered: Promise<void>;
  readonly settings: KeySettings;
  /** A message has its place under the key before the next one looks whether there is one left. */
  readonly inTurn: <Result>(job: () => Promise<Result>) => Promise<Result>;
  reach?: Reach | undefined;
  session?: unknown;
  /** The key was made then or later. */
  keySince: number;
  /** Since when a key is handed out that no message went out with yet. */
  handingOutSince?: number | undefined;
  /** Nobody is left whose devices were never asked for. */
  hasNoStrangers: boolean;
  /** Until when its messages don't wait for devices. */
  lateUntil: number;
  /** What its next message would wait for is under way. */
  isPreparing: boolean;
  /** The question for the devices of the invited, where the next message has begun, and until when its answer holds. */
  early?: { readonly invited: Promise<void>; readonly until: number } | undefined;
}

interface RoomKeysOptions {
  readonly userId: string;
  readonly connection: Pick<Connection, "request">;
  readonly rooms: RoomStore;
  readonly changes: ChangeFeed;
  readonly crypto: () => Promise<SdkCrypto>;
  readonly loadMembers: (roomId: string) => Promise<void>;
  readonly guestsOf: (roomId: string) => readonly string[];
}

/**
 * Encrypts what goes out into rooms. A message's key goes to the devices that are known by then, and whoever signs in with a
 * device that is not can never read the message there. So this looks for them first and last.
 */
interface RoomKeys {
  /** Does for the next message what it would wait for: its writer has begun. */
  prepare(roomId: string): Promise<void>;
  encrypt(roomId: string, type: string, content: Content): Promise<Encrypted>;
  /** These people's devices or their trust are others, or may be; everybody's where none are named. */
  devicesChanged(people?: readonly string[]): void;
  /** The keys of rooms with this person went to the wrong devices: what is written next has others. */
  personChanged(person: string): void;
  /** The encryption layer is opened anew, and knows no room. */
  forget(): void;
  /** Keeps the people of the rooms that were written in, and the key of a room that somebody left, up to date. */
  membersChanged(opened: SdkCrypto, changes: Changes): void;
}

interface Encrypted {
  readonly type: string;
  readonly content: Content;
}

const NOTHING: Encrypted = { type: "m.room.message", content: {} };

export function openRoomKeys(options: RoomKeysOptions): RoomKeys {
  const { userId, connection, rooms, changes, crypto, loadMembers, guestsOf } = options;
  const standIn = (roomId: string): RoomStandIn => standInFor(roomId, rooms, loadMembers, guestsOf);
  const written = new Map<string, WrittenRoom>();

  const writtenRoom = (roomId: string): WrittenRoom => {
    const known = written.get(roomId);
    if (known) return known;
    const settings = settingsOf(rooms.encryptionOf(roomId) ?? {});
    const room: WrittenRoom = {
      registered: register(roomId, settings),
      settings,
      inTurn: atOnce(1),
      keySince: 0,
      hasNoStrangers: false,
      lateUntil: 0,
      isPreparing: false,
    };
    written.set(roomId, room);
    room.registered.catch(() => written.get(roomId) === room && written.delete(roomId));
    return room;
  };

  /** Makes the room known to the encryption layer, which then follows its members' devices. */
  const register = async (roomId: string, settings: KeySettings): Promise<void> => {
    const opened = await crypto();
    await opened.onCryptoEvent(standIn(roomId), { getContent: () => settings });
    // The files may be an old copy, put back, whose key was used further on already.
    await opened.forceDiscardSession(roomId);
  };

  /** Whom the key of what is written in a room goes to now. */
  const reachOf = async (roomId: string): Promise<Reach> => {
    await loadMembers(roomId);
    const guests = guestsOf(roomId);
    const readers = readersOf(rooms, roomId, guests);
    const invited = readers.filter(({ membership }) => membership === "invite");
    return {
      people: new Set(readers.map((reader) => reader.userId)),
      invited: invited.map((reader) => reader.userId),
      guests: String(guests),
      isInDoubt: false,
      since: 0,
      until: 0,
      messagesLeft: 0,
    };
  };

  /** Asks for the devices of the invited: nobody tells where they sign in. */
  const learnInvited = async (opened: SdkCrypto, roomId: string, { reach }: WrittenRoom): Promise<void> => {
    try {
      const { invited } = reach ?? (await reachOf(roomId));
      if (invited.length > 0 && invited.length <= MOST_INVITED) await askForDevices(opened, invited);
    } catch (error) {
      log.debug("the devices of the invited are not known", { roomId, error });
    }
  };

  /** Hands a room's key to whoever may lack it, and encrypts with it. */
  const encryptForAll = async (opened: SdkCrypto, roomId: string, room: WrittenRoom, clear: Encrypted) => {
    const startedAt = Date.now();
    room.handingOutSince ??= startedAt;
    const reach = await reachOf(roomId);
    room.reach = reach;
    const others = [...reach.people].filter((person) => person !== userId);
    const lookAgainMs = (await hasReaders(opened, connection, userId, others)) ? REACH_MS : NOBODY_MS;
    let encrypted = clear;
    const event = standInForOutgoing(roomId, clear.type, clear.content, (type, content) => {
      encrypted = { type, content };
    });
    // The library asks for the content once it has the key, and handing that out can take as long as the machine sleeps.
    const getContent = (): Content => {
      const tookMs = Date.now() - startedAt;
      if (tookMs < 0 || tookMs > REACH_MS) throw new Error("the key may be over by now");
      return clear.content;
    };
    await opened.encryptEvent({ ...event, getContent }, standIn(roomId));
    reach.since = Date.now();
    const { session_id: session, ciphertext } = encrypted.content;
    if (room.session !== session) room.keySince = room.handingOutSince;
    room.session = session;
    room.handingOutSince = undefined;
    const { rotation_period_ms: keyMs = KEY_MS, rotation_period_msgs: keyMessages = KEY_MESSAGES } = room.settings;
    reach.until = Math.min(startedAt + lookAgainMs, room.keySince + Math.min(keyMs, KEY_MS) - REACH_MS);
    reach.messagesLeft = Math.min(keyMessages, MOST_KEY_MESSAGES) - messageIndex(text(ciphertext) ?? "") - 1;
    return { encrypted, reach };
  };

  /** Whether everybody who reads in a room is certain to have its key, which is good for one more message. */
  const isSure = (roomId: string, { since, until, guests, messagesLeft }: Reach): boolean => {
    const now = Date.now();
    return since <= now && now < until && guests === String(guestsOf(roomId)) && messagesLeft > 0;
  };

  const encryptOnce = async (opened: SdkCrypto, roomId: string, room: WrittenRoom, clear: Encrypted) => {
    const { RoomId } = await import("@matrix-org/matrix-sdk-crypto-wasm");
    const { reach } = room;
    if (!reach || !isSure(roomId, reach)) return encryptForAll(opened, roomId, room, clear);
    reach.messagesLeft -= 1;
    const { olmMachine } = opened;
    const content = await olmMachine.encryptRoomEvent(new RoomId(roomId), clear.type, JSON.stringify(clear.content));
    return { encrypted: { type: "m.room.encrypted", content: JSON.parse(content) }, reach };
  };

  const doubt = (room: WrittenRoom | undefined): void => {
    if (!room?.reach) return;
    room.reach.isInDoubt = true;
    room.reach = undefined;
  };

  const discardKey = async (opened: SdkCrypto, roomId: string): Promise<void> => {
    try {
      await opened.forceDiscardSession(roomId);
    } catch (error) {
      log.warn("a room's key could not be thrown away", { roomId, error });
    }
    doubt(written.get(roomId));
  };

  changes.follow(({ rooms: changed }) => {
    for (const { room: number, roomId, state } of changed.values()) {
      const room = written.get(roomId);
      const people = room?.reach?.people;
      if (!people) continue;
      const isOther = ({ type, state_key }: (typeof state)[number]): boolean => {
        if (type !== "m.room.member") return type === "m.room.history_visibility";
        const membership = rooms.member(number, state_key)?.membership;
        return people.has(state_key) !== (membership === "join" || membership === "invite");
      };
      // After a gap nobody knows who came and went.
      if (!rooms.room(roomId)?.wholeMembers || state.some(isOther)) doubt(room);
    }
  });

  /** What was asked for the next message a moment ago. */
  const earlyIn = ({ early }: WrittenRoom) => (early && performance.now() < early.until ? early.invited : undefined);

  return {
    async prepare(roomId) {
      const opened = await crypto();
      const room = writtenRoom(roomId);
      await room.registered;
      // It is said with every letter. The message waits for what is under way here, and that must not grow.
      if (room.isPreparing || earlyIn(room)) return;
      const invited = learnInvited(opened, roomId, room);
      room.early = { invited, until: performance.now() + EARLY_MS };
      // The key is handed out with a message that goes nowhere. It must be good for the next one, too.
      const lasts = (room.settings.rotation_period_msgs ?? KEY_MESSAGES) > 1;
      const handOut = async (): Promise<void> => {
        if (lasts && !(room.reach && isSure(roomId, room.reach))) await encryptForAll(opened, roomId, room, NOTHING);
      };
      room.isPreparing = true;
      await allEnded([invited, room.inTurn(handOut)]).finally(() => {
        room.isPreparing = false;
      });
    },

    async encrypt(roomId, type, content) {
      const opened = await crypto();
      const room = writtenRoom(roomId);
      await room.registered;
      const isPatient = (): boolean => performance.now() >= room.lateUntil;
      const invited = earlyIn(room) ?? (isPatient() ? learnInvited(opened, roomId, room) : undefined);
      room.early = undefined;
      for (let pass = 1; ; pass += 1) {
        const { encrypted, reach } = await room.inTurn(() => encryptOnce(opened, roomId, room, { type, content }));
        if (!room.hasNoStrangers) await learnStrangers(opened, reach.people);
        room.hasNoStrangers = true;
        if (isPatient()) {
          const learning = Promise.allSettled([invited, opened.outgoingRequestsManager.doProcessOutgoingRequests()]);
          if (!(await within(LEARNING_MS, learning))) room.lateUntil = performance.now() + LATE_MS;
        }
        if (!reach.isInDoubt || pass === MOST_PASSES) return encrypted;
      }
    },

    devicesChanged(people) {
      for (const room of written.values()) {
        if (!people || people.some((person) => room.reach?.people.has(person))) doubt(room);
      }
    },

    forget: () => written.clear(),

    personChanged(person) {
      for (const roomId of written.keys()) {
        if (!rooms.member(rooms.ensure(roomId), person)) continue;
        void crypto().then(
          (opened) => discardKey(opened, roomId),
          () => undefined, // The next layer that opens makes new keys.
        );
      }
    },

    membersChanged(opened, { rooms: changed }) {
      for (const { room, roomId, state } of changed.values()) {
        if (!written.has(roomId)) continue;
        for (const { type, state_key } of state) {
          if (type !== "m.room.member" || !isUserId(state_key)) continue;
          const membership = rooms.member(room, state_key)?.membership ?? "leave";
          opened.onRoomMembership({ getRoomId: () => roomId }, { userId: state_key, membership });
          if (membership !== "join" && state_key !== userId) void discardKey(opened, roomId);
        }
      }
    },
  };
}

interface KeySettings {
  readonly algorithm: string;
  readonly rotation_period_ms?: number;
  readonly rotation_period_msgs?: number;
}

/** How a room is encrypted. Where its settings were redacted, others go on as before, and so does this device. */
function settingsOf({ algorithm, rotation_period_ms, rotation_period_msgs }: Content): KeySettings {
  return present({
    algorithm: text(algorithm) ?? MEGOLM,
    rotation_period_ms: count(rotation_period_ms),
    rotation_period_msgs: count(rotation_period_msgs),
  });
}

/** Which of those under its key a message is: a number of seven bits to a byte behind the first two bytes. */
export function messageIndex(ciphertext: string): number {
  const bytes = Buffer.from(ciphertext, "base64");
  let index = 0;
  for (let place = 2; ; place += 1) {
    const byte = bytes[place] ?? 0;
    index += (byte & 127) * 128 ** (place - 2);
    if (byte < 128) return index;
  }
}
