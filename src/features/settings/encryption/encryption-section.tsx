import type { Core } from "../../../common/core/core.ts";
import type { VerificationStore } from "../../../common/core/encryption/verification-store.ts";

interface EncryptionSectionProps {
  readonly core: Core;
  readonly verification: VerificationStore;
  readonly onClose: () => void;
}

/** Stands in for the state of the reader's keys. */
export function EncryptionSection(_: EncryptionSectionProps) {
  return null;
}
