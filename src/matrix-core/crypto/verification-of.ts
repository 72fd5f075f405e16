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
 * The same for what counts as a person's own, such as their devices. Whom the reader has verified once stays verified here for
 * as long as they have that identity: that the reader has another one by now is the homeserver's word, and would end every
 * verification at once.
 */
export async function lastVerificationOf(crypto: SdkCrypto, userId: string): Promise<Verification> {
  const status = await crypto.getUserVerificationStatus(userId);
  if (status.isVerified()) return "Verified";
  if (!status.wasCrossSigningVerified()) return "NotVerified";
  return status.needsUserApproval ? "Changed" : "Verified";
}
