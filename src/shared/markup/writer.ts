import {
  type Block,
  type CodeBlock,
  type EditorDocument,
  type InlineNode,
  joinedLine,
  type Line,
  type Mark,
  marksOf,
  type Pill,
} from "./document.ts";
import { PillLinks } from "./pill-link.ts";
import { ESCAPABLE, FENCE, MARKERS, QUOTE_START } from "./syntax.ts";

/** A part of a written line. Only the writer's own text is escaped; syntax stands as it is. */
interface Piece {
  readonly text: string;
  readonly syntax: boolean;
}

/** Writes a document in the message dialect, in which messages are sent, edited, copied and kept as drafts. */
export function markdownOf(document: EditorDocument): string {
  return document.map((block) => blockMarkdown(block, escapedText)).join("\n");
}

/** Writes a document for other programs: they would keep the backslashes, and "ls *" would become another command. */
export function markdownForOthers(document: EditorDocument): string {
  const asItStands = (pieces: readonly Piece[]): string => pieces.map(({ text }) => text).join("");
  return document.map((block) => blockMarkdown(block, asItStands)).join("\n");
}

function blockMarkdown(block: Block, textOf: (pieces: readonly Piece[]) => string): string {
  const lineMarkdown = (line: Line): string => textOf(linePieces(expelledWhitespace(line)));
  switch (block.type) {
    case "paragraph":
      return lineMarkdown(block.line);
    case "blockquote":
      return block.lines.map((line) => QUOTE_START + lineMarkdown(line)).join("\n");
    case "codeBlock":
      return codeMarkdown(block);
  }
}

/** The code between fences longer than any line of fences in it: a README has some. */
function codeMarkdown({ language = "", text }: CodeBlock): string {
  let fence = FENCE;
  while (`\n${text}\n`.includes(`\n${fence}\n`)) fence += "`";
  // With a backtick of its own the line would open no code. No language is called so, but anybody can claim one.
  return `${fence}${language.replaceAll("`", "")}\n${text === "" ? "" : `${text}\n`}${fence}`;
}

/** The line with the white space at the edges of marked texts moved out of the marks that do not go on beyond it. */
export function expelledWhitespace(line: Line): Line {
  const nodes: InlineNode[] = [];
  line.forEach((node, index) => {
    if (node.type === "pill" || node.marks.length === 0 || node.marks.includes("code")) {
      nodes.push(node);
      return;
    }
    const { text, marks } = node;
    const start = text.length - text.trimStart().length;
    const end = Math.max(start, text.trimEnd().length);
    if (start === 0 && end === text.length) {
      nodes.push(node);
      return;
    }
    const before = marksOf(line[index - 1]);
    const after = marksOf(line[index + 1]);
    nodes.push(
      { type: "text", text: text.slice(0, start), marks: marks.filter((mark) => before.includes(mark)) },
      { type: "text", text: text.slice(start, end), marks },
      { type: "text", text: text.slice(end), marks: marks.filter((mark) => after.includes(mark)) },
    );
  });
  return joinedLine(nodes);
}

/** The line as markers, pills, code spans and texts in order. */
function linePieces(line: Line): readonly Piece[] {
  const pieces: Piece[] = [];
  const open: Exclude<Mark, "code">[] = [];
  const closeFrom = (depth: number) => {
    for (const mark of open.splice(depth).reverse()) pieces.push({ text: MARKERS[mark].close, syntax: true });
  };
  for (const node of line) {
    if (node.type === "text" && node.marks.includes("code")) {
      closeFrom(0);
      pieces.push({ text: codeSpan(node.text), syntax: true });
      continue;
    }
    const marks = marksOf(node);
    const firstEnding = open.findIndex((mark) => !marks.includes(mark));
    if (firstEnding !== -1) closeFrom(firstEnding);
    for (const mark of marks) {
      if (mark === "code" || open.includes(mark)) continue;
      pieces.push({ text: MARKERS[mark].open, syntax: true });
      open.push(mark);
    }
    pieces.push(
      node.type === "pill" ? { text: pillMarkdown(node.pill), syntax: true } : { text: node.text, syntax: false },
    );
  }
  closeFrom(0);
  return pieces;
}

/** The text as a code span: between runs of backticks longer than any in it. */
function codeSpan(text: string): string {
  const longest = (text.match(/`+/g) ?? []).reduce((length, run) => Math.max(length, run.length), 0);
  const fence = "`".repeat(longest + 1);
  const losesSpaces = text.startsWith(" ") && text.endsWith(" ") && text.trim() !== "";
  const padding = text.startsWith("`") || text.endsWith("`") || losesSpaces ? " " : "";
  return fence + padding + text + padding + fence;
}

function pillMarkdown(pill: Pill): string {
  switch (pill.kind) {
    case "Member":
    case "Room":
      return `[${pill.label.replace(/[\\[\]*_`~|<>]/g, "\\$&")}](${pill.href})`;
    case "RoomMention":
      return "@room";
    case "HereMention":
      return "@here";
  }
}

/** The joined pieces, with a backslash before each character of a plain text that would read as syntax. */
function escapedText(pieces: readonly Piece[]): string {
  const written = pieces.map((piece) => piece.text).join("");
  const links = new PillLinks(written);
  let start = 0;
  let result = "";
  for (const { text, syntax } of pieces) {
    const end = start + text.length;
    if (syntax) {
      result += text;
    } else {
      let plainFrom = start;
      for (let position = start; position < end; position += 1) {
        if (!readAsSyntax(written, position, links)) continue;
        result += `${written.slice(plainFrom, position)}\\`;
        plainFrom = position;
      }
      result += written.slice(plainFrom, end);
    }
    start = end;
  }
  return result;
}

/** Whether the character at this place of a written line would read as syntax. Ask for `links` in rising order. */
function readAsSyntax(written: string, position: number, links: PillLinks): boolean {
  const character = written[position];
  switch (character) {
    case "\\": {
      const next = written[position + 1];
      return next !== undefined && ESCAPABLE.includes(next);
    }
    case "*":
    case "`":
      return true;
    case "~":
    case "|":
      return written[position - 1] === character || written[position + 1] === character;
    case "<":
      return (
        written.startsWith(MARKERS.underline.open, position) || written.startsWith(MARKERS.underline.close, position)
      );
    case "[":
      return links.at(position) !== undefined;
    case ">":
      return position === 0 && written[1] === " ";
    default:
      return false;
  }
}
