/** With so many letters or tabs in a row the engine would take its time. */
const LONG_WORD = /[^ \n]{1000}/;
/** Pieces of a text, none of which begins within a character. */
const PIECES = /.{1,250}[\p{M}\u200D]*/gsu;

/**
 * A text as the engine is to have it: one that holds a very long word in pieces, which show as if they were one. At the end
 * of each line the engine measures the rest of its piece anew, and a word of ten thousand letters would hold up the window.
 */
export function textNodes(text: string): readonly string[] {
  return LONG_WORD.test(text) ? (text.match(PIECES) ?? []) : [text];
}
