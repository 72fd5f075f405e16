import type { ComparedEmoji } from "../../shared/core-port/encryption.ts";

/** What a verification shows at one moment, with the button that answers it. */
export interface VerificationLook {
  readonly text: string;
  readonly button: "Cancel" | "Verify" | "Close";
  /** To be compared with the other side's. */
  readonly emojis?: readonly ComparedEmoji[];
  /** The reader must verify this device first. */
  readonly leadsToThisDevice?: boolean;
}

export const VERIFY_WITH_DEVICE = "Verify with another device";
