import { useMemo } from "react";
import { textNodes } from "../text-nodes.ts";
import { emojiPieces } from "./emoji-pieces.ts";
import styles from "./emoji-spans.module.css";

/** A text with its emoji drawn a little larger than the letters. */
export function EmojiSpans({ text }: { readonly text: string }) {
  const pieces = useMemo(() => emojiPieces(text), [text]);
  return pieces.map((piece, index) =>
    piece.emoji ? (
      <span key={index} data-emoji="" className={styles.emoji}>
        {piece.text}
      </span>
    ) : (
      textNodes(piece.text)
    ),
  );
}
