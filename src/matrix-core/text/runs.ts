import { LinkifyIt } from "linkify-it";
import type { RichBlock, TextRun } from "../../shared/core-port/messages.ts";
import { PERMALINK_PREFIX } from "../../shared/markup/document.ts";
import { MARKERS } from "../../shared/markup/syntax.ts";
import { givenName } from "./given-name.ts";

/** The styles of a run that lie on text whatever it means. */
export type Styles = Pick<TextRun, "bold" | "italic" | "underline" | "strike" | "code" | "spoiler">;

export const PLAIN: Styles = {
  bold: false,
  italic: false,
  underline: false,
  strike: false,
  code: false,
  spoiler: false,
};
const STYLES = Object.keys(PLAIN) as readonly (keyof Styles)[];

/** What the text of a message needs to know of its room. */
export interface TextContext {
  /** The name under which the room shows a person. Somebody it does not know goes by what others call them, if anything. */
  readonly nameOf: (userId: string, called?: string) => string | undefined;
  /** "@room" and "@here" address everybody, so they are marked. */
  readonly mentionsRoom: boolean;
}

const linkify = new LinkifyIt({ fuzzyEmail: false, fuzzyLink: true });
const ROOM_WORD = /(?<![\p{L}\p{N}_@/])@(?:room|here)(?![\p{L}\p{N}_-]|:\S)/gu;

export function run(text: string, styles: Styles = PLAIN): TextRun {
  return { ...styles, text, roomMention: false, command: false };
}

export function mentionRun(userId: string, shownName: string, styles: Styles, context: TextContext): TextRun {
  const called = givenName(shownName.replace(/^@/, ""));
  const name = context.nameOf(userId, called) ?? called ?? userId.slice(1);
  return { ...run(`@${name}`, styles), mention: userId };
}

/** All that nobody sees, but for what joins letters and emoji. */
const UNSEEN = /(?!\u200c|\u200d|[\ufe00-\ufe0f]|[\u{e0020}-\u{e007f}])\p{Default_Ignorable_Code_Point}/gu;

/** Code without what makes it read otherwise than it runs: marks that turn text round, and names that can't be seen. */
export const codeAsItRuns = (code: string): string => code.replace(UNSEEN, "");

/**
 * A stretch of plain text as runs: web addresses become links, addresses of people become mentions, and the words that
 * address the whole room are marked.
 */
export function textRuns(text: string, styles: Styles, context: TextContext): readonly TextRun[] {
  if (styles.code) return [run(codeAsItRuns(text), styles)];
  const parts: (readonly TextRun[])[] = [];
  let end = 0;
  for (const match of linkify.match(text) ?? []) {
    // Many a file's name looks like a site's: "notes.md".
    if (match.schema === "" && !/^www\./i.test(match.raw)) continue;
    parts.push(roomWords(text.slice(end, match.index), styles, context));
    const person = personOfLink(match.url);
    if (person !== undefined) parts.push([mentionRun(person, "", styles, context)]);
    else if (isSafeLink(match.url)) parts.push([{ ...run(match.raw, styles), link: match.url }]);
    else parts.push([run(match.raw, styles)]);
    end = match.lastIndex;
  }
  parts.push(roomWords(text.slice(end), styles, context));
  return parts.flat();
}

function roomWords(text: string, styles: Styles, { mentionsRoom }: TextContext): readonly TextRun[] {
  if (text === "") return [];
  if (!mentionsRoom) return [run(text, styles)];
  const runs: TextRun[] = [];
  let end = 0;
  for (const match of text.matchAll(ROOM_WORD)) {
    if (match.index > end) runs.push(run(text.slice(end, match.index), styles));
    runs.push({ ...run(match[0], styles), roomMention: true });
    end = match.index + match[0].length;
  }
  if (end < text.length) runs.push(run(text.slice(end), styles));
  return runs;
}

/** Only addresses that the Matrix standard lets a message link to. */
export function isSafeLink(address: string): boolean {
  return /^(?:https?|ftp|mailto|magnet):/i.test(address);
}

/** The person whom a link names, in either form that Matrix has for it. */
export function personOfLink(address: string): string | undefined {
  const [, id] =
    (address.startsWith(PERMALINK_PREFIX) && /^(@[^/?]+)/.exec(decoded(address.slice(PERMALINK_PREFIX.length)))) ||
    (address.startsWith("matrix:u/") && /^([^/?]+)/.exec(decoded(address.slice("matrix:u/".length)))) ||
    [];
  if (id === undefined) return undefined;
  const person = id.startsWith("@") ? id : `@${id}`;
  return /^@[^:]*:.+/.test(person) ? person : undefined;
}

function decoded(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

/** Neighbouring runs that differ in nothing but their text, as one. */
export function joinedRuns(runs: readonly TextRun[]): readonly TextRun[] {
  const joined: TextRun[] = [];
  for (const next of runs) {
    if (next.text === "") continue;
    const last = joined.at(-1);
    if (last && looksLike(last, next)) joined[joined.length - 1] = { ...last, text: last.text + next.text };
    else joined.push(next);
  }
  return joined;
}

function looksLike(one: TextRun, other: TextRun): boolean {
  return (
    one.mention === undefined &&
    other.mention === undefined &&
    one.link === other.link &&
    !one.roomMention &&
    !other.roomMention &&
    STYLES.every((style) => one[style] === other[style])
  );
}

/** The blocks as plain text, a line or more for each. */
export function textOfBlocks(blocks: readonly RichBlock[]): string {
  return blocks.map((block) => block.runs.map(({ text }) => text).join("")).join("\n");
}

/** The blocks as plain text in which spoilers keep their signs, so that whoever hands it on doesn't uncover them. */
export function textWithSpoilers(blocks: readonly RichBlock[]): string {
  const { open, close } = MARKERS.spoiler;
  return blocks
    .map(({ runs }) =>
      runs
        .map(({ text, spoiler }, at) => {
          if (!spoiler) return text;
          const lines = text.replace(/\n+/g, (ends) => `${close}${ends}${open}`);
          return `${runs[at - 1]?.spoiler ? "" : open}${lines}${runs[at + 1]?.spoiler ? "" : close}`;
        })
        .join(""),
    )
    .join("\n");
}

/** The blocks on one line, for lists and alerts; what a spoiler hides stays hidden. */
export function previewOfBlocks(blocks: readonly RichBlock[]): string {
  const runs = blocks.flatMap((block) => [...block.runs, run(" ")]);
  return runs
    .map(({ text, spoiler }, index) => (spoiler ? (runs[index - 1]?.spoiler ? "" : "(spoiler)") : text))
    .join("")
    .replace(/\s+/g, " ")
    .trim();
}

/** The first line of the first block that has text. */
export function firstLineOf(blocks: readonly RichBlock[]): readonly TextRun[] {
  const line: TextRun[] = [];
  const runs = blocks.find((block) => block.runs.some(({ text }) => text.trim() !== ""))?.runs ?? [];
  for (const next of runs) {
    const text = line.length === 0 ? next.text.replace(/^\s+/, "") : next.text;
    const end = text.indexOf("\n");
    if (text !== "") line.push({ ...next, text: end === -1 ? text : text.slice(0, end) });
    if (end !== -1) break;
  }
  return line.filter(({ text }) => text !== "");
}
