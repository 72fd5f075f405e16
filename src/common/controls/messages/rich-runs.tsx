import type { KeyboardEvent, ReactNode } from "react";
import type { TextRun } from "../../../shared/core-port/messages.ts";
import { Tooltip } from "../cards/tooltip.tsx";
import { classNames } from "../class-names.ts";
import ring from "../focus/focus-ring.module.css";
import { EmojiSpans } from "./emoji-spans.tsx";
import { SPOILER_WORD } from "./message-item.ts";
import styles from "./rich-runs.module.css";

/**
 * Where a line of runs stands. A quote keeps its spoilers covered and its links plain; a message's own text lets the
 * reader reveal a spoiler, named by its run's index.
 */
export type RunPlace =
  | { readonly kind: "Quote" }
  | {
      readonly kind: "Message";
      readonly isRevealed: (run: number) => boolean;
      readonly reveal: (run: number) => void;
    };

export const QUOTE_PLACE: RunPlace = { kind: "Quote" };

/** The content in the run's text styles: strong round emphasis round underline round strikethrough. */
function styled(run: TextRun, content: ReactNode): ReactNode {
  let wrapped = content;
  if (run.strike) wrapped = <s>{wrapped}</s>;
  if (run.underline) wrapped = <u>{wrapped}</u>;
  if (run.italic) wrapped = <em>{wrapped}</em>;
  if (run.bold) wrapped = <strong>{wrapped}</strong>;
  return wrapped;
}

interface StyledRunProps {
  readonly run: TextRun;
  readonly linkWorks: boolean;
}

function StyledRun({ run, linkWorks }: StyledRunProps) {
  const content = styled(run, run.code || run.command ? run.text : <EmojiSpans text={run.text} />);
  if (run.code) return <code className={styles.code}>{content}</code>;
  if (run.command) {
    return (
      <span data-run="Command" className={styles.command}>
        {content}
      </span>
    );
  }
  if (run.mention !== undefined || run.roomMention) {
    return (
      <span data-run="Mention" className={styles.mention}>
        {content}
      </span>
    );
  }
  if (run.link !== undefined && linkWorks) {
    return (
      <Tooltip text={run.link} placement="Above">
        <span data-run="Link" className={styles.link}>
          {content}
        </span>
      </Tooltip>
    );
  }
  return content;
}

interface SpoilerRunProps {
  readonly run: TextRun;
  readonly revealed: boolean;
  /** Without it the spoiler stays covered. */
  readonly onReveal?: (() => void) | undefined;
}

/**
 * A spoiler. While it is covered its words are kept from assistive technology and from the clipboard as well. The
 * element stays when it is revealed, so a keyboard focus on it does not fall.
 */
function SpoilerRun({ run, revealed, onReveal }: SpoilerRunProps) {
  if (revealed) {
    return (
      <span data-spoiler="Revealed" tabIndex={-1} className={styles.revealed}>
        <StyledRun run={run} linkWorks />
      </span>
    );
  }
  const answerKey = (event: KeyboardEvent) => {
    if (event.key !== "Enter" && event.key !== " ") return;
    event.preventDefault();
    onReveal?.();
  };
  return (
    <span
      data-spoiler="Covered"
      className={classNames(styles.covered, onReveal && ring.ring)}
      {...(onReveal && { role: "button", tabIndex: 0, onClick: onReveal, onKeyDown: answerKey })}
    >
      <span className={styles.spoken}>{SPOILER_WORD}</span>
      <span aria-hidden="true">
        <StyledRun run={run} linkWorks={false} />
      </span>
    </span>
  );
}

interface RichRunsProps {
  readonly runs: readonly TextRun[];
  readonly place: RunPlace;
}

/** One line or block of styled text. */
export function RichRuns({ runs, place }: RichRunsProps) {
  const isMessage = place.kind === "Message";
  return runs.map((run, index) =>
    run.spoiler ? (
      <SpoilerRun
        key={index}
        run={run}
        revealed={isMessage && place.isRevealed(index)}
        onReveal={isMessage ? () => place.reveal(index) : undefined}
      />
    ) : (
      <StyledRun key={index} run={run} linkWorks={isMessage} />
    ),
  );
}
