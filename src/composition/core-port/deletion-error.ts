import { ChannelDeletionError, DELETION_STEPS } from "../../common/core/channel-deletion-error.ts";
import { CoreError } from "../../shared/core-error.ts";

const DELETION_FAILED = "DeleteChannelFailed: ";

/** The failure of a channel's deletion, with the step where the core's message names one; else as it came. */
export function deletionErrorFrom(failure: unknown): unknown {
  if (!(failure instanceof CoreError) || !failure.message.startsWith(DELETION_FAILED)) return failure;
  const rest = failure.message.slice(DELETION_FAILED.length);
  const colon = rest.indexOf(": ");
  const name = colon < 0 ? rest : rest.slice(0, colon);
  const step = DELETION_STEPS.find((known) => known === name);
  if (!step) return failure;
  return new ChannelDeletionError(step, { kind: failure.kind, message: colon < 0 ? "" : rest.slice(colon + 2) });
}
