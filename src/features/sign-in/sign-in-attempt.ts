import { CoreError } from "../../shared/core-error.ts";
import type { Account, SignInWay } from "../../shared/core-port/account.ts";
import { problemOf } from "./sign-in-problems.ts";

/** What a sign-in waits for. */
export type SignInStep = Extract<Account, { kind: "SigningIn" }>["step"];

/** How an attempt ended when it did not sign the reader in. */
type SignInOutcome = { readonly kind: "Failed"; readonly problem: string } | { readonly kind: "NoWay" | "Cancelled" };

/** What this page started, and how the last of it ended. An attempt that runs has no outcome. */
export interface SignInAttempt {
  readonly running?: SignInStep;
  readonly outcome?: SignInOutcome;
  /** The homeserver asks for a user name and a password. */
  readonly passwordPart: boolean;
}

export type SignInEvent =
  | { readonly kind: "Started"; readonly step: SignInStep }
  | { readonly kind: "WayAnswered"; readonly way: SignInWay }
  /** The answer came for a homeserver that is no longer the one in the field. */
  | { readonly kind: "WayOutdated" }
  | { readonly kind: "Succeeded" | "Cancelled" | "HomeserverChanged" }
  | { readonly kind: "Failed"; readonly error: unknown };

export const FIRST_ATTEMPT: SignInAttempt = { passwordPart: false };

export function nextAttempt(attempt: SignInAttempt, event: SignInEvent): SignInAttempt {
  const { passwordPart } = attempt;
  switch (event.kind) {
    case "Started":
      return { running: event.step, passwordPart };
    case "WayAnswered":
      return afterWay(event.way);
    case "Succeeded":
    case "WayOutdated":
      return { passwordPart };
    case "Failed":
      return { outcome: outcomeOf(event.error), passwordPart };
    case "Cancelled":
      return { outcome: { kind: "Cancelled" }, passwordPart };
    case "HomeserverChanged":
      return passwordPart ? { ...attempt, passwordPart: false } : attempt;
  }
}

function afterWay(way: SignInWay): SignInAttempt {
  if (way === "Browser") return { running: "Browser", passwordPart: false };
  if (way === "Password") return { passwordPart: true };
  return { outcome: { kind: "NoWay" }, passwordPart: false };
}

function outcomeOf(error: unknown): SignInOutcome {
  if (error instanceof CoreError && error.kind === "LoginCancelled") return { kind: "Cancelled" };
  return { kind: "Failed", problem: problemOf(error) };
}
