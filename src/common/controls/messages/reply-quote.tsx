/*
 * Shows above a reply what it answers. `ReplyQuote` draws the spine and leaves the line to
 * `ReplyLine`, which picks one of three forms: a notice while the message is loading or
 * unavailable, a plain line, or a button that jumps to it.
 */
import type { Reply } from "../../../shared/core-port/messages.ts";
import { classNames } from "../class-names.ts";
import ring from "../focus/focus-ring.module.css";
import { Glyph } from "../glyphs/glyph.tsx";
import type { NameColouring } from "../room-drawing.ts";
import { ReadyLine } from "./quote-line.tsx";
import styles from "./reply-quote.module.css";

/**
 * The keys are the reply kinds other than "Ready", and `ReplyLine` looks the text up by kind.
 */
const MISSING_TEXT = {
  Loading: "Loading…",
  Unavailable: "Original message was deleted or is unavailable",
} as const;

interface ReplyQuoteProps {
  readonly reply: Reply;
  readonly colouring: NameColouring;
  /** Brings the quoted message into view. */
  readonly onJump?: (() => void) | undefined;
}

/** The message that a reply answers, over the reply, joined to its sender's face by a spine. */
export function ReplyQuote({ reply, colouring, onJump }: ReplyQuoteProps) {
  return (
    <div data-reply={reply.kind} className={styles.quote}>
      <span aria-hidden="true" className={styles.spine} />
      <ReplyLine reply={reply} colouring={colouring} onJump={onJump} />
    </div>
  );
}

function ReplyLine({ reply, colouring, onJump }: ReplyQuoteProps) {
  // Past this check the reply is "Ready", so a notice never offers a jump, even with `onJump`
  // given.
  if (reply.kind !== "Ready") {
    return (
      <div className={styles.line}>
        <span aria-hidden="true" className={styles.missingMark}>
          <Glyph name="ArrowBendUpLeft" />
        </span>
        <span className={styles.missingText}>{MISSING_TEXT[reply.kind]}</span>
      </div>
    );
  }
  const line = <ReadyLine reply={reply} colouring={colouring} />;
  // Without a way to jump the line is no button, and so takes no keyboard focus.
  if (!onJump) return <div className={styles.line}>{line}</div>;
  return (
    <button
      type="button"
      aria-label={`Jump to the message of ${reply.senderName ?? ""}`}
      className={classNames(styles.line, ring.ring)}
      onClick={() => onJump()}
    >
      {line}
    </button>
  );
}
