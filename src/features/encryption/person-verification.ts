/*
 * Maps the state of a person's verification to the text, button and emoji that its dialogue shows.
 * Idle states and those about another subject are sorted out first; the rest is split by kind into
 * starting, running, ended and refused. The looks are fixed objects, apart from those of the
 * comparing and confirmed stages, which are built at each call.
 */
import type {
  FinalStage,
  RunningStage,
  VerificationState,
  VerifiedPerson,
} from "../../common/core/encryption/verification-store.ts";
import type { VerificationLook } from "./verification-look.ts";

/**
 * Serves both a request that is just starting and one that was sent and has no answer yet.
 */
const REQUESTED: VerificationLook = {
  text: "Request sent to your direct message. Waiting for them to accept.",
  button: "Cancel",
};
/**
 * Also shown as soon as the reader accepts a request, before the first stage arrives.
 */
const ACCEPTED: VerificationLook = { text: "Accepted. Waiting for the emoji.", button: "Cancel" };
/**
 * Stands for a failed ending and for a refusal that REFUSED does not list.
 */
const FAILED: VerificationLook = { text: "Verification failed.", button: "Close" };

/** What has to be done first, by the kind of the refusal. */
const REFUSED: Readonly<Record<string, VerificationLook>> = {
  DeviceUnverified: {
    text: "Verify this device first. Until another of your devices or your recovery key verifies it, it cannot sign the people you verify.",
    button: "Close",
    leadsToThisDevice: true,
  },
  NoIdentity: {
    text: "They have not set up recovery yet, as far as your homeserver knows. Once they have, you can verify them.",
    button: "Close",
  },
};

/**
 * Keyed by the kinds of FinalStage, so a new ending without a look does not compile. The two
 * partial successes say what is still missing.
 */
const ENDED: Readonly<Record<FinalStage["kind"], VerificationLook>> = {
  Done: { text: "Verified. The member list marks them as verified.", button: "Close" },
  DoneThisDeviceUnverified: {
    text: "The emoji matched and their device is verified, but this device could not sign their identity, as it is not verified itself. Verify this device, then verify them again.",
    button: "Close",
    leadsToThisDevice: true,
  },
  DoneTheirDeviceUnverified: {
    text: "The emoji matched and their device is verified, but their identity is not, as they have not verified that device. Once they have, verify them again.",
    button: "Close",
  },
  Cancelled: { text: "Verification cancelled.", button: "Close" },
  Failed: FAILED,
};

function runningLook(stage: RunningStage): VerificationLook {
  // There is no default on purpose of the types: each running stage has its case, and one added
  // later would leave a path without a return value.
  switch (stage.kind) {
    case "Requested":
      return REQUESTED;
    case "Ready":
      return ACCEPTED;
    case "Comparing":
      return {
        text: "Compare these emoji with the ones on their screen, in the same order.",
        button: "Cancel",
        emojis: stage.emojis,
      };
    case "Confirmed":
      return { text: "Confirmed here. Waiting for them to confirm too.", button: "Cancel" };
  }
}

function lookOf(state: Exclude<VerificationState, { kind: "Idle" }>): VerificationLook {
  switch (state.kind) {
    case "Starting":
      // The way it was started picks the look: Accept gives the accepted text, and other starts
      // that of a sent request.
      return state.start.kind === "Accept" ? ACCEPTED : REQUESTED;
    case "Running":
      return runningLook(state.stage);
    case "Ended":
      return ENDED[state.stage.kind];
    case "Refused":
      // The kind of an error is looked up as a plain string, so unlike the endings it needs a
      // fallback.
      return REFUSED[state.error.kind] ?? FAILED;
  }
}

/** What the dialogue shows; nothing while no person's verification is there to show. */
export function personVerificationOf(
  state: VerificationState,
): { readonly person: VerifiedPerson; readonly look: VerificationLook } | undefined {
  // Checked before lookOf, whose parameter excludes Idle, and narrows the subject so that its
  // person can be read.
  if (state.kind === "Idle" || state.subject.kind !== "Person") return undefined;
  return { person: state.subject.person, look: lookOf(state) };
}
