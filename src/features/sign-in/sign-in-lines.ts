import type { Account } from "../../shared/core-port/account.ts";
import type { SignInAttempt, SignInStep } from "./sign-in-attempt.ts";
import { NO_WAY_PROBLEM } from "./sign-in-problems.ts";

const STEP_STAGES: Readonly<Record<SignInStep, string>> = {
  KeyStore: "Waiting for the desktop's password store. Unlock it if it asks you to.",
  AskingServer: "Asking the server how to sign in.",
  Browser: "Waiting for the browser. Finish the sign-in there.",
  Password: "Signing in.",
};

/**
 * What is under way, as the account says it: the page may have been loaded while a sign-in ran, and knows of its own attempts
 * only how they began.
 */
function stepOf(account: Account, { running, outcome }: SignInAttempt): SignInStep | undefined {
  return account.kind === "SigningIn" && !outcome ? account.step : running;
}

export const isSigningIn = (account: Account, attempt: SignInAttempt): boolean =>
  account.kind === "SigningIn" || stepOf(account, attempt) !== undefined;

/** A password that was sent can't be called back. */
export function canCancel(account: Account, attempt: SignInAttempt): boolean {
  const step = stepOf(account, attempt);
  return step !== undefined && step !== "Password";
}

/** Says where the sign-in stands. After a failure the problem line completes the sentence. */
export function stageOf(account: Account, attempt: SignInAttempt): string | undefined {
  if (account.kind === "SignedIn") return "Signed in. Starting the first sync.";
  const step = stepOf(account, attempt);
  if (step) return STEP_STAGES[step];
  if (attempt.outcome?.kind === "Cancelled") return "Sign-in cancelled or timed out.";
  return attempt.outcome?.kind === "Failed" ? "Sign-in failed:" : undefined;
}

export function problemLineOf({ outcome }: SignInAttempt): string | undefined {
  if (outcome?.kind === "Failed") return outcome.problem;
  return outcome?.kind === "NoWay" ? NO_WAY_PROBLEM : undefined;
}
