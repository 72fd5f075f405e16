import type { Device } from "@matrix-org/matrix-sdk-crypto-wasm";
import type { Verification } from "../../shared/core-port/people.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";

/**
 * Whether the reader has verified somebody, as this device knows it; "Changed" when that person has another identity since.
 * When the reader resets their own, nobody is verified any more either, but nothing has changed about the others.
 */
export async function verificationOf(crypto: SdkCrypto, userId: string): Promise<Verification> {
  const status = await crypto.getUserVerificationStatus(userId);
  if (status.isVerified()) return "Verified";
  return status.wasCrossSigningVerified() && status.needsUserApproval ? "Changed" : "NotVerified";
}

/**
 * Whose signature a person's devices need. Whom the reader has verified once stays verified here for as long as they have that
 * identity: that the reader has another one by now is the homeserver's word, and would end every verification at once. By the
 * same word nobody's devices become the reader's own: their identity is the one that this device holds.
 */
export async function signerOf(crypto: SdkCrypto, userId: string, ownId: string): Promise<Verification> {
  const status = await crypto.getUserVerificationStatus(userId);
  if (status.isVerified()) return "Verified";
  if (!status.wasCrossSigningVerified()) return "NotVerified";
  return status.needsUserApproval || userId === ownId ? "Changed" : "Verified";
}

/** Whether a person's device gets the keys of what the reader writes, by whose signature it needs. */
export const getsKeys = (signer: Verification, device: Device | undefined): boolean =>
  signer === "NotVerified" || (signer === "Verified" && device?.isCrossSignedByOwner() === true);
