import {
  type FinalStage,
  type RunningStage,
  THIS_DEVICE,
  type VerificationState,
  type VerificationSubject,
} from "../../common/core/encryption/verification-store.ts";
import type { IncomingRequest, VerificationLine } from "../../shared/core-port/encryption.ts";
import type { VerificationLook } from "./verification-look.ts";

const REQUEST_SENT: VerificationLook = {
  text: "Request sent. Accept it on your other device.",
  button: "Cancel",
};
const ACCEPTED: VerificationLook = { text: "Accepted. Waiting for the emoji.", button: "Cancel" };
const FAILED: VerificationLook = { text: "Verification failed.", button: "Verify" };
const NO_OTHER_DEVICE: VerificationLook = {
  text: "You have no other device that could verify this one.",
  button: "Verify",
};
const NOT_VERIFIED: VerificationLook = { text: "This device is not verified.", button: "Verify" };

function runningLine(stage: RunningStage): VerificationLook {
  switch (stage.kind) {
    case "Requested":
      return REQUEST_SENT;
    case "Ready":
      return ACCEPTED;
    case "Comparing":
      return {
        text: "Compare these emoji with the other side, in the same order.",
        button: "Cancel",
        emojis: stage.emojis,
      };
    case "Confirmed":
      return { text: "Confirmed here. Confirm on the other side too.", button: "Cancel" };
  }
}

/** A verification that succeeded leaves no line. */
function endedLine(stage: FinalStage): VerificationLook | undefined {
  if (stage.kind === "Cancelled") return { text: "Verification cancelled.", button: "Verify" };
  return stage.kind === "Failed" ? FAILED : undefined;
}

/**
 * What this device's own verification shows, wherever the core says that the device stands. A person's is shown by its
 * dialogue, and only there.
 */
export function ownLine(state: VerificationState): VerificationLook | undefined {
  if (state.kind === "Idle" || state.subject.kind === "Person") return undefined;
  switch (state.kind) {
    case "Starting":
      return state.start.kind === "Accept" ? ACCEPTED : REQUEST_SENT;
    case "Running":
      return runningLine(state.stage);
    case "Ended":
      return endedLine(state.stage);
    case "Refused":
      return state.error.kind === "NoOtherDevice" ? NO_OTHER_DEVICE : FAILED;
  }
}

/** How this device's verification came to nothing; nothing while it runs, and when it succeeded. */
export const endTextOf = (state: VerificationState): string | undefined =>
  state.kind === "Ended" || state.kind === "Refused" ? ownLine(state)?.text : undefined;

/** What the notices say of this device. */
export function stateLineOf(
  line: VerificationLine | undefined,
  state: VerificationState,
): VerificationLook | undefined {
  if (state.kind === "Starting" || state.kind === "Running") return ownLine(state);
  if (!line || line.kind === "Request") return undefined;
  return ownLine(state) ?? NOT_VERIFIED;
}

/** What a request says; that of a person follows their name. */
export const requestTextOf = ({ isOwnDevice }: IncomingRequest): string =>
  isOwnDevice ? "Another of your devices wants to verify this one." : "wants to verify.";

export function requestSubjectOf({ isOwnDevice, displayName, userId }: IncomingRequest): VerificationSubject {
  if (isOwnDevice) return THIS_DEVICE;
  return { kind: "Person", person: displayName === undefined ? { userId } : { userId, displayName } };
}
