import type { SdkCrypto } from "./sdk-crypto.ts";

/**
 * Whether somebody whom the reader had verified has another identity now. When the reader resets their own, nobody is
 * verified any more either, but nothing has changed about the others.
 */
export async function hasNewIdentity(crypto: SdkCrypto, userId: string): Promise<boolean> {
  const status = await crypto.getUserVerificationStatus(userId);
  return !status.isVerified() && status.wasCrossSigningVerified() && status.needsUserApproval;
}
