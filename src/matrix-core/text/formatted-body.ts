import { Parser } from "htmlparser2";
import type { RichBlock, TextRun } from "../../shared/core-port/messages.ts";
import type { TextBlocks } from "./drawable.ts";
import { isShift, type Shift, shifted } from "./raised-letters.ts";
import {
  codeAsItRuns,
  isSafeLink,
  joinedRuns,
  mentionRun,
  PLAIN,
  personOfLink,
  run,
  type Styles,
  type TextContext,
  textRuns,
} from "./runs.ts";

/** How deep quotes and lists may lie in each other; what lies deeper is drawn at this depth. */
const DEEPEST = 100;

/** The source is read in pieces of this length, until there is enough text. */
const SOURCE_PIECE = 4096;

/** The elements whose whole content is left out. `mx-reply` repeats the answered message, which the row shows itself. */
const LEFT_OUT = new Set(["mx-reply", "script", "style", "title", "template", "head", "iframe", "object"]);

const STYLES: ReadonlyMap<string, keyof Styles> = new Map([
  ["b", "bold"],
  ["strong", "bold"],
  ["th", "bold"],
  ["caption", "bold"],
  ["summary", "bold"],
  ["i", "italic"],
  ["em", "italic"],
  ["u", "underline"],
  ["del", "strike"],
  ["s", "strike"],
  ["strike", "strike"],
  ["code", "code"],
]);

const BLOCKS = new Set(["p", "div", "table", "thead", "tbody", "tr", "caption", "details", "summary"]);

interface List {
  /** The next item's number; none for a bulleted list. */
  ordinal: number | undefined;
}

interface Link {
  readonly address: string | undefined;
  readonly person: string | undefined;
  /** What the writer shows for the person, should the room not know them. */
  text: string;
}

/**
 * Reads a formatted message into blocks, at least so many characters of it if it has them. The markup is sanitised, as
 * its writer is a stranger: only the markup that the Matrix standard allows has a meaning, the text of any other element
 * is plain text, and nothing of the source survives as markup.
 */
export function blocksOfHtml(html: string, context: TextContext, length = Infinity): TextBlocks {
  const reader = new BlockReader(context);
  const parser = new Parser(
    {
      onopentag: (name, attributes) => reader.open(name, attributes),
      ontext: (text) => reader.text(text),
      onclosetag: (name) => reader.close(name),
    },
    { decodeEntities: true, lowerCaseTags: true },
  );
  let read = 0;
  for (; read < html.length && reader.length < length; read += SOURCE_PIECE)
    parser.write(html.slice(read, read + SOURCE_PIECE));
  parser.end();
  return { blocks: reader.end(), isCut: read < html.length };
}

class BlockReader {
  readonly #context: TextContext;
  readonly #blocks: RichBlock[] = [];
  readonly #lists: List[] = [];
  /** How many open elements give each style. */
  readonly #styles = { bold: 0, italic: 0, underline: 0, strike: 0, code: 0, spoiler: 0 };
  /** The open elements that raise or lower their text. */
  readonly #shifts: Shift[] = [];
  /** Which of the open spans hide their text. */
  readonly #spans: boolean[] = [];
  #quotes = 0;
  #leftOut = 0;
  #preformatted = 0;
  #link: Link | undefined;
  #kind: RichBlock["kind"] = "Paragraph";
  #runs: TextRun[] = [];
  #language: string | undefined;
  #ordinal: number | undefined;
  /** A line end of the source stands between words like a blank, but not at the edge of a block. */
  #blankDue = false;
  #length = 0;

  constructor(context: TextContext) {
    this.#context = context;
  }

  /** How much there is to read for a person so far. */
  get length(): number {
    return this.#length;
  }

