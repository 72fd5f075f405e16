import { CoreError, reasonOf } from "../../shared/core-error.ts";
import type { SendFailure } from "../../shared/core-port/messages.ts";
import { HomeserverError } from "../session/homeserver-error.ts";

/** What fails for another reason than the homeserver's may be a passing fault of ours; it is tried this often. */
const TRIES = 4;
/** Those whom a message is for may never be able to read it after so long, and its writer decides. */
const AWAY_MS = 7 * 86_400_000;

/** Nobody whom a message is for could read it, until they or its writer verify somebody. */
export class UnreadableError extends CoreError {
  declare readonly kind: "TheirIdentityChanged" | "TheirDeviceUnverified";

  constructor(reason: Pick<UnreadableError, "kind" | "message">) {
    super(reason);
  }
}

/** What was being done for a message when it failed. */
export type SendStep = "File" | "Encryption" | "Message";

/** Whether a message can be tried again after `faults` that were none of the homeserver's. */
export function mayPass(error: unknown, faults: number, ageMs: number): boolean {
  if (error instanceof UnreadableError) return ageMs < AWAY_MS;
  if (!(error instanceof HomeserverError)) return faults < TRIES;
  if (error.kind === "OtherServer") return ageMs < AWAY_MS;
  return error.mayPass;
}

const DELAYS: Partial<Record<HomeserverError["kind"], SendFailure["kind"]>> = {
  Network: "NoAnswer",
  RateLimited: "Busy",
  OtherServer: "OtherServer",
};

/** Why a message goes on waiting. */
export function delayOf(error: unknown, step: SendStep): SendFailure {
  if (!(error instanceof HomeserverError)) return failureOf(error, step);
  const { kind, message } = error;
  return { kind: DELAYS[kind] ?? "ServerFault", message };
}

/** Why a message did not go out. */
export function failureOf(error: unknown, step: SendStep): SendFailure {
  const message = reasonOf(error);
  if (error instanceof UnreadableError) return { kind: error.kind, message };
  if (!(error instanceof HomeserverError)) {
    return { kind: step === "File" ? "NoFile" : step === "Encryption" ? "NotEncrypted" : "Refused", message };
  }
  const { code, status } = error;
  if (error.kind === "OtherServer") return { kind: "OtherServer", message };
  if (code === "M_TOO_LARGE" || status === 413) return { kind: step === "File" ? "FileTooLarge" : "TooLong", message };
  if (code === undefined) return { kind: "Blocked", message };
  // Who may upload nothing may write all the same.
  return { kind: code === "M_FORBIDDEN" && step !== "File" ? "NotAllowed" : "Refused", message };
}
