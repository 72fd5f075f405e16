import { useLayoutEffect, useMemo, useState } from "react";
import { PollClock } from "../../../common/controls/messages/poll-clock.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import { type Ballot, type Ballots, ballotsAfter, EMPTY_BALLOT } from "./ballots.ts";
import { type PollCore, usePollWriting } from "./use-poll-writing.ts";

/** What the poll cards of a list share. The record stays the same while the list lives: each card reads its own part. */
export interface PollHost {
  /** The time, for how long a poll still runs. */
  readonly clock: ReadableStore<number>;
  readonly ballots: ReadableStore<Ballots>;
  readonly changeBallot: (itemId: ItemId, change: (ballot: Ballot) => Ballot) => void;
  /** Sends the reader's ballot. A refused one is back, to be sent again. */
  readonly vote: (item: MessageItem) => void;
  readonly removeVote: (item: MessageItem) => void;
  /** Ends the poll once the reader has confirmed it. */
  readonly end: (item: MessageItem) => void;
}

export function usePollHost(
  core: PollCore,
  key: TimelineKey,
  now: () => number,
  rows: readonly MessageItem[],
): PollHost {
  const writing = usePollWriting(core, key);
  const [clock] = useState(() => new PollClock(now));
  const [ballots] = useState(() => new ValueStore<Ballots>(new Map()));
  useLayoutEffect(() => ballots.set(ballotsAfter(ballots.snapshot(), rows)), [ballots, rows]);
  const vote = useLatest(writing.vote);
  const removeVote = useLatest(writing.removeVote);
  const end = useLatest(writing.end);
  return useMemo(
    () => ({
      clock,
      ballots,
      changeBallot: (itemId, change) => {
        const before = ballots.snapshot();
        ballots.set(new Map(before).set(itemId, change(before.get(itemId) ?? EMPTY_BALLOT)));
      },
      vote: async (item) => {
        const { itemId, poll } = item;
        const ballot = ballots.snapshot().get(itemId) ?? EMPTY_BALLOT;
        // In the poll's own order, and nothing that it has not.
        const answers = poll?.answers.flatMap(({ id }) => (ballot.selected.includes(id) ? id : [])) ?? [];
        if (answers.length === 0 || (await vote(item, answers))) return;
        const now = ballots.snapshot();
        if (!now.has(itemId)) ballots.set(new Map(now).set(itemId, ballot));
      },
      removeVote,
      end,
    }),
    [clock, ballots, vote, removeVote, end],
  );
}
