/** A stretch of a text: one emoji, or whatever stands between two. */
interface EmojiPiece {
  readonly text: string;
  readonly emoji: boolean;
}

/** The most emoji that a text of nothing else may hold to be drawn large. */
const JUMBO_EMOJI_LIMIT = 27;

/** Stands in every emoji: a character that shows as one by itself, or the selector that makes a symbol one. */
const EMOJI_SIGN = /\p{Emoji_Presentation}|\uFE0F/u;
const EMOJI = /^\p{RGI_Emoji}$/v;
const BLANK = /^\s+$/u;

const segmenter = new Intl.Segmenter(undefined, { granularity: "grapheme" });

/** The text in pieces, each emoji one of its own. Text without emoji is taken whole, without being read. */
export function emojiPieces(text: string): readonly EmojiPiece[] {
  if (!EMOJI_SIGN.test(text)) return text ? [{ text, emoji: false }] : [];
  const pieces: EmojiPiece[] = [];
  let plain = "";
  const closePlain = () => {
    if (plain) pieces.push({ text: plain, emoji: false });
    plain = "";
  };
  for (const { segment } of segmenter.segment(text)) {
    if (EMOJI.test(segment)) {
      closePlain();
      pieces.push({ text: segment, emoji: true });
    } else {
      plain += segment;
    }
  }
  closePlain();
  return pieces;
}

/** Whether a text is nothing but a few emoji, with or without blanks between them. */
export function isJumboEmoji(text: string): boolean {
  if (!EMOJI_SIGN.test(text)) return false;
  let count = 0;
  for (const { segment } of segmenter.segment(text)) {
    if (EMOJI.test(segment)) count += 1;
    else if (!BLANK.test(segment)) return false;
    if (count > JUMBO_EMOJI_LIMIT) return false;
  }
  return count > 0;
}
