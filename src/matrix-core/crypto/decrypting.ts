import type { DecryptedRoomEvent } from "@matrix-org/matrix-sdk-crypto-wasm";
import { Logger } from "../../shared/log.ts";
import { atOnce } from "../at-once.ts";
import { readBareEvent } from "../event-reader.ts";
import type { MatrixEvent } from "../matrix-event.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { Decrypted, Encryption } from "../session/session-context.ts";
import type { Lock } from "../storage/event-store.ts";
import { signerOf } from "./verification-of.ts";

const log = new Logger("matrix-core/crypto/decrypting");

const DECRYPTED_AT_ONCE = 16;

/** The library tells the sender's reason in these words only. */
const WITHHELD_FROM_UNVERIFIED = "The sender has disabled encrypting to unverified devices.";

interface DecryptingOptions {
  readonly userId: string;
  readonly deviceId: string;
  readonly crypto: () => Promise<SdkCrypto>;
  /** Hears of an event that opens once its key has come. */
  readonly onMissingKey: (roomId: string, event: MatrixEvent) => void;
  /** This device sent an event and lacks the key: its files are an old copy. */
  readonly onOldCopy: () => void;
}

const wasm = () => import("@matrix-org/matrix-sdk-crypto-wasm");

/** Opens events, or tells why they stay locked. */
export function openDecrypting(options: DecryptingOptions): Encryption["decrypt"] {
  const { userId, deviceId, crypto, onMissingKey, onOldCopy } = options;
  const inTurn = atOnce(DECRYPTED_AT_ONCE);

  /** Whether this device sent the event and lacks the key: it keeps each one that it makes before it uses it. */
  const isMissingOwnKey = async ({ sender, content, unsigned }: MatrixEvent, error: unknown): Promise<boolean> => {
    if (sender !== userId || unsigned?.transaction_id === undefined) return false;
    // The store keeps also what an earlier device sent whose keys were lost.
    if (content.device_id !== deviceId) return false;
    const { DecryptionErrorCode, MegolmDecryptionError } = await wasm();
    return error instanceof MegolmDecryptionError && error.code === DecryptionErrorCode.MissingRoomKey;
  };

  const decrypt = async (roomId: string, event: MatrixEvent): Promise<Decrypted> => {
    const [layer, { DecryptionSettings, RoomId, TrustRequirement }] = await Promise.all([crypto(), wasm()]);
    try {
      const opened = await layer.olmMachine.decryptRoomEvent(
        JSON.stringify(event),
        new RoomId(roomId),
        new DecryptionSettings(TrustRequirement.Untrusted),
      );
      const doubt = await doubtAbout(opened, event.sender, userId, layer);
      if (doubt) return { locked: doubt };
      const clear = readBareEvent(JSON.parse(opened.event));
      return clear ? { type: clear.type, content: clear.content } : { locked: "broken" };
    } catch (error) {
      const locked = await lockOf(error);
      if (await isMissingOwnKey(event, error)) {
        log.warn("this device sent a message with a key that it doesn't have: its files are an old copy", { roomId });
        onOldCopy();
      }
      if (locked !== "broken") onMissingKey(roomId, event);
      return { locked };
    }
  };
  return (roomId, event) => inTurn(() => decrypt(roomId, event));
}

/**
 * Why an event is kept back that could be opened, if it must be. The library opens these all the same: a homeserver could
 * put anybody's words into anybody's mouth.
 */
async function doubtAbout(
  opened: DecryptedRoomEvent,
  sender: string,
  userId: string,
  crypto: SdkCrypto,
): Promise<Lock | undefined> {
  const { MismatchedSender, UnknownDevice, UnsignedDevice, VerificationViolation } = (await wasm()).ShieldStateCode;
  const { code } = opened.shieldState(false);
  if (code === MismatchedSender) return "forged";
  const isUnsigned = code === UnsignedDevice || code === UnknownDevice;
  if (sender === userId || !(isUnsigned || code === VerificationViolation)) return undefined;
  const verification = await signerOf(crypto, sender, userId);
  if (verification === "Changed") return "identity";
  return verification === "Verified" && isUnsigned ? "device" : undefined;
}

/** Why an event could not be opened. */
async function lockOf(error: unknown): Promise<Lock> {
  const { DecryptionErrorCode, MegolmDecryptionError } = await wasm();
  if (!(error instanceof MegolmDecryptionError)) return "keys";
  const { code, maybe_withheld: withheld } = error;
  if (code !== DecryptionErrorCode.MissingRoomKey && code !== DecryptionErrorCode.UnknownMessageIndex) return "broken";
  if (withheld === undefined) return "keys";
  return withheld === WITHHELD_FROM_UNVERIFIED ? "unverified" : "withheld";
}
