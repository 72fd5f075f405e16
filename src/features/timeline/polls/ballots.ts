import type { ItemId, PollAnswerId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem, PollCardInfo } from "../../../shared/core-port/messages.ts";

/** What the reader does with a poll before they vote. */
export interface Ballot {
  /** The chosen answers, in the order in which they were pressed. */
  readonly selected: readonly PollAnswerId[];
  /** The reader looks at the results. */
  readonly looking: boolean;
}

export const EMPTY_BALLOT: Ballot = { selected: [], looking: false };

/** The unsent ballots of a timeline. */
export type Ballots = ReadonlyMap<ItemId, Ballot>;

/** Whether the poll still takes a ballot of the reader's. */
export const ballotStands = ({ hasEnded, hasVoted }: PollCardInfo): boolean => !hasEnded && !hasVoted;

/** The ballot after a press on an answer. A choice of one moves; of several, each press turns its own answer. */
export function selectAnswer(ballot: Ballot, { maxSelections }: PollCardInfo, answerId: PollAnswerId): Ballot {
  const { selected } = ballot;
  if (maxSelections <= 1) return { ...ballot, selected: [answerId] };
  if (selected.includes(answerId)) return { ...ballot, selected: selected.filter((id) => id !== answerId) };
  return selected.length < maxSelections ? { ...ballot, selected: [...selected, answerId] } : ballot;
}

/** The ballots that are left once the rows are these; the very same ones where none is spent. */
export function ballotsAfter(ballots: Ballots, rows: readonly MessageItem[]): Ballots {
  if (ballots.size === 0) return ballots;
  const spent = rows.filter(({ itemId, poll }) => poll && !ballotStands(poll) && ballots.has(itemId));
  if (spent.length === 0) return ballots;
  const left = new Map(ballots);
  for (const { itemId } of spent) left.delete(itemId);
  return left;
}