  open(name: string, attributes: Readonly<Record<string, string>>): void {
    if (LEFT_OUT.has(name)) this.#leftOut += 1;
    if (this.#leftOut > 0) return;
    const style = STYLES.get(name);
    if (style !== undefined && !(name === "code" && this.#preformatted > 0)) this.#styles[style] += 1;
    if (BLOCKS.has(name)) this.#endBlock();
    if (isShift(name)) this.#shifts.push(name);
    switch (name) {
      case "br":
        this.#add("\n");
        break;
      case "hr":
        this.#endBlock();
        this.#add("———");
        this.#endBlock();
        break;
      case "blockquote":
        this.#endBlock();
        this.#quotes += 1;
        break;
      case "ul":
      case "ol":
        this.#endBlock();
        this.#lists.push({ ordinal: name === "ol" ? startOf(attributes) : undefined });
        break;
      case "li": {
        this.#endBlock();
        const list = this.#lists.at(-1);
        this.#kind = "ListItem";
        this.#ordinal = list?.ordinal;
        if (list?.ordinal !== undefined) list.ordinal += 1;
        break;
      }
      case "h1":
      case "h2":
      case "h3":
      case "h4":
      case "h5":
      case "h6":
        this.#endBlock();
        this.#kind = "Heading";
        break;
      case "pre":
        this.#endBlock();
        this.#kind = "Code";
        this.#preformatted += 1;
        break;
      case "code":
        if (this.#kind === "Code") this.#language = /(?:^|\s)language-(\S+)/.exec(attributes.class ?? "")?.[1];
        break;
      case "td":
      case "th":
        if (!isBlankOnly(this.#runs)) this.#add(" | ");
        break;
      case "img":
        this.text(attributes.alt || attributes.title || "");
        break;
      case "span": {
        const reason = attributes["data-mx-spoiler"];
        this.#spans.push(reason !== undefined);
        if (reason) this.#add(`(${reason}) `);
        if (reason !== undefined) this.#styles.spoiler += 1;
        break;
      }
      case "a": {
        const address = attributes.href?.trim();
        const person = address === undefined ? undefined : personOfLink(address);
        const isSafe = address !== undefined && isSafeLink(address);
        if (person !== undefined || isSafe) this.#link = { address: isSafe ? address : undefined, person, text: "" };
        break;
      }
    }
  }

  text(text: string): void {
    if (this.#leftOut > 0 || text === "") return;
    this.#length += text.length;
    if (this.#preformatted > 0) {
      this.#runs.push(run(text, this.#style()));
      return;
    }
    const shift = this.#shifts.at(-1);
    const lines = (shift && text.trim() ? shifted(text, shift) : text).split(/[ \t]*[\r\n][ \t\r\n]*/);
    lines.forEach((line, index) => {
      if (index > 0) this.#blankDue = true;
      if (line === "") return;
      const last = this.#link?.person !== undefined ? this.#link.text : (this.#runs.at(-1)?.text ?? "");
      this.#add(this.#blankDue && last !== "" && !/\s$/.test(last) && !/^\s/.test(line) ? ` ${line}` : line);
    });
  }

  close(name: string): void {
    if (this.#leftOut > 0) {
      if (LEFT_OUT.has(name)) this.#leftOut -= 1;
      return;
    }
    const style = STYLES.get(name);
    if (name === "a") this.#endLink();
    if (isShift(name)) this.#shifts.pop();
    if (BLOCKS.has(name) || /^h[1-6]$/.test(name)) this.#endBlock();
    if (name === "blockquote") {
      this.#endBlock();
      this.#quotes = Math.max(0, this.#quotes - 1);
    } else if (name === "ul" || name === "ol") {
      this.#endBlock();
      this.#lists.pop();
    } else if (name === "li") {
      this.#endBlock();
      this.#kind = "Paragraph";
    } else if (name === "pre") {
      this.#endBlock();
      this.#preformatted = Math.max(0, this.#preformatted - 1);
    } else if (name === "span" && this.#spans.pop()) {
      this.#styles.spoiler -= 1;
    }
    if (style !== undefined && !(name === "code" && this.#preformatted > 0)) {
      this.#styles[style] = Math.max(0, this.#styles[style] - 1);
    }
  }

  end(): readonly RichBlock[] {
    this.#endLink();
    this.#endBlock();
    return this.#blocks;
  }

  #add(text: string): void {
    this.#blankDue = false;
    const styles = this.#style();
    if (this.#link?.person !== undefined) this.#link.text += text;
    else if (this.#link?.address !== undefined) this.#runs.push({ ...run(text, styles), link: this.#link.address });
    else this.#runs.push(run(text, styles));
  }

  #style(): Styles {
    const open = this.#styles;
    return {
      bold: open.bold > 0,
      italic: open.italic > 0,
      underline: open.underline > 0,
      strike: open.strike > 0,
      code: open.code > 0,
      spoiler: open.spoiler > 0,
    };
  }

  #endLink(): void {
    const link = this.#link;
    this.#link = undefined;
    if (link?.person === undefined) return;
    this.#runs.push(mentionRun(link.person, link.text.trim(), this.#style(), this.#context));
  }

  #endBlock(): void {
    // Joined first, so that an address which the source cuts in two is found whole.
    const joined = joinedRuns(this.#runs);
    // Between two blocks a blank only keeps their marks apart.
    const whole = this.#kind !== "Code" && isBlankOnly(joined) ? [] : joined;
    // A code block has no cover: what a spoiler hides stays text.
    const kind = this.#kind === "Code" && whole.some(({ spoiler }) => spoiler) ? "Paragraph" : this.#kind;
    const runs = kind === "Code" ? codeRuns(whole) : whole.flatMap((part) => this.#meant(part));
    if (runs.length > 0) {
      this.#blocks.push({
        kind,
        runs,
        depth: Math.min(this.#lists.length, DEEPEST),
        quoteDepth: Math.min(this.#quotes, DEEPEST),
        ...(this.#ordinal === undefined ? {} : { ordinal: this.#ordinal }),
        ...(kind === "Code" && this.#language !== undefined ? { language: this.#language } : {}),
      });
    } else if (kind === "ListItem") {
      // The item's text comes in an element of its own.
      this.#runs = [];
      return;
    }
    this.#runs = [];
    this.#kind = "Paragraph";
    this.#language = undefined;
    this.#ordinal = undefined;
    this.#blankDue = false;
  }

  #meant(part: TextRun): readonly TextRun[] {
    return part.link !== undefined || part.mention !== undefined ? [part] : textRuns(part.text, part, this.#context);
  }
}

const isBlankOnly = (runs: readonly TextRun[]): boolean => runs.every(({ text }) => /^[ \t]*$/.test(text));

/** The number from which an ordered list counts. */
function startOf({ start }: Readonly<Record<string, string>>): number {
  return start !== undefined && /^-?\d{1,9}$/.test(start) ? Number(start) : 1;
}

function codeRuns(runs: readonly TextRun[]): readonly TextRun[] {
  const text = codeAsItRuns(runs.map((part) => part.text).join(""));
  const code = text.replace(/\n$/, "");
  return code === "" ? [] : [run(code, PLAIN)];
}
