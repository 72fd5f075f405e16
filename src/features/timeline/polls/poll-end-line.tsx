/*
 * Draws the note that a poll has closed: a sentence with the sender, the question and the time,
 * and below it a card with the result and a button to the poll. It keeps no state and reads
 * everything from the line it is given; pollOutcome puts the result into words, and the names of
 * the winners stand above it if there are any.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { PersonName } from "../../../common/controls/people/person-name.tsx";
import type { NameColouring } from "../../../common/controls/room-drawing.ts";
import { headerTime } from "../../../common/controls/time-texts.ts";
import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { PollEndInfo } from "../../../shared/core-port/messages.ts";
import styles from "./poll-end-line.module.css";
import { WinnerCheck } from "./winner-check.tsx";

interface PollEndLineProps {
  readonly line: PollEndInfo;
  readonly colouring: NameColouring;
  /** Any time of the present day. */
  readonly today: number;
  /**
   * Gets the event id of the poll itself, as the line carries it.
   */
  readonly onJump: (eventId: EventId) => void;
}

/** Tells under a message how a poll ended that did so then, and leads to the poll. */
export function PollEndLine({ line, colouring, today, onJump }: PollEndLineProps) {
  const { pollEventId, senderName, senderAvatarIndex, question, endedAtMs, winners } = line;
  // The words around the name and the question are string literals because JSX drops spaces next
  // to a line break; as plain text they would run into their neighbours.
  return (
    <div data-poll-end-line="" className={styles.line}>
      <span className={styles.bars}>
        <Glyph name="BarsLeft" />
      </span>
      <div className={styles.content}>
        <p className={styles.sentence}>
          <PersonName
            name={senderName}
            paletteIndex={senderAvatarIndex}
            colouring={colouring}
            className={styles.name}
          />
          {"'s poll "}
          <strong className={styles.question}>{question}</strong>
          {" has closed. "}
          <time className={styles.time}>{headerTime(endedAtMs, today)}</time>
        </p>
        <div className={styles.card}>
          <div className={styles.result}>
            {winners.length > 0 && (
              <p className={styles.winners}>
                <span className={styles.winnerNames}>{winners.join(", ")}</span>
                <WinnerCheck className={styles.check} />
              </p>
            )}
            <p className={styles.outcome}>{pollOutcome(line)}</p>
          </div>
          <Button kind="Secondary" type="button" onClick={() => onJump(pollEventId)}>
            View Poll
          </Button>
        </div>
      </div>
    </div>
  );
}

/**
 * More than one winner means a tie, and one percentage stands for all of them: two winners at 40
 * give "Winning answers • 40%", a single one "Winning answer • 40%".
 */
function pollOutcome({ winners, winnerPercent }: PollEndInfo): string {
  // Has to come first: without a winner there is no share to tell, and winnerPercent is not read.
  // The card leaves out the names and the check in the same case.
  if (winners.length === 0) return "No votes";
  return `Winning answer${winners.length > 1 ? "s" : ""} • ${winnerPercent}%`;
}
