import type { VerificationStore } from "../../common/core/encryption/verification-store.ts";

interface PersonVerificationDialogProps {
  readonly verification: VerificationStore;
}

/** Stands in for the dialogue of a running verification of a person. */
export function PersonVerificationDialog(_: PersonVerificationDialogProps) {
  return null;
}
