import type { CryptoEvent } from "matrix-js-sdk/lib/crypto-api/index.js";
import type { Verification } from "../../shared/core-port/people.ts";
import { Logger } from "../../shared/log.ts";
import type { Content } from "../matrix-event.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import { getsKeys, signerOf } from "./verification-of.ts";

const log = new Logger("matrix-core/crypto/key-guard");

/** What the library says of a key to the owner of a blocked device, and what they are told in its place. */
const BLOCKED = "m.blacklisted";
const UNVERIFIED = { code: "m.unverified", reason: "The sender has disabled encrypting to unverified devices." };

const MOST_TRIES = 10;

/** What goes to devices, by person and device. */
type Messages = Record<string, Record<string, Content>>;

interface KeyGuardOptions {
  readonly crypto: SdkCrypto;
  readonly events: typeof CryptoEvent;
  readonly userId: string;
  /** The keys that somebody has are not those that they should have: rooms with them need new ones. */
  readonly onWrong: (person: string) => void;
}

/**
 * Keeps the keys of what the reader writes from devices that somebody whom they verified never signed, nor they themselves:
 * a homeserver may have added them. Whoever has another identity than the verified one gets none until the reader decides
 * about that. Everybody else gets them on all devices.
 *
 * What the library would send shows who gets a key. If that is wrong, the key is thrown away before anybody has it, and the
 * next one is made when those devices are blocked, or no longer.
 */
export async function guardKeys({ crypto, events, userId, onWrong }: KeyGuardOptions): Promise<void> {
  const { DeviceId, LocalTrust, RoomId, ToDeviceRequest, UserId } = await import("@matrix-org/matrix-sdk-crypto-wasm");
  const { olmMachine } = crypto;
  /** Of those who were to get keys in this run. */
  const verifications = new Map<string, Verification>();
  const withBlocked = new Set<string>();

  const verify = async (person: string): Promise<Verification> => {
    const known = verifications.get(person);
    if (known) return known;
    const found = await signerOf(crypto, person, userId);
    verifications.set(person, found);
    return found;
  };

  /** Blocks a device or lets it in, if it must be so; gives whether it was already. */
  const wasRight = async (person: string, id: string, isBlocked: boolean): Promise<boolean> => {
    const verification = await verify(person);
    if (verification === "NotVerified" && !isBlocked) return true;
    const device = await olmMachine.getDevice(new UserId(person), new DeviceId(id));
    const mustBlock = !getsKeys(verification, device);
    if (mustBlock) withBlocked.add(person);
    if (mustBlock === isBlocked) return true;
    log.info("a device gets no keys of rooms, or gets them again", { mustBlock });
    await device?.setLocalTrust(mustBlock ? LocalTrust.BlackListed : LocalTrust.Unset);
    return false;
  };

  const share = olmMachine.shareRoomKey.bind(olmMachine);
  olmMachine.shareRoomKey = async (room, people, settings) => {
    const [roomId, ids] = [room.toString(), people.map(String)];
    for (let tries = 0; tries < MOST_TRIES; tries += 1) {
      const requests = await share(
        new RoomId(roomId),
        ids.map((id) => new UserId(id)),
        settings,
      );
      let areRight = true;
      const told = [];
      for (const request of requests) {
        const messages: Messages = JSON.parse(request.body).messages;
        let isChanged = false;
        for (const [person, devices] of Object.entries(messages)) {
          for (const [device, content] of Object.entries(devices)) {
            const isBlocked = content.code === BLOCKED;
            if (!(await wasRight(person, device, isBlocked))) areRight = false;
            if (!isBlocked) continue;
            devices[device] = { ...content, ...UNVERIFIED };
            isChanged = true;
          }
        }
        const { id, event_type, txn_id } = request;
        told.push(isChanged ? new ToDeviceRequest(id, event_type, txn_id, JSON.stringify({ messages })) : request);
      }
      if (areRight) return told;
      await olmMachine.invalidateGroupSession(new RoomId(roomId));
    }
    throw new Error("people's devices change faster than they can be looked at");
  };

  const lookAgain = async (people: readonly string[]): Promise<void> => {
    for (const person of people) {
      const before = verifications.get(person);
      verifications.delete(person);
      if (before !== undefined && (await verify(person)) !== before) onWrong(person);
    }
  };
  crypto.on(events.UserTrustStatusChanged, (person) => {
    // Whom the reader has verified rests on their own identity.
    lookAgain(person === userId ? [...verifications.keys()] : [person]).catch((error: unknown) =>
      log.warn("a person's verification could not be read", { error }),
    );
  });
  crypto.on(events.DevicesUpdated, (people) => {
    for (const person of people) if (withBlocked.delete(person)) onWrong(person);
  });
}
