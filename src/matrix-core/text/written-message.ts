import type { RichBlock, TextRun } from "../../shared/core-port/messages.ts";
import {
  type Block,
  type EditorDocument,
  EMPTY_DOCUMENT,
  type InlineNode,
  joinedLine,
  type Line,
  MARK_ORDER,
  type Mark,
  marksOf,
  PERMALINK_PREFIX,
  type Pill,
  pillNode,
  pillText,
} from "../../shared/markup/document.ts";

/** The text part of a message's content, as the reader wrote it. */
export interface WrittenText {
  /** The plain text, for clients and places that show no formatting. */
  readonly body: string;
  readonly format?: "org.matrix.custom.html";
  readonly formatted_body?: string;
  readonly "m.mentions": { readonly user_ids?: readonly string[]; readonly room?: true };
}

const TAGS: Readonly<Record<Exclude<Mark, "spoiler">, readonly [string, string]>> = {
  bold: ["<strong>", "</strong>"],
  italic: ["<em>", "</em>"],
  underline: ["<u>", "</u>"],
  strike: ["<del>", "</del>"],
  code: ["<code>", "</code>"],
};

const LINE_BREAK = "<br />";

const isHidden = (node: InlineNode | undefined): boolean => marksOf(node).includes("spoiler");

/** The document as a message's content. Somebody whom it mentions is named, so that they are alerted. */
export function writtenText(document: EditorDocument, alsoMentioned: readonly string[] = []): WrittenText {
  const mentioned = new Set(alsoMentioned);
  let room = false;
  for (const { pill } of linesOf(document).flatMap((line) => line.filter((node) => node.type === "pill"))) {
    if (pill.kind === "Member") mentioned.add(pill.href.slice(PERMALINK_PREFIX.length));
    if (pill.kind === "RoomMention" || pill.kind === "HereMention") room = true;
  }
  const mentions = {
    ...(mentioned.size > 0 ? { user_ids: [...mentioned] } : {}),
    ...(room ? { room: true as const } : {}),
  };
  const body = document.map(plainBlock).join("\n");
  if (!isFormatted(document)) return { body, "m.mentions": mentions };
  return { body, format: "org.matrix.custom.html", formatted_body: htmlOf(document), "m.mentions": mentions };
}

/** Whether a document says nothing. */
export function isBlankDocument(document: EditorDocument): boolean {
  return document.every((block) =>
    block.type === "codeBlock"
      ? block.text.trim() === ""
      : linesOf([block]).every((line) => line.every((node) => node.type === "text" && node.text.trim() === "")),
  );
}

function linesOf(document: EditorDocument): readonly Line[] {
  return document.flatMap((block) =>
    block.type === "paragraph" ? [block.line] : block.type === "blockquote" ? block.lines : [],
  );
}

function isFormatted(document: EditorDocument): boolean {
  return document.some(
    (block) =>
      block.type !== "paragraph" ||
      block.line.some((node) => marksOf(node).length > 0 || (node.type === "pill" && "href" in node.pill)),
  );
}

/** An id behind a name tells the reader somebody apart from a friend, which is nobody else's business. */
function asOthersSee(pill: Pill): Pill {
  if (pill.kind !== "Member") return pill;
  return { ...pill, label: pill.label.replace(` (${pill.href.slice(PERMALINK_PREFIX.length)})`, "") };
}

function plainBlock(block: Block): string {
  if (block.type === "codeBlock") return block.text;
  if (block.type === "paragraph") return plainLine(block.line);
  return block.lines.map((line) => `> ${plainLine(line)}`).join("\n");
}

/** What a spoiler hides is left out: the plain text stands in alerts and lists, where nothing can cover it. */
function plainLine(line: Line): string {
  return line
    .map((node, index) => {
      if (isHidden(node)) return isHidden(line[index - 1]) ? "" : "[Spoiler]";
      return node.type === "pill" ? pillText(asOthersSee(node.pill)) : node.text;
    })
    .join("");
}

/** Neighbouring paragraphs are lines of one stretch of text, as the reader sees them. */
function htmlOf(document: EditorDocument): string {
  let html = "";
  document.forEach((block, index) => {
    if (block.type === "codeBlock") {
      const language = block.language === undefined ? "" : ` class="language-${escaped(block.language)}"`;
      html += `<pre><code${language}>${escaped(block.text)}\n</code></pre>`;
    } else if (block.type === "blockquote") {
      html += `<blockquote>${block.lines.map(htmlLine).join(LINE_BREAK)}</blockquote>`;
    } else {
      const line = htmlLine(block.line);
      const goesOn = document[index + 1]?.type === "paragraph";
      const standsAlone = line === "" && !goesOn && document[index - 1]?.type !== "paragraph";
      html += line + (goesOn || standsAlone ? LINE_BREAK : "");
    }
  });
  return html;
}

