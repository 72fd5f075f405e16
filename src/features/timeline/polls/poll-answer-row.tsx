/*
 * Draws one answer from a look that was worked out beforehand, and decides nothing about the poll
 * itself. The same content goes into a toggle button while the answer can be chosen and into a
 * plain box otherwise, with the bar, the winner's check and the votes added as the look asks.
 */
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import styles from "./poll-answer-row.module.css";
import { type AnswerLook, type AnswerMarkKind, votesText } from "./poll-card-look.ts";
import { WinnerCheck } from "./winner-check.tsx";

interface PollAnswerRowProps {
  readonly look: AnswerLook;
  readonly onSelect: () => void;
}

/** One answer of a poll, with its share of the votes where that may be seen. */
export function PollAnswerRow({ look, onSelect }: PollAnswerRowProps) {
  const { answer, mark, selectable, selected, voted, showsResult, winner } = look;
  // The reader's vote gets the filled style while the shares are hidden; once they show, the bar
  // at the answer's percentage takes over.
  const className = classNames(
    styles.answer,
    (selected || voted) && styles.chosen,
    voted && !showsResult && styles.filled,
  );
  const content = (
    <>
      {showsResult && <span className={styles.bar} style={{ width: `${answer.percent}%` }} />}
      {winner && <WinnerCheck className={styles.winner} />}
      <span className={styles.text}>{answer.text}</span>
      {showsResult && (
        <span className={styles.result}>
          {votesText(answer.votes)} <strong className={styles.share}>{answer.percent}%</strong>
        </span>
      )}
      <AnswerMark mark={mark} selected={selected} />
    </>
  );
  // An answer that can no longer be chosen is no button, so the keyboard does not stop at it.
  return (
    <li data-poll-answer={answer.id}>
      {selectable ? (
        <button
          type="button"
          aria-pressed={selected}
          className={classNames(className, styles.selectable, ring.ring)}
          onClick={() => onSelect()}
        >
          {content}
        </button>
      ) : (
        <div className={className}>{content}</div>
      )}
    </li>
  );
}

interface AnswerMarkProps {
  readonly mark: AnswerMarkKind;
  readonly selected: boolean;
}

/**
 * A selected ring has no glyph, and just its data attribute tells, as "RingSelected". A box gets
 * the check when it is selected, and a vote has it in any case.
 */
function AnswerMark({ mark, selected }: AnswerMarkProps) {
  if (mark === "None") return null;
  // A vote stands on a row that is not a button and has no pressed state to tell of it, so the
  // mark needs a label of its own.
  const isVote = mark === "Vote";
  // What can still be chosen says so as a pressed button.
  const spoken = isVote ? { role: "img", "aria-label": "Your vote" } : { "aria-hidden": true };
  return (
    <span {...spoken} data-poll-mark={selected ? `${mark}Selected` : mark} className={styles.mark}>
      {(isVote || (mark === "Box" && selected)) && <Glyph name="Check" />}
    </span>
  );
}
