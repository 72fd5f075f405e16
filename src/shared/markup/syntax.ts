import type { Mark } from "./document.ts";

/** What begins and ends a code block, on a line of its own. */
export const FENCE = "```";

/** What begins each line of a quote. */
export const QUOTE_START = "> ";

/** The characters that a backslash before them makes plain. */
export const ESCAPABLE = "\\*`~|<[>";

/** What stands before and after a marked text. Inline code has no marker of its own: its fence depends on the text. */
export const MARKERS: Readonly<Record<Exclude<Mark, "code">, { readonly open: string; readonly close: string }>> = {
  bold: { open: "**", close: "**" },
  italic: { open: "*", close: "*" },
  underline: { open: "<u>", close: "</u>" },
  strike: { open: "~~", close: "~~" },
  spoiler: { open: "||", close: "||" },
};
