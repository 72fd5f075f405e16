import type { RichBlock, TextRun } from "../../../shared/core-port/messages.ts";
import { isJumboEmoji } from "./emoji-pieces.ts";

/** A part of a message's text: a block, with its place among the message's blocks, or a quotation with its parts. */
export type TextPart =
  | { readonly kind: "Block"; readonly block: RichBlock; readonly index: number }
  | { readonly kind: "Quote"; readonly parts: readonly TextPart[] };

/** How many levels of quotations and lists are told apart: more of them would leave no room for the words. */
export const DEEPEST_LEVEL = 10;

/** The indent of each list level beyond the first, in pixels. */
const LIST_INDENT = 16;

/** The blocks as a tree of quotations. Blocks that lie deeper than the deepest kept one stand in it. */
export function textParts(blocks: readonly RichBlock[]): readonly TextPart[] {
  return partsAt(blocks, 0, 0).parts;
}

function partsAt(
  blocks: readonly RichBlock[],
  start: number,
  depth: number,
): { readonly parts: readonly TextPart[]; readonly next: number } {
  const parts: TextPart[] = [];
  let index = start;
  for (let block = blocks[index]; block; block = blocks[index]) {
    const quoteDepth = Math.min(block.quoteDepth, DEEPEST_LEVEL);
    if (quoteDepth < depth) break;
    if (quoteDepth > depth) {
      const inner = partsAt(blocks, index, depth + 1);
      parts.push({ kind: "Quote", parts: inner.parts });
      index = inner.next;
    } else {
      parts.push({ kind: "Block", block, index });
      index += 1;
    }
  }
  return { parts, next: index };
}

/** Whether a message is nothing but a few emoji, which are drawn large. */
export function isJumboMessage(blocks: readonly RichBlock[]): boolean {
  const [block] = blocks;
  return (
    blocks.length === 1 &&
    block?.kind === "Paragraph" &&
    block.depth === 0 &&
    block.quoteDepth === 0 &&
    block.runs.every(isPlain) &&
    isJumboEmoji(block.runs.map(({ text }) => text).join(""))
  );
}

function isPlain({ text: _text, link, mention, ...flags }: TextRun): boolean {
  return link === undefined && mention === undefined && !Object.values(flags).some(Boolean);
}

/** How far a block stands in, in pixels. */
export function blockIndent({ depth, quoteDepth }: Pick<RichBlock, "depth" | "quoteDepth">): number {
  return LIST_INDENT * Math.max(0, Math.min(depth - 1, DEEPEST_LEVEL - quoteDepth));
}

/** What stands before a list item. */
export function listMarker({ ordinal }: Pick<RichBlock, "ordinal">): string {
  return ordinal === undefined ? "•" : `${ordinal}.`;
}
