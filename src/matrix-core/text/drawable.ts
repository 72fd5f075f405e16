import type { RichBlock, TextRun } from "../../shared/core-port/messages.ts";
import { withoutTurns } from "../../shared/without-turns.ts";

/**
 * How much of a message's text is shown until its reader asks for more: so many characters, where each thing that the
 * page draws by itself counts for several. With much more the page would stand still while it is drawn.
 */
export const PORTION = 10_000;

/** How many characters are shown of a text on one line. */
export const LINE_LENGTH = 1000;

/** What an emoji counts beside its characters. */
const PIECE = 10;

/** What a line counts: as many characters as would fill it. A page of short ones is as high as one of long ones. */
const LINE = 80;

/** What each further run of a block counts: a link, a spoiler or a marked word is drawn by elements of its own. */
const RUN = 40;

const PIECES_IN_TEXT = /\n|\p{Emoji_Presentation}|\uFE0F/gu;

/** The highest pile that a script needs stands in Tibetan, with nine marks on one letter. */
const MARKS_BEYOND_NEED = /(\p{M}{9})\p{M}+/gu;

/** The blocks of a text, or of its beginning. */
export interface TextBlocks {
  readonly blocks: readonly RichBlock[];
  readonly isCut: boolean;
}

/**
 * A text that is drawn in one piece, or within a sentence of ours, such as a name, a topic or a poll's answer, as far as
 * anybody reads it. Letters that run from right to left stay as they are.
 */
export function drawableText(text: string, length = LINE_LENGTH): string {
  return withoutTurns(text.slice(0, length).replace(MARKS_BEYOND_NEED, "$1"));
}

/** As much of a message as fits into the given room, without the marks that no script piles up on one character. */
export function drawable({ blocks, isCut }: TextBlocks, room: number): TextBlocks {
  const drawn: RichBlock[] = [];
  let left = room;
  for (const block of blocks) {
    const runs: TextRun[] = [];
    left -= LINE;
    for (const run of block.runs) {
      const text = run.text.replace(MARKS_BEYOND_NEED, "$1");
      const beside = runs.length === 0 ? PIECE : RUN;
      const { end, cost } = fitting(text, left - beside);
      if (end > 0) runs.push({ ...run, text: text.slice(0, end) });
      if (end < text.length) return { blocks: runs.length > 0 ? [...drawn, { ...block, runs }] : drawn, isCut: true };
      left -= cost + beside;
    }
    drawn.push({ ...block, runs });
  }
  return { blocks: drawn, isCut };
}

/** Where a text must end to fit into the room, and what it costs up to there. */
function fitting(text: string, room: number): { readonly end: number; readonly cost: number } {
  let beside = 0;
  let end = text.length;
  for (const { 0: piece, index } of text.matchAll(PIECES_IN_TEXT)) {
    const cost = piece === "\n" ? LINE : PIECE;
    if (index + beside + cost > room) {
      end = index;
      break;
    }
    beside += cost;
  }
  end = Math.max(0, Math.min(end, room - beside));
  if (text.length <= end) return { end: text.length, cost: text.length + beside };
  const words = text.slice(0, end + 1).search(/\s\S{0,99}$/);
  // Without a blank near the end, at least no character is cut in two.
  return { end: words > 0 ? words : end - (/[\uD800-\uDBFF]$/.test(text.slice(0, end)) ? 1 : 0), cost: room };
}
