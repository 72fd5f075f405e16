/*
 * Draws a poll's card and passes presses on to the poll host, which has the clock, the ballots and
 * the calls for voting. The kept ballot, the send state and the time go through pollCardLook, and
 * the markup follows the look that comes out. A press on an answer or on the results button
 * changes the kept ballot, and the new ballot comes back through the store. Voting passes on just
 * the message, not the chosen answers.
 */
import { useEffect, useEffectEvent, useRef } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { onSinglePress } from "../../../common/controls/buttons/on-single-press.ts";
import { speak } from "../../../common/controls/speak.ts";
import { useStore, useStorePart } from "../../../common/core/use-store.ts";
import type { MessageItem, PollCardInfo } from "../../../shared/core-port/messages.ts";
import { type Ballot, ballotStands, EMPTY_BALLOT, selectAnswer } from "./ballots.ts";
import { PollAnswerRow } from "./poll-answer-row.tsx";
import styles from "./poll-card.module.css";
import { type PollButtons, pollCardLook, spokenResults } from "./poll-card-look.ts";
import type { PollHost } from "./use-poll-host.ts";

interface PollCardProps {
  readonly item: MessageItem;
  readonly poll: PollCardInfo;
  readonly polls: PollHost;
}

/** A message's poll. */
export function PollCard({ item, poll, polls }: PollCardProps) {
  const { itemId } = item;
  const nowMs = useStore(polls.clock);
  // The ballot lives in the host's store under the message's id and not in the card, so unmounting
  // the card does not in itself lose a choice.
  const kept = useStorePart(polls.ballots, (ballots) => ballots.get(itemId));
  // A ballot that is still in the store after the vote or the end of the poll is passed over here,
  // so an old choice cannot show.
  const ballot = (ballotStands(poll) && kept) || EMPTY_BALLOT;
  // Takes a function and not a finished ballot, so that a press can build on the ballot before it
  // instead of the one last drawn.
  const change = (next: (ballot: Ballot) => Ballot): void => polls.changeBallot(itemId, next);
  // With any other send state a poll that has not ended counts as "Posting", which offers no
  // buttons and no answers to choose.
  const look = pollCardLook(poll, item.sendState === "Sent", ballot, nowMs);
  const card = useRef<HTMLDivElement>(null);
  const results = spokenResults(look);
  // Reduced to a yes or no for the effect below: results are spoken when they appear, and not
  // again when a count goes from 3 to 4.
  const showsResults = results !== "";
  // Reads the newest results and focus at the time of the call. A card without the focus stays
  // silent, so polls that mount with their results showing do not all speak up.
  const sayResults = useEffectEvent(() => {
    if (card.current?.contains(document.activeElement)) speak(card.current, results);
  });
  // The keyboard stays at the button that was pressed, and the results are nothing that it could come to.
  useEffect(() => {
    if (showsResults) sayResults();
  }, [showsResults]);
  // Looking at the results copies the ballot before it, so the chosen answers are still there
  // after going back to vote.
  return (
    <div
      ref={card}
      role="group"
      aria-label={`Poll: ${poll.question}`}
      data-poll-state={look.kind}
      className={styles.card}
    >
      <p className={styles.question}>{poll.question}</p>
      {look.prompt && <p className={styles.prompt}>{look.prompt}</p>}
      <ul className={styles.answers}>
        {look.answers.map((answer) => (
          <PollAnswerRow
            key={answer.answer.id}
            look={answer}
            onSelect={() => change((before) => selectAnswer(before, poll, answer.answer.id))}
          />
        ))}
      </ul>
      <div className={styles.foot}>
        <p className={styles.facts}>
          {look.votes}
          {look.after && <span className={styles.after}>{look.after}</span>}
        </p>
        <PollFootButtons
          buttons={look.buttons}
          onLook={(looking) => change((before) => ({ ...before, looking }))}
          onVote={() => polls.vote(item)}
          onRemoveVote={() => polls.removeVote(item)}
        />
      </div>
    </div>
  );
}

interface PollFootButtonsProps {
  readonly buttons: PollButtons;
  /**
   * True shows the results, false goes back to choosing.
   */
  readonly onLook: (looking: boolean) => void;
  readonly onVote: () => void;
  readonly onRemoveVote: () => void;
}

/** A press changes the words of its button, not the button: the keyboard stays at the poll. */
function PollFootButtons({ buttons, onLook, onVote, onRemoveVote }: PollFootButtonsProps) {
  // Showing results and going back belong to different states, as do voting and removing the vote.
  // So each of the two places below has at most one button, and goBack alone can tell which way
  // onLook goes.
  const { showResults, vote, goBack, removeVote } = buttons;
  return (
    <div className={styles.buttons}>
      {(showResults || goBack) && (
        <Button kind={goBack ? "Secondary" : "Row"} type="button" onClick={onSinglePress(() => onLook(!goBack))}>
          {goBack ? "Go back to vote" : "Show results"}
        </Button>
      )}
      {(vote || removeVote) && (
        <Button
          kind={removeVote ? "Secondary" : "Primary"}
          type="button"
          // Whoever has just taken their vote back here keeps the keyboard: a disabled button would lose it.
          aria-disabled={vote === "Faded" || undefined}
          onClick={vote === "Faded" ? undefined : onSinglePress(removeVote ? onRemoveVote : onVote)}
        >
          {removeVote ? "Remove Vote" : "Vote"}
        </Button>
      )}
    </div>
  );
}
