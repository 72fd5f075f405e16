import type { ReactNode } from "react";
import type { Reply } from "../../../shared/core-port/messages.ts";
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import { Avatar } from "../people/avatar.tsx";
import { useAvatarContent } from "../people/avatar-content.ts";
import { AVATAR_SIZES } from "../people/face-geometry.ts";
import { PersonName } from "../people/person-name.tsx";
import type { NameColouring } from "../room-drawing.ts";
import { ATTACHMENT_HINT } from "./line-text.tsx";
import styles from "./quote-line.module.css";
import { QUOTE_PLACE, RichRuns } from "./rich-runs.tsx";

interface QuoteSender {
  readonly name: string;
  readonly paletteIndex: number;
  readonly initials: string;
  readonly avatarUrl?: string | undefined;
}

interface QuoteLineProps {
  readonly sender: QuoteSender;
  readonly colouring: NameColouring;
  /** The quoted message carries a file or picture. */
  readonly attachment: boolean;
  readonly hasText: boolean;
  readonly emote: boolean;
  readonly children?: ReactNode;
}

/** The parts of a message quoted on one line; whoever holds them keeps them on it. */
export function QuoteLine({ sender, colouring, attachment, hasText, emote, children }: QuoteLineProps) {
  const { name, paletteIndex, initials, avatarUrl } = sender;
  const source = { avatarIndex: paletteIndex, initials, ...(avatarUrl !== undefined && { avatarUrl }) };
  const face = useAvatarContent(source, AVATAR_SIZES.Inline);
  return (
    <>
      <Avatar content={face} size={AVATAR_SIZES.Inline} shape="Circle" className={styles.face} />
      <PersonName name={name} paletteIndex={paletteIndex} colouring={colouring} className={styles.name} />
      {attachment && !hasText && <span className={styles.hint}>{ATTACHMENT_HINT}</span>}
      {attachment && <Glyph name="Image" className={styles.glyph} />}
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
  return (
    <QuoteLine
      sender={{
        name: reply.senderName ?? "",
        paletteIndex: reply.senderAvatarIndex ?? 0,
        initials: reply.senderInitials ?? "",
        avatarUrl: reply.senderAvatarUrl,
      }}
      colouring={colouring}
      attachment={reply.media !== undefined}
      hasText={reply.firstLine.length > 0}
      emote={false}
    >
      <RichRuns runs={reply.firstLine} place={QUOTE_PLACE} />
    </QuoteLine>
  );
}
