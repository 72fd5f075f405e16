import {
  type Block,
  type CodeBlock,
  type EditorDocument,
  type InlineNode,
  joinedLine,
  type Line,
  type Mark,
  orderedMarks,
  type Pill,
  pillNode,
} from "./document.ts";
import { PillLinks } from "./pill-link.ts";
import { BEFORE_WORDS, BEHIND_WORDS, ESCAPABLE, FENCE, MARKERS, QUOTE_START } from "./syntax.ts";

/** What scanning finds in a line: markers still stand alone, no matter whether another one answers them. */
type Scanned =
  | { readonly kind: "Text" | "Code"; readonly text: string }
  | { readonly kind: "Stars"; readonly role: Role; readonly text: string }
  | { readonly kind: "Pill"; readonly pill: Pill }
  | { readonly kind: "Marker"; readonly mark: Mark; readonly role: Role; readonly text: string };

/** What a marker may do. One that may do nothing tells that its like are no markers in all of the line. */
type Role = "Open" | "Close" | "Either" | "Neither";

/** The pieces of a line once its markers are paired. An opening that nothing closes is not `matched`. */
type Paired =
  | { readonly kind: "Text" | "Code"; readonly text: string }
  | { readonly kind: "Pill"; readonly pill: Pill }
  | Opening
  | { readonly kind: "Close"; readonly mark: Mark };

interface Opening {
  readonly kind: "Open";
  readonly mark: Mark;
  readonly text: string;
  matched: boolean;
}

/**
 * Where a text comes from. The writer may put a marker wherever it likes. A text from elsewhere may be code, which is full
 * of such signs: "a || b || c", "x*y*z", "*.txt *.md". Only round whole words they are formats there, never in an address,
 * and its backslashes stand for themselves. So it is with what was typed where no format shows, but that spoilers cover what
 * they would cover in the editor.
 */
export type TextSource = "Writer" | "Elsewhere" | "Typed";

/** A piece and how many characters of the line it takes. */
interface Found {
  readonly piece: Scanned;
  readonly length: number;
}

/**
 * Reads a text in the message dialect. Every text is one: what forms no syntax stays as it was written. The time grows
 * with the text's length and not faster, whatever it holds.
 */
