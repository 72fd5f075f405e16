/*
 * Turns the core's loose records, where a field may be missing whatever the kind, into the strict
 * unions that cross the port. The kind decides which fields are kept, and a field that its kind
 * can't do without is demanded, so a broken record throws here and not later in the page.
 */
import type { CoreEncryptionNotice, Loose } from "../../../matrix-core/interface.ts";
import type {
  EncryptionNotice,
  RecoveryStep,
  ResetConfirmation,
  SignOutRoute,
  VerificationLine,
  VerificationStage,
} from "../../../shared/core-port/encryption.ts";
import { present } from "../../../shared/core-port/present.ts";
import { demanded } from "../demanded.ts";

/**
 * Missing emojis become an empty list, while a missing reason or message throws. The other kinds
 * keep nothing but their kind, so a stray reason on a Done stage is dropped.
 */
export function fromVerificationStage({ kind, emojis, reason, message }: Loose<VerificationStage>): VerificationStage {
  switch (kind) {
    case "Comparing":
      return { kind, emojis: emojis ?? [] };
    case "Cancelled":
      return { kind, reason: demanded(reason, "a Cancelled stage carries no reason") };
    case "Failed":
      return { kind, message: demanded(message, "a Failed stage carries no message") };
    default:
      return { kind };
  }
}

/**
 * An absent verification stays absent and is not converted.
 */
export function fromEncryptionNotice({ verification, recovery }: CoreEncryptionNotice): EncryptionNotice {
  return present({ verification: verification && fromVerificationLine(verification), recovery });
}

function fromVerificationLine({ kind, request }: Loose<VerificationLine>): VerificationLine {
  if (kind !== "Request") return { kind };
  return { kind, request: demanded(request, "a Request line carries no request") };
}

/**
 * A refusal counts only at SetUp, and may be missing even there, so it is not demanded.
 */
export function fromRecoveryStep({ kind, refusal }: Loose<RecoveryStep>): RecoveryStep {
  return kind === "SetUp" ? present({ kind, refusal }) : { kind };
}

/**
 * A url that comes with another kind is dropped.
 */
export function fromResetConfirmation({ kind, url }: Loose<ResetConfirmation>): ResetConfirmation {
  if (kind !== "AccountPage") return { kind };
  return { kind, url: demanded(url, "an AccountPage confirmation carries no page") };
}

export function fromSignOutRoute({ kind, url }: Loose<SignOutRoute>): SignOutRoute {
  if (kind !== "AccountPage") return { kind };
  return { kind, url: demanded(url, "an AccountPage route carries no page") };
}
