import type { UserId } from "./identifiers.ts";

/** How the core's exchange with the homeserver stands. */
export type SyncState = "Idle" | "Running" | "Offline" | "Untrusted" | "DiskFull" | "Error" | "Terminated";

/** How a homeserver signs people in. */
export type SignInWay = "Browser" | "Password" | "None";

/** How a soft-logged-out reader signs in again. */
export type ResumeWay = "Browser" | "Password";

/** Why nobody is signed in, where there is something to tell. */
export type SignedOutNotice = "SessionEnded" | "SessionLost" | "ServerNotReached";

/**
 * Why the stored account can't be opened: the disk is full, the system's secret service doesn't hand out the key, the file
 * that says who is signed in is damaged, or something else, which the log tells.
 */
export type AccountTrouble = "DiskFull" | "KeyLocked" | "Damaged" | "Failed";

/** The reader's one account, from the app's start on. */
export type Account =
  | { readonly kind: "Restoring" }
  /** Somebody is signed in, and nothing of theirs is lost. */
  | { readonly kind: "Unavailable"; readonly trouble: AccountTrouble }
  | {
      readonly kind: "SignedOut";
      readonly notice?: SignedOutNotice;
      /** Where the reader was signed in until the homeserver ended that, as they named it. */
      readonly homeserver?: string;
    }
  | {
      readonly kind: "SigningIn";
      /** KeyStore while the system's secret service waits, which may ask the reader to unlock it. */
      readonly step: "KeyStore" | "AskingServer" | "Password" | "Browser";
      /** Only while a session that waits for a new sign-in is resumed. */
      readonly userId?: UserId;
      readonly isKeyless?: boolean;
    }
  | {
      readonly kind: "SignedIn";
      readonly userId: UserId;
      readonly sync: SyncState;
      /** Until when the homeserver last made something wait that the reader did. */
      readonly waitsUntilMs?: number;
    }
  /** The reader's last words and deeds are on their way, then the sign-out itself: a slow homeserver takes many seconds. */
  | { readonly kind: "SigningOut" }
  | {
      readonly kind: "SoftLoggedOut";
      readonly userId: UserId;
      readonly way: ResumeWay;
      /** Not the homeserver wants the sign-in: this device's keys are gone, and it goes on as a new one. */
      readonly isKeyless?: boolean;
    };

/** What the app still waits for while it closes. */
export type ClosingKind = "BackingUpKeys";