/** What is hidden together is one spoiler, whatever formats it holds: clients uncover each of them by itself. */
function htmlLine(line: Line): string {
  return line
    .map((node, index) => {
      const opens = isHidden(node) && !isHidden(line[index - 1]);
      const closes = isHidden(node) && !isHidden(line[index + 1]);
      return `${opens ? "<span data-mx-spoiler>" : ""}${htmlNode(node)}${closes ? "</span>" : ""}`;
    })
    .join("");
}

function htmlNode(node: InlineNode): string {
  if (node.type === "text") {
    const tags = node.marks.filter((mark) => mark !== "spoiler").map((mark) => TAGS[mark]);
    const opened = tags.map(([open]) => open).join("");
    return `${opened}${escaped(node.text)}${tags.reduceRight((closed, [, close]) => closed + close, "")}`;
  }
  const pill = asOthersSee(node.pill);
  if (!("href" in pill)) return pillText(pill);
  // By custom a person's link shows the bare name.
  return `<a href="${escaped(pill.href)}">${escaped(pill.kind === "Member" ? pill.label : pillText(pill))}</a>`;
}

function escaped(text: string): string {
  return text.replace(/[&<>"]/g, (sign) => ({ "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" })[sign] ?? sign);
}

/** A message's blocks as a document to edit. What the message dialect has no form for becomes plain text. */
export function documentOfBlocks(blocks: readonly RichBlock[]): EditorDocument {
  const document: Block[] = [];
  for (const block of blocks) {
    const last = document.at(-1);
    if (block.kind === "Code" && block.quoteDepth === 0) {
      const text = block.runs.map((run) => run.text).join("");
      document.push({ type: "codeBlock", ...(block.language ? { language: block.language } : {}), text });
    } else if (block.quoteDepth === 0) {
      document.push(...linesOfBlock(block).map((line) => ({ type: "paragraph", line }) as const));
    } else if (last?.type === "blockquote") {
      document[document.length - 1] = { type: "blockquote", lines: [...last.lines, ...linesOfBlock(block)] };
    } else {
      document.push({ type: "blockquote", lines: linesOfBlock(block) });
    }
  }
  return document.length === 0 ? EMPTY_DOCUMENT : document;
}

function linesOfBlock(block: RichBlock): readonly Line[] {
  const marker = block.kind === "ListItem" ? (block.ordinal === undefined ? "• " : `${block.ordinal}. `) : "";
  const lines: InlineNode[][] = [marker === "" ? [] : [{ type: "text", text: marker, marks: [] }]];
  for (const run of block.runs) {
    inlineNodes(run).forEach((node) => {
      if (node.type === "pill") {
        lines.at(-1)?.push(node);
        return;
      }
      node.text.split("\n").forEach((text, index) => {
        if (index > 0) lines.push([]);
        lines.at(-1)?.push({ ...node, text });
      });
    });
  }
  // A line break with nothing around it stands for one empty line.
  if (lines.length > 1 && lines.every((line) => line.every((node) => node.type === "text" && node.text === "")))
    lines.pop();
  return lines.map(joinedLine);
}

function inlineNodes(run: TextRun): readonly InlineNode[] {
  const marks = MARK_ORDER.filter((mark) => run[mark]);
  if (run.mention !== undefined) {
    const pill = { kind: "Member", label: run.text.replace(/^@/, ""), href: PERMALINK_PREFIX + run.mention } as const;
    return [pillNode(pill, marks)];
  }
  if (run.roomMention) return [pillNode({ kind: run.text === "@here" ? "HereMention" : "RoomMention" }, marks)];
  if (run.link?.startsWith(PERMALINK_PREFIX) && /^[!#][^/]+$/.test(run.link.slice(PERMALINK_PREFIX.length))) {
    return [pillNode({ kind: "Room", label: run.text.replace(/^#/, ""), href: run.link }, marks)];
  }
  const showsItsAddress =
    run.link === undefined ||
    run.link.replace(/^(?:https?:\/\/|mailto:)/, "").startsWith(run.text.replace(/^https?:\/\//, ""));
  return [{ type: "text", text: showsItsAddress ? run.text : `${run.text} (${run.link})`, marks }];
}
