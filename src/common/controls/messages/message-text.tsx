import { useMemo } from "react";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { classNames } from "../class-names.ts";
import { FormattedText } from "./formatted-text.tsx";
import { blocksOf, DELETED_TEXT, isWordless, messageTextOf } from "./message-item.ts";
import styles from "./message-text.module.css";
import type { RunPlace } from "./rich-runs.tsx";
import { type SpoilerReveals, spoilerKey } from "./spoiler-reveals.ts";

/** Follows the last words of an edited message; the blank belongs to it. */
const EDITED = <span className={styles.edited}> (edited)</span>;

interface MessageTextProps {
  readonly item: MessageItem;
  readonly reveals: SpoilerReveals;
  readonly faded: boolean;
  /** Copies a code block's text; without it code blocks have no copy button. */
  readonly onCopyCode?: ((text: string) => void) | undefined;
  /** Opens a page of the web; without it links lead nowhere. */
  readonly onOpenLink?: ((address: string) => void) | undefined;
}

/** The text of a timeline row: its formatted message, or the line that stands for a deleted message or another event. */
export function MessageText({ item, reveals, faded, onCopyCode, onOpenLink }: MessageTextProps) {
  const { itemId, body, rich } = item;
  const blocks = useMemo(() => blocksOf({ body, rich }), [body, rich]);
  const placeOf = useMemo(
    () =>
      (block: number): RunPlace => ({
        kind: "Message",
        isRevealed: (run) => reveals.isRevealed(spoilerKey(itemId, block, run)),
        reveal: (run) => reveals.reveal(spoilerKey(itemId, block, run)),
        openLink: onOpenLink,
      }),
    [itemId, reveals, onOpenLink],
  );

  const kind = messageTextOf(item);
  const fade = faded && styles.faded;
  if (isWordless(item)) return null;
  if (kind !== "Formatted") {
    return <p className={classNames(styles.marked, fade)}>{kind === "Deleted" ? DELETED_TEXT : body}</p>;
  }
  return (
    <FormattedText
      blocks={blocks}
      placeOf={placeOf}
      suffix={item.isEdited && EDITED}
      className={classNames(item.isEmote && styles.emote, fade)}
      onCopyCode={onCopyCode}
    />
  );
}
