/*
 * Checks whether a message that could be decrypted is shown or locked, depending on the shield
 * that the crypto library gives it, on how far its sender is verified, and on whether the sender
 * is the reader. Decryption itself succeeds in every row, so only this judgement is tested.
 */
import { ShieldStateCode } from "@matrix-org/matrix-sdk-crypto-wasm";
import { expect, test } from "vitest";
import type { MatrixEvent } from "../matrix-event.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import { openDecrypting } from "./decrypting.ts";

const KIM = "@kim:t";
const ADA = "@ada:t";
const CLEAR = { type: "m.room.message", content: { body: "hi" } };

const VERIFIED = { isVerified: () => true };
/**
 * `needsUserApproval` is what sets this apart from a changed identity that the reader has yet to
 * accept.
 */
const NEVER_VERIFIED = { isVerified: () => false, wasCrossSigningVerified: () => false, needsUserApproval: false };
const CHANGED = { isVerified: () => false, wasCrossSigningVerified: () => true, needsUserApproval: true };

// Each row gives the shield's code, the sender's verification status, the sender and the expected
// result. An unsigned device locks a message from verified Ada, but not one from somebody never
// verified, nor the reader's own. A mismatched sender counts as forged in both rows, even under
// the reader's own name.
test.each<[string, ShieldStateCode | undefined, object, string, object]>([
  ["from a device that its sender signed", undefined, VERIFIED, ADA, CLEAR],
  ["under another's name", ShieldStateCode.MismatchedSender, NEVER_VERIFIED, ADA, { locked: "forged" }],
  ["under the reader's own name", ShieldStateCode.MismatchedSender, VERIFIED, KIM, { locked: "forged" }],
  ["from an unsigned device of a verified person", ShieldStateCode.UnsignedDevice, VERIFIED, ADA, { locked: "device" }],
  ["from a device of theirs that is gone", ShieldStateCode.UnknownDevice, VERIFIED, ADA, { locked: "device" }],
  ["from an unsigned device of anybody else", ShieldStateCode.UnsignedDevice, NEVER_VERIFIED, ADA, CLEAR],
  ["from an unsigned device of the reader's", ShieldStateCode.UnsignedDevice, VERIFIED, KIM, CLEAR],
  ["under a new identity", ShieldStateCode.VerificationViolation, CHANGED, ADA, { locked: "identity" }],
  ["under one that the reader takes", ShieldStateCode.VerificationViolation, NEVER_VERIFIED, ADA, CLEAR],
])("a message %s", async (_, code, status, sender, expected) => {
  const crypto = {
    olmMachine: { decryptRoomEvent: async () => ({ event: JSON.stringify(CLEAR), shieldState: () => ({ code }) }) },
    // The same status is given whoever is asked about, so a row describes one person only.
    getUserVerificationStatus: async () => status,
  } as unknown as SdkCrypto;
  const decrypt = openDecrypting({
    userId: KIM,
    deviceId: "DEVICE",
    crypto: async () => crypto,
    // Neither callback may run, as no key is missing here; a call fails the test.
    onMissingKey: () => expect.fail("the key is there"),
    onOldCopy: () => expect.fail("the key is there"),
  });
  expect(await decrypt("!room:t", { sender, content: {} } as MatrixEvent)).toEqual(expected);
});
