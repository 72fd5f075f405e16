import type { RichBlock } from "../../shared/core-port/messages.ts";
import { PERMALINK_PREFIX } from "../../shared/markup/document.ts";
import { type Content, record, text, texts } from "../matrix-event.ts";
import { drawable, type TextBlocks } from "./drawable.ts";
import { blocksOfHtml } from "./formatted-body.ts";
import { joinedRuns, PLAIN, type TextContext, textOfBlocks, textRuns } from "./runs.ts";

/** The text of a message in the forms in which the page shows it. */
export interface MessageText {
  readonly body: string;
  readonly blocks: readonly RichBlock[];
  /** The first web address in the text. A room or message of Matrix that is linked to is none. */
  readonly link: string | undefined;
  /** The message has more text than was asked for. */
  readonly isCut: boolean;
}

/** No event is longer. Formatting beyond it would cost time out of proportion; the plain text stands in for it. */
const LONGEST_FORMATTED = 65_536;

interface Mentions {
  readonly people: readonly string[];
  readonly room: boolean;
}

/** Whom a message addresses, by its own word. None for messages of clients that do not say. */
export function mentionsOf(content: Content): Mentions | undefined {
  const mentions = record(content["m.mentions"]);
  return mentions && { people: texts(mentions.user_ids), room: mentions.room === true };
}

interface TextExtent {
  /** Stands in for the content's own text when that is no text but a name. */
  readonly body?: string | undefined;
  /** How much of the text is wanted, as `drawable` measures it; without it the text is given as its writer has it. */
  readonly room?: number | undefined;
}

/** Reads the text of a message's content. */
export function messageText(
  content: Content,
  nameOf: TextContext["nameOf"],
  { body = text(content.body) ?? "", room = Infinity }: TextExtent = {},
): MessageText {
  const context = { nameOf, mentionsRoom: mentionsOf(content)?.room ?? true };
  const html = content.format === "org.matrix.custom.html" ? text(content.formatted_body) : undefined;
  const formatted =
    html === undefined || html.length > LONGEST_FORMATTED ? undefined : blocksOfHtml(html, context, room);
  const own = isReply(content) ? withoutQuotedAnswer(body) : body;
  const plain = room === Infinity ? own : withoutEmptyEdges(own);
  const isFormatted = formatted !== undefined && formatted.blocks.length > 0;
  const read = isFormatted ? formatted : plainBlocks(plain, context, room);
  const { blocks, isCut } = room === Infinity ? read : drawable(read, room);
  return {
    body: isFormatted || isCut ? textOfBlocks(blocks) : plain,
    blocks,
    link: blocks
      .flatMap((block) => (block.quoteDepth > 0 ? [] : block.runs))
      .find(({ link, spoiler }) => link !== undefined && isWebAddress(link) && !spoiler)?.link,
    isCut,
  };
}

/** Many a bot sends the line ends around its words too. */
const withoutEmptyEdges = (body: string): string => body.replace(/^(?:[^\S\n]*\n)+/, "").trimEnd();

const isWebAddress = (link: string): boolean => /^https?:/i.test(link) && !link.startsWith(PERMALINK_PREFIX);

function isReply(content: Content): boolean {
  return record(record(content["m.relates_to"])?.["m.in_reply_to"]) !== undefined;
}

/** Older clients begin a reply's plain text with the answered message, quoted, and an empty line. */
function withoutQuotedAnswer(body: string): string {
  if (!/^> (?:\* )?<@[^>\n]+>/.test(body)) return body;
  const lines = body.split("\n");
  const end = lines.findIndex((line) => !line.startsWith(">"));
  return end === -1 ? body : lines.slice(lines[end] === "" ? end + 1 : end).join("\n");
}

function plainBlocks(body: string, context: TextContext, length: number): TextBlocks {
  const runs = joinedRuns(textRuns(body.slice(0, length), PLAIN, context));
  return {
    blocks: runs.length === 0 ? [] : [{ kind: "Paragraph", runs, depth: 0, quoteDepth: 0 }],
    isCut: body.length > length,
  };
}
