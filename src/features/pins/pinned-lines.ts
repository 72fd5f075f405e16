/*
 * Turns the state of a followed list into the sentences that the card shows, choosing the wording
 * for an empty room by its kind.
 */
import { ELLIPSIS } from "../../common/controls/progress-lines.ts";
import type { PinnedStatus } from "./use-pinned-list.ts";

export const PINNED_MESSAGES = "Pinned Messages";

const LOADING_LINE = `Loading pinned messages${ELLIPSIS}`;
const REFUSED_LINE = "The pinned messages could not be loaded.";
const EMPTY_CONVERSATION = "This direct message doesn't have any pinned messages... yet.";
const EMPTY_CHANNEL = "This channel doesn't have any pinned messages... yet.";

/** What the card says beside its messages. */
interface PinnedLines {
  readonly loading?: string;
  readonly problem?: string;
  readonly empty?: string;
}

/**
 * Loading and problem can come together, but the empty line excludes both. One message, one
 * loading and one failed add up to 3, which gives two lines and no empty one; only a sum of 0 says
 * that there are no pins.
 */
export function pinnedLinesOf(status: PinnedStatus, isConversation: boolean): PinnedLines {
  if (status.kind === "Waiting") return { loading: LOADING_LINE };
  if (status.kind === "Refused") return { problem: REFUSED_LINE };
  const { messages, loading, failed } = status.list;
  return {
    ...(loading > 0 && { loading: LOADING_LINE }),
    ...(failed > 0 && { problem: failedLineOf(failed) }),
    ...(loading + failed + messages.length === 0 && { empty: isConversation ? EMPTY_CONVERSATION : EMPTY_CHANNEL }),
  };
}

const failedLineOf = (count: number): string =>
  count === 1 ? "A pinned message could not be loaded." : `${count} pinned messages could not be loaded.`;
