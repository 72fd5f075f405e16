import type { UserId } from "./identifiers.ts";

/** How the core's exchange with the homeserver stands. */
export type SyncState = "Idle" | "Running" | "Offline" | "DiskFull" | "Error" | "Terminated";

/** How a homeserver signs people in. */
export type SignInWay = "Browser" | "Password" | "None";

/** How a soft-logged-out reader signs in again. */
export type ResumeWay = "Browser" | "Password";

/** Why nobody is signed in, where there is something to tell. */
export type SignedOutNotice = "SessionEnded" | "SessionLost" | "ServerNotReached";

/** The reader's one account, from the app's start on. */
export type Account =
  | { readonly kind: "Restoring" }
  | { readonly kind: "SignedOut"; readonly notice?: SignedOutNotice }
  | {
      readonly kind: "SigningIn";
      readonly step: "AskingServer" | "Password" | "Browser";
      /** Only while a soft-logged-out session is resumed. */
      readonly userId?: UserId;
    }
  | { readonly kind: "SignedIn"; readonly userId: UserId; readonly sync: SyncState }
  | { readonly kind: "SoftLoggedOut"; readonly userId: UserId; readonly way: ResumeWay };

/** What the app still waits for while it closes. */
export type ClosingKind = "BackingUpKeys";
