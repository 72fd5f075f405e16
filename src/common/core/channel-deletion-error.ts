import { CoreError, type Rejection } from "../../shared/core-error.ts";

/** What deleting a channel does, and so can fail at. */
export const DELETION_STEPS = ["Members", "Space", "Addresses", "JoinRule", "Leave"] as const;
export type DeletionStep = (typeof DELETION_STEPS)[number];

/** A channel could not be deleted; the message is the reason for which the step failed. */
export class ChannelDeletionError extends CoreError {
  override readonly name = "ChannelDeletionError";
  readonly step: DeletionStep;

  constructor(step: DeletionStep, rejection: Rejection) {
    super(rejection);
    this.step = step;
  }
}
