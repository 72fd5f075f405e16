import type { Mark } from "./document.ts";

/** What begins and ends a code block, on a line of its own. */
export const FENCE = "```";

/** What begins each line of a quote. */
export const QUOTE_START = "> ";

/** The characters that a backslash before them makes plain. */
export const ESCAPABLE = "\\*`~|<[>";

const SCRIPTS_WITHOUT_BLANKS = "\\p{Ideographic}\\p{sc=Hiragana}\\p{sc=Katakana}\\p{sc=Thai}";
const EDGE = `\\s|(?![!-~])[\\p{P}\\p{Extended_Pictographic}\\uFE0F${SCRIPTS_WITHOUT_BLANKS}]|["'*_]|~~|\\|\\|`;

/** What stands before words that may begin with a format, and behind words that may end with one, as patterns. */
export const BEFORE_WORDS = `(?:^|${EDGE}|[([{])`;
export const BEHIND_WORDS = `(?:$|${EDGE}|[)\\]},.;:!?-])`;

/** What stands before and after a marked text. Inline code has no marker of its own: its fence depends on the text. */
export const MARKERS: Readonly<Record<Exclude<Mark, "code">, { readonly open: string; readonly close: string }>> = {
  bold: { open: "**", close: "**" },
  italic: { open: "*", close: "*" },
  underline: { open: "<u>", close: "</u>" },
  strike: { open: "~~", close: "~~" },
  spoiler: { open: "||", close: "||" },
};