export function documentOfMarkdown(text: string, source: TextSource = "Writer"): EditorDocument {
  // Half an emoji, as a program leaves it that cuts texts, is in no message that a homeserver takes or anybody can decrypt.
  const lines = text.toWellFormed().replace(/\r\n?/g, "\n").split("\n");
  const lastFences = new Map(lines.map((line, at) => [line, at] as const).filter(([line]) => /^`{3,}$/.test(line)));
  const blocks: Block[] = [];
  let index = 0;
  while (index < lines.length) {
    const line = lines[index] ?? "";
    // Without a fence further on there is nothing to look for, which spares a search through the rest of the text.
    const fence = fencesOf(line).find((run) => (lastFences.get(run) ?? -1) > index);
    const code = fence === undefined ? undefined : codeBlockAt(lines, index, fence);
    if (code) {
      blocks.push(code.block);
      index = code.next;
    } else if (line.startsWith(QUOTE_START)) {
      const quoted: Line[] = [];
      while (lines[index]?.startsWith(QUOTE_START)) {
        quoted.push(lineOfMarkdown((lines[index] ?? "").slice(QUOTE_START.length), source));
        index += 1;
      }
      blocks.push({ type: "blockquote", lines: quoted });
    } else {
      blocks.push({ type: "paragraph", line: lineOfMarkdown(line, source) });
      index += 1;
    }
  }
  return blocks;
}

/** The fences that may close the code which a line opens: one as long as its own, so that code can hold shorter ones. */
function fencesOf(line: string): readonly string[] {
  if (!line.startsWith(FENCE)) return [];
  const run = runAt(line, 0);
  return line.includes("`", run.length) ? [] : [run, FENCE];
}

/** The code block that begins on this line and that a later one closes by this fence, and the line after it. */
function codeBlockAt(
  lines: readonly string[],
  index: number,
  fence: string,
): { readonly block: CodeBlock; readonly next: number } {
  const closing = lines.indexOf(fence, index + 1);
  const language = (lines[index] ?? "").slice(fence.length);
  const text = lines.slice(index + 1, closing).join("\n");
  return {
    block: language === "" ? { type: "codeBlock", text } : { type: "codeBlock", language, text },
    next: closing + 1,
  };
}

const CODE: readonly Mark[] = ["code"];

/** Reads one line, which holds no line breaks. */
function lineOfMarkdown(text: string, source: TextSource): Line {
  const nodes: InlineNode[] = [];
  const active: Mark[] = [];
  let marks = orderedMarks(active);
  for (const piece of pairedLine(scannedLine(text, source))) {
    switch (piece.kind) {
      case "Text":
        nodes.push({ type: "text", text: piece.text, marks });
        break;
      case "Code":
        nodes.push({ type: "text", text: piece.text, marks: marks.includes("spoiler") ? marks : CODE });
        break;
      case "Pill":
        nodes.push(pillNode(piece.pill, marks));
        break;
      case "Open":
        if (!piece.matched) nodes.push({ type: "text", text: piece.text, marks });
        else {
          active.push(piece.mark);
          marks = orderedMarks(active);
        }
        break;
      case "Close":
        active.splice(active.lastIndexOf(piece.mark), 1);
        marks = orderedMarks(active);
        break;
    }
  }
  return joinedLine(nodes);
}

/** The line's pieces in order: code spans, pills, markers, and the texts between them. */
function scannedLine(line: string, source: TextSource): readonly Scanned[] {
  const syntaxAt = syntaxOf(line, source);
  const pieces: Scanned[] = [];
  let text = "";
  /** From here on the line's characters are text as they stand. */
  let plainFrom = 0;
  let position = 0;
  while (position < line.length) {
    const found = syntaxAt(position);
    if (!found) {
      position += 1;
      continue;
    }
    text += line.slice(plainFrom, position);
    position += found.length;
    plainFrom = position;
    if (found.piece.kind === "Text") {
      text += found.piece.text;
      continue;
    }
    if (text !== "") pieces.push({ kind: "Text", text });
    text = "";
    pieces.push(found.piece);
  }
  text += line.slice(plainFrom);
  if (text !== "") pieces.push({ kind: "Text", text });
  return pieces;
}

/**
 * A shell command by its prompt or by its name, where that is no word of a sentence. A format in it would make it do another
 * thing: "rm *old*" is not "rm old".
 */
const COMMAND =
  /^\s*\$ [a-z]|(?:^|[|;&#])\s*(?:sudo|ls|rm|cp|mv|ln|du|rg|[efz]?grep|sed|echo|chmod|chown|scp|rsync|find [.~/]\S*)\s/;

/** Tells the syntax at a position of the line; to be asked in rising order. */
function syntaxOf(line: string, source: TextSource): (position: number) => Found | undefined {
  if (source === "Elsewhere" && COMMAND.test(line)) return () => undefined;
  const links = new PillLinks(line);
  const codeSpanAt = codeSpansOf(line);
  const roleAt = (position: number, text: string): Role =>
    source === "Writer" ? "Either" : roleBesideWords(line, position, text, source === "Typed" && text === "||");
  /** A star may stand there as the point of a list. */
  const start = line.search(/\S/);
  let addressEnd = 0;
  return (position) => {
    const character = line[position];
    if (source !== "Writer" && position >= addressEnd && character === "h") addressEnd = endOfAddress(line, position);
    if (position < addressEnd && character !== "\\") return undefined;
    switch (character) {
      case "\\": {
        if (source !== "Writer") return undefined;
        const next = line[position + 1];
        return next !== undefined && ESCAPABLE.includes(next)
          ? { piece: { kind: "Text", text: next }, length: 2 }
          : undefined;
      }
      case "`": {
        const span = codeSpanAt(position);
        if (source === "Writer" || isRoundWords(line, position, span)) return span;
        const text = runAt(line, position);
        return { piece: { kind: "Text", text }, length: text.length };
      }
      case "*": {
        const text = runAt(line, position);
        if (source !== "Writer" && position === start && /^\*\s/.test(line.slice(start, start + 2))) return undefined;
        return { piece: { kind: "Stars", role: roleAt(position, text), text }, length: text.length };
      }
      case "~":
      case "|": {
        const text = runAt(line, position);
        const mark = character === "~" ? "strike" : "spoiler";
        return {
          piece:
            text.length === 2 ? { kind: "Marker", mark, role: roleAt(position, text), text } : { kind: "Text", text },
          length: text.length,
        };
      }
      case "<": {
        const { open, close } = MARKERS.underline;
        const text = [open, close].find((tag) => line.startsWith(tag, position));
        if (text === undefined) return undefined;
        const role = text === open ? "Open" : "Close";
        const isFormat = [role, "Either"].includes(roleAt(position, text));
        return {
          piece: { kind: "Marker", mark: "underline", role: isFormat ? role : "Neither", text },
          length: text.length,
        };
      }
      case "[": {
        const link = links.at(position);
        return link && { piece: { kind: "Pill", pill: link.pill }, length: link.end - position };
      }
      case "@":
        return roomWordAt(line, position);
      default:
        return undefined;
    }
  };
}

let edges: { readonly begins: RegExp; readonly ends: RegExp } | undefined;

/** Every page loads this, and the patterns take long to make. Behind "= " code has a value: "x = *p". */
const wordEdges = () =>
  (edges ??= { begins: new RegExp(`${BEFORE_WORDS}(?<!=\\s)$`, "u"), ends: new RegExp(`^${BEHIND_WORDS}`, "u") });

/** What a sign can do by what stands beside it. One that `covers` may have blanks within, and letters behind it. */
function roleBesideWords(line: string, position: number, sign: string, covers: boolean): Role {
  const before = line.slice(Math.max(0, position - 2), position);
  const behind = line.slice(position + sign.length, position + sign.length + 2);
  const { begins, ends } = wordEdges();
  if (covers) return begins.test(before) && /^\s*[^\s|]/.test(line.slice(position + sign.length)) ? "Either" : "Close";
  const isQuoted = [/["']$/.test(before), /^["']/.test(behind)];
  // Alone in quotation marks it is a value, and "*.txt" a pattern.
  if (isQuoted[0] && isQuoted[1]) return "Neither";
  const opens = begins.test(before) && /^[^\s)\]},.;:!?/=]/.test(behind) && !(sign === "*" && isQuoted[0]);
  const closes = ends.test(behind) && /[^\s([{/=]$/.test(before) && !(sign === "*" && isQuoted[1]);
  if (opens) return closes ? "Either" : "Open";
  return closes ? "Close" : "Neither";
}

/** Whether a code span stands beside other words, and isn't a command or a text within code. */
function isRoundWords(line: string, position: number, { piece, length }: Found): boolean {
  const before = line.slice(Math.max(0, position - 2), position);
  const end = position + length;
  const { begins, ends } = wordEdges();
  return (
    piece.kind === "Code" && !piece.text.includes("${") && begins.test(before) && ends.test(line.slice(end, end + 2))
  );
}

/** Signs at its end don't belong to an address: they may end a format that began before it. */
const ADDRESS = /https?:\/\/\S*[^\s*~|`<]/y;

/** The end of the address that begins at this position; the position itself when none does. */
function endOfAddress(line: string, position: number): number {
  ADDRESS.lastIndex = position;
  return ADDRESS.test(line) ? ADDRESS.lastIndex : position;
}

/** The longest run of the character at this position that begins there. */
function runAt(line: string, position: number): string {
  let end = position + 1;
  while (line[end] === line[position]) end += 1;
  return line.slice(position, end);
}

/** Finds the code spans of a line: a run of backticks, raw text, and the next run of the same length. */
function codeSpansOf(line: string): (position: number) => Found {
  const starts: number[] = [];
  const lastStart = new Map<number, number>();
  for (let start = line.indexOf("`"); start !== -1; ) {
    const { length } = runAt(line, start);
    starts.push(start);
    lastStart.set(length, start);
    start = line.indexOf("`", start + length);
  }
  let passed = 0;
  return (position) => {
    const { length } = runAt(line, position);
    // Runs are looked through only when one of them closes the span, and then the reader goes on after it.
    const closes = (lastStart.get(length) ?? -1) > position;
    while (closes && passed < starts.length) {
      const start = starts[passed] ?? 0;
      passed += 1;
      if (start > position && runAt(line, start).length === length) {
        const text = codeText(line.slice(position + length, start));
        return { piece: { kind: "Code", text }, length: start + length - position };
      }
    }
    return { piece: { kind: "Text", text: line.slice(position, position + length) }, length };
  };
}

/** The text of a code span without the padding that its writer gave it. */
function codeText(raw: string): string {
  const padded = raw.length > 2 && raw.startsWith(" ") && raw.endsWith(" ") && raw.trim() !== "";
  return padded ? raw.slice(1, -1) : raw;
}

/** "@room" or "@here" where it stands as a word of its own, and not in an address or a name. */
function roomWordAt(line: string, position: number): Found | undefined {
  const word = line.slice(position, position + 5);
  if (word !== "@room" && word !== "@here") return undefined;
  const after = line.slice(position + 5, position + 8);
  const before = line.slice(Math.max(0, position - 2), position);
  if (/^(?:[\p{L}\p{N}_-]|:\S)/u.test(after) || /[\p{L}\p{N}_@/]$/u.test(before)) return undefined;
  return { piece: { kind: "Pill", pill: { kind: word === "@room" ? "RoomMention" : "HereMention" } }, length: 5 };
}

/** Pairs the markers of a line: a mark closes only while it is the innermost open one, and never opens twice. */
function pairedLine(pieces: readonly Scanned[]): readonly Paired[] {
  const paired: Paired[] = [];
  const stack: Opening[] = [];
  const open = (mark: Mark, text: string) => {
    const opening: Opening = { kind: "Open", mark, text, matched: false };
    stack.push(opening);
    paired.push(opening);
  };
  const close = () => {
    const opening = stack.pop();
    if (!opening) return;
    opening.matched = true;
    paired.push({ kind: "Close", mark: opening.mark });
  };
  const signs = new Set(pieces.map((piece) => "role" in piece && piece.role === "Neither" && piece.text));
  for (const piece of pieces) {
    if ("role" in piece && signs.has(piece.text)) {
      paired.push({ kind: "Text", text: piece.text });
    } else if (piece.kind === "Marker") {
      if (piece.role !== "Open" && stack.at(-1)?.mark === piece.mark) close();
      else if (piece.role !== "Close" && !stack.some(({ mark }) => mark === piece.mark)) open(piece.mark, piece.text);
      else paired.push({ kind: "Text", text: piece.text });
    } else if (piece.kind === "Stars") {
      const split = splitStars(piece.text.length, piece.role, stack);
      if (!split) paired.push({ kind: "Text", text: piece.text });
      for (let closed = 0; closed < (split?.closes ?? 0); closed += 1) close();
      for (const mark of split?.opens ?? []) open(mark, "*".repeat(starsOf(mark)));
    } else {
      paired.push(piece);
    }
  }
  return paired;
}

/** What a run of stars closes and opens, given the open marks, outermost first; nothing when it is plain text. */
function splitStars(
  stars: number,
  role: Role,
  open: readonly { readonly mark: Mark }[],
): { readonly closes: number; readonly opens: readonly Mark[] } | undefined {
  let left = stars;
  for (let closes = 0; left >= 0; closes += 1) {
    const still = open.length - closes;
    const opens = STAR_OPENINGS[left];
    const isAllowed = role === "Either" || (role === "Open" ? closes === 0 : opens?.length === 0);
    if (isAllowed && opens?.every((mark) => !open.some((one, depth) => depth < still && one.mark === mark)))
      return { closes, opens };
    const innermost = open[still - 1]?.mark;
    if (innermost !== "bold" && innermost !== "italic") return undefined;
    left -= starsOf(innermost);
  }
  return undefined;
}

/** What a number of stars opens. */
const STAR_OPENINGS: readonly (readonly Mark[])[] = [[], ["italic"], ["bold"], ["bold", "italic"]];

function starsOf(mark: Mark): number {
  return mark === "bold" ? 2 : 1;
}
