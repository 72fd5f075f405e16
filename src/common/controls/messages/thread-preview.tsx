/*
 * Draws a given message line as one quoted line and, apart from that, puts a reply count into
 * words. An empty preview is still passed on as the quote's content, but the quote is told that it
 * has no text.
 */
import type { MessageLine } from "../../../shared/core-port/messages.ts";
import { classNames } from "../class-names.ts";
import { QuoteLine } from "./quote-line.tsx";
import styles from "./thread-preview.module.css";

/** How many replies a thread has, in words. */
export const repliesText = (count: number): string => (count === 1 ? "1 reply" : `${count} replies`);

interface ThreadPreviewProps {
  readonly line: MessageLine;
  readonly className?: string | undefined;
}

/** A thread's latest reply, on one line. */
export function ThreadPreview({ line, className }: ThreadPreviewProps) {
  return (
    <span data-thread-preview="" className={classNames(styles.preview, className)}>
      <QuoteLine quoted={line} colouring="Heading" hasText={line.preview !== ""} emote={line.isEmote}>
        {line.preview}
      </QuoteLine>
    </span>
  );
}
