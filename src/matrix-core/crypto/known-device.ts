import { Logger } from "../../shared/log.ts";
import { backgroundWork } from "../background-work.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import type { CryptoLink } from "./crypto-link.ts";

const log = new Logger("matrix-core/crypto/known-device");

/** Kept from a sign-in to the same session until the homeserver is known to have the device's keys. */
export const SIGNED_IN_AGAIN = "session/signed-in-again";

/**
 * A homeserver may have deleted the device before its reader signed in to it again. The encryption library hands a device's
 * keys in only once, and without them nobody could write to it any more.
 */
export function keepDeviceKnown(context: SessionContext, link: CryptoLink): void {
  const { own, homeserver, userId, deviceId, synced, closing } = context;
  if (!keptValue(own, SIGNED_IN_AGAIN)) return;
  const look = backgroundWork("the device's keys on the homeserver", closing, async () => {
    if (!(await homeserver.background.deviceKeys(deviceId))) {
      log.warn("the homeserver has forgotten this device, which hands its keys in again");
      await handIn();
    }
    keepValue(own, SIGNED_IN_AGAIN, undefined);
  });
  const handIn = async (): Promise<void> => {
    const crypto = await link.crypto();
    const { curve25519, ed25519 } = crypto.olmMachine.identityKeys;
    const keys = {
      algorithms: ["m.olm.v1.curve25519-aes-sha2", "m.megolm.v1.aes-sha2"],
      device_id: deviceId,
      keys: { [`curve25519:${deviceId}`]: curve25519.toBase64(), [`ed25519:${deviceId}`]: ed25519.toBase64() },
      user_id: userId,
    };
    // What is signed has its fields in the order of their names, as here.
    const signatures = JSON.parse((await crypto.olmMachine.sign(JSON.stringify(keys))).asJSON());
    const name = `ed25519:${deviceId}`;
    await homeserver.background.uploadDeviceKeys({
      ...keys,
      signatures: { [userId]: { [name]: signatures[userId][name] } },
    });
    await link.learnKeys(userId);
    // It was the reader's own before. Without their identity's keys it is verified like a new one.
    await crypto.crossSignDevice(deviceId).catch((error: unknown) => log.info("the device is not verified", { error }));
  };
  void synced.then(look);
}
