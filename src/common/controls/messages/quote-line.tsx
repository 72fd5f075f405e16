/*
 * Lays out a quoted message as a row of inline parts: face, name, a hint or glyph for media, then
 * the words. `QuoteLine` takes the words as children and returns a bare fragment, so its caller
 * supplies the element around it. `ReadyLine` fills it from a reply and draws the runs as a quote,
 * which keeps spoilers covered and links plain.
 */
import type { ReactNode } from "react";
import type { Reply } from "../../../shared/core-port/messages.ts";
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import { PersonName } from "../people/person-name.tsx";
import { SenderAvatar, type SenderFaceSource } from "../people/sender-avatar.tsx";
import type { NameColouring } from "../room-drawing.ts";
import { ATTACHMENT_HINT } from "./line-text.tsx";
import styles from "./quote-line.module.css";
import { QUOTE_PLACE, RichRuns } from "./rich-runs.tsx";

interface QuoteLineProps {
  /** The quoted message. */
  readonly quoted: SenderFaceSource & Pick<Reply, "senderName" | "media">;
  readonly colouring: NameColouring;
  /**
   * Told apart from `children`, since an element can be present and still draw nothing. A picture
   * without words shows hint and glyph; one with words shows the glyph and the words.
   */
  readonly hasText: boolean;
  readonly emote: boolean;
  readonly children?: ReactNode;
}

/** The parts of a message quoted on one line; whoever holds them keeps them on it. */
export function QuoteLine({ quoted, colouring, hasText, emote, children }: QuoteLineProps) {
  // A quoted message without a known sender still draws, with an empty name and the first palette
  // index.
  const { senderName = "", senderAvatarIndex = 0, media } = quoted;
  return (
    <>
      <SenderAvatar item={quoted} size="Inline" className={styles.face} />
      <PersonName name={senderName} paletteIndex={senderAvatarIndex} colouring={colouring} className={styles.name} />
      {media && !hasText && <span className={styles.hint}>{ATTACHMENT_HINT}</span>}
      {media && <Glyph name="Image" className={styles.glyph} />}
      {hasText && <span className={classNames(styles.text, emote && styles.emote)}>{children}</span>}
    </>
  );
}

interface ReadyLineProps {
  readonly reply: Reply;
  readonly colouring: NameColouring;
}

/** The message that a reply answers, on one line. */
export function ReadyLine({ reply, colouring }: ReadyLineProps) {
  // An empty first line counts as no text, so a reply to a bare picture falls back to the hint.
  return (
    <QuoteLine quoted={reply} colouring={colouring} hasText={reply.firstLine.length > 0} emote={false}>
      <RichRuns runs={reply.firstLine} place={QUOTE_PLACE} />
    </QuoteLine>
  );
}
