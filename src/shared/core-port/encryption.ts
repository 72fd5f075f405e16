import type { DeviceId, FlowId, UserId } from "./identifiers.ts";

/** Somebody asks to verify the reader, or one of the reader's own devices asks. */
export interface IncomingRequest {
  readonly flowId: FlowId;
  readonly userId: UserId;
  readonly displayName?: string;
  readonly isOwnDevice: boolean;
}

export type VerificationLine =
  { readonly kind: "Unverified" | "Running" } | { readonly kind: "Request"; readonly request: IncomingRequest };

/** What the notice bar says about encryption. Without either part there is nothing to say. */
export interface EncryptionNotice {
  readonly verification?: VerificationLine;
  readonly recovery?: "EnterKey" | "ResetIdentity";
}

/** WithoutBackup is as much as there can be where the homeserver keeps identities alone, and NotOffered where it keeps neither. */
export type RecoveryStatus = "Unknown" | "Disabled" | "Incomplete" | "Enabled" | "WithoutBackup" | "NotOffered";

/** Why recovery can't simply be set up, by what the reader can do instead. */
export type RecoveryRefusal = "RecoveryKey" | "OtherDevice" | "ResetIdentity";

/** Where a session stands on its way to a working recovery. */
export type RecoveryStep =
  { readonly kind: "Checking" | "Passed" } | { readonly kind: "SetUp"; readonly refusal?: RecoveryRefusal };

/** Which verification to run: of this device, one that somebody asked for, or of a person. */
export type VerificationStart =
  | { readonly kind: "Request" }
  | { readonly kind: "Accept"; readonly flowId: FlowId }
  | { readonly kind: "Person"; readonly userId: UserId };

export interface ComparedEmoji {
  readonly symbol: string;
  readonly description: string;
}

export type VerificationStage =
  | { readonly kind: "Requested" | "Ready" | "Confirmed" }
  | { readonly kind: "Comparing"; readonly emojis: readonly ComparedEmoji[] }
  /** The verification is over; a device may still have to verify itself. */
  | { readonly kind: "Done" | "DoneThisDeviceUnverified" | "DoneTheirDeviceUnverified" }
  | { readonly kind: "Cancelled"; readonly reason: string }
  | { readonly kind: "Failed"; readonly message: string };

/** The stages after which a verification is over. */
export const FINAL_STAGES: ReadonlySet<VerificationStage["kind"]> = new Set([
  "Done",
  "DoneThisDeviceUnverified",
  "DoneTheirDeviceUnverified",
  "Cancelled",
  "Failed",
]);

/** How the homeserver wants something confirmed: by the account's password, or on its account page. */
export type SignOutRoute = { readonly kind: "Password" } | { readonly kind: "AccountPage"; readonly url: string };

export type ResetConfirmation = { readonly kind: "None" } | SignOutRoute;

export interface OwnDevice {
  readonly id: DeviceId;
  readonly name?: string;
  readonly isVerified: boolean;
  readonly isThisDevice: boolean;
  readonly lastSeenMs?: number;
}
