import type { Account, ClosingKind } from "../../shared/core-port/account.ts";
import type { RecoveryStep } from "../../shared/core-port/encryption.ts";

/** What the window shows. "None" is the moment in which the session is restored, or ended. */
type WindowPage = "Closing" | "None" | "SignIn" | "RecoveryWaiting" | "RecoverySetUp" | "Workspace";

/** Chooses the window's page. The set-up of recovery is held until the reader leaves it, also once it is done. */
export function pageOf(
  account: Account,
  recoveryStep: RecoveryStep | undefined,
  isSetUpHeld: boolean,
  closing: ClosingKind | undefined,
): WindowPage {
  if (closing !== undefined) return "Closing";
  if (account.kind === "Restoring" || account.kind === "SigningOut") return "None";
  if (account.kind !== "SignedIn") return "SignIn";
  if (isSetUpHeld || recoveryStep?.kind === "SetUp") return "RecoverySetUp";
  return recoveryStep?.kind === "Passed" ? "Workspace" : "RecoveryWaiting";
}
