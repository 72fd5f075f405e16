/** A stretch of a text: one emoji, or whatever stands between two. */
interface EmojiPiece {
  readonly text: string;
  readonly emoji: boolean;
}

/** The most emoji that a text of nothing else may hold to be drawn large. */
const JUMBO_EMOJI_LIMIT = 27;

/** Every emoji has a character from there on. */
const BEYOND_LETTERS = /[\u2300-\uffff]/;
const BLANK = /^\s+$/u;

// What tells emoji apart takes the engine 40 ms to load, so it stands in functions and waits for the first such text.

/** Whether the text has a character that shows as an emoji by itself, or the selector that makes a symbol one. */
const hasEmojiSign = (text: string): boolean =>
  BEYOND_LETTERS.test(text) && /\p{Emoji_Presentation}|\uFE0F/u.test(text);

/** Emoji lists, our own too, give many an emoji the selector that it does not need. */
const isEmoji = (segment: string): boolean => /^\p{RGI_Emoji}\uFE0F?$/v.test(segment);

let segmenter: Intl.Segmenter | undefined;
function segmentsOf(text: string): Intl.Segments {
  segmenter ??= new Intl.Segmenter(undefined, { granularity: "grapheme" });
  return segmenter.segment(text);
}

/** The text in pieces, each emoji one of its own. Text without emoji is taken whole, without being read. */
export function emojiPieces(text: string): readonly EmojiPiece[] {
  if (!hasEmojiSign(text)) return text ? [{ text, emoji: false }] : [];
  const pieces: EmojiPiece[] = [];
  let plain = "";
  const closePlain = () => {
    if (plain) pieces.push({ text: plain, emoji: false });
    plain = "";
  };
  for (const { segment } of segmentsOf(text)) {
    if (isEmoji(segment)) {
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
  if (!hasEmojiSign(text)) return false;
  let count = 0;
  for (const { segment } of segmentsOf(text)) {
    if (isEmoji(segment)) count += 1;
    else if (!BLANK.test(segment)) return false;
    if (count > JUMBO_EMOJI_LIMIT) return false;
  }
  return count > 0;
}
