import type { CommandRefusal } from "../../shared/core-port/composing.ts";
import { folded, foldedPlaces } from "../../shared/folded.ts";
import { type EditorDocument, PERMALINK_PREFIX } from "../../shared/markup/document.ts";
import { PillLinks } from "../../shared/markup/pill-link.ts";
import { documentOfMarkdown, type TextSource } from "../../shared/markup/reader.ts";
import { markdownOf } from "../../shared/markup/writer.ts";
import {
  type ComposerCommand,
  commandNamed,
  commandOf,
  isShaping,
  type ShapingCommand,
  SLASH_COMMANDS,
} from "../../shared/slash-commands.ts";
import type { Saying } from "../sending/outgoing-content.ts";
import { marked } from "../text/marked.ts";
import { writtenText } from "../text/written-message.ts";

/** Commands whose words everybody would read if they went out as text, with what other chats call them. */
const KEPT_FROM_OTHERS = [
  ["Msg", ["dm", "pm", "message", "whisper"]],
  ["Spoiler", []],
] as const satisfies readonly (readonly [ComposerCommand, readonly string[]])[];

interface MistypedCommand {
  readonly command: ComposerCommand;
  readonly reason: "Mistyped";
  readonly typed: string;
}

/** Finds words that are meant for one person, or to be covered, and that a slip would show to the whole room. */
export function mistyped(markdown: string): MistypedCommand | undefined {
  const typed = /^\/([a-z]+)(?:\s+\S|@|\[)/i.exec(markdown)?.[1];
  if (typed === undefined || commandNamed(typed)) return undefined;
  const word = typed.toLowerCase();
  const meant = KEPT_FROM_OTHERS.find(
    ([command, names]) => isSlipFor(word, SLASH_COMMANDS[command].name) || names.some((name) => name === word),
  );
  return meant && { command: meant[0], reason: "Mistyped", typed };
}

/** Whether a word has a letter too many, too few or another one, or two of them the wrong way round. */
function isSlipFor(typed: string, name: string): boolean {
  let start = 0;
  while (start < name.length && typed[start] === name[start]) start += 1;
  const [one, other] = [typed.slice(start), name.slice(start)];
  const isSwapped = one[0] === other[1] && one[1] === other[0] && one.slice(2) === other.slice(2);
  return isSwapped || one.slice(1) === other || one === other.slice(1) || one.slice(1) === other.slice(1);
}

/** What a command makes of the text after it. */
export function shapedBy(command: ShapingCommand, rest: string, source?: TextSource): Saying | "NeedsText" {
  const action = SLASH_COMMANDS[command];
  const read = (text: string): EditorDocument => documentOfMarkdown(text, source);
  if (action.does === "SendWithGesture") return { document: read(`${rest} ${action.gesture}`.trimStart()) };
  if (rest.trim() === "") return "NeedsText";
  switch (action.does) {
    case "SendAsAction":
      return { document: read(rest), isAction: true };
    case "SendHidden":
      return { document: marked(read(rest), "spoiler") };
  }
}

/**
 * What a text says that can only be said in its place: a file's caption, an edit, the answer to an alert. A command that
 * does something else is neither carried out nor said there: what follows it may be meant for one person.
 */
export function sayingOf(markdown: string, source?: TextSource): Saying | UnsaidCommand {
  const { command, rest } = commandOf(markdown) ?? { rest: markdown };
  if (!command) return { document: documentOfMarkdown(markdown, source) };
  if (!isShaping(command)) return { command, reason: "DoesMore" };
  const saying = shapedBy(command, rest, source);
  return saying === "NeedsText" ? { command, reason: saying } : saying;
}

interface UnsaidCommand {
  readonly command: ComposerCommand;
  readonly reason: "NeedsText" | "DoesMore";
}

interface Named {
  readonly userId: string;
  readonly displayName: string;
}

/** Somebody whom a command names, and what follows; or why it can't go on. */
type NamedPerson = { readonly userId: string; readonly rest: string } | CommandRefusal;

/** What a command's text says where no format can show. */
export const plainWords = (markdown: string): string => writtenText(documentOfMarkdown(markdown)).body;

/** A name as the message box writes it down. */
const writtenName = (text: string): string =>
  markdownOf([{ type: "paragraph", line: [{ type: "text", text, marks: [] }] }]);

/**
 * Whom a command's text names first: by a mention, a Matrix id, or a name as people see it, which may hold blanks. What
 * follows is the rest. Of names that begin alike the longest counts, unless `isUnasked`: what follows the shorter one may be
 * about the other, and nobody asks whether it is to go out.
 */
export function namedPerson(text: string, people: readonly Named[], isUnasked = false): NamedPerson {
  const words = text.trimStart().normalize("NFC");
  if (words === "") return { reason: "NoPerson" };
  const link = words.startsWith("[") ? new PillLinks(words).at(0) : undefined;
  if (link?.pill.kind === "Member") {
    const userId = link.pill.href.slice(PERMALINK_PREFIX.length);
    return { userId, rest: words.slice(link.end).trim() };
  }
  const [, id] = /^(@[^\s:]+:[^\s]+)/.exec(words) ?? [];
  if (id !== undefined) return { userId: id, rest: words.slice(id.length).trim() };
  const bare = words.replace(/^@/, "");
  const lengthOf = nameReader(bare);
  const matches = people
    .flatMap(({ userId, displayName }) =>
      [displayName, writtenName(displayName), userId.slice(1).replace(/:.*/, "")].map((name) => {
        const length = lengthOf(name);
        return { userId, length, isExact: length > 0 && sameLetters(name, bare.slice(0, length)) };
      }),
    )
    .filter(({ length }) => length > 0 && !/^[\p{L}\p{N}]/u.test(bare.slice(length)))
    .sort((a, b) => b.length - a.length || Number(b.isExact) - Number(a.isExact));
  const [best] = matches;
  if (!best) return { reason: "NotInRoom", person: plainWords(bare.split(/\s/, 1)[0] ?? bare) };
  const { userId, length, isExact } = best;
  const isEqual = (other: typeof best): boolean => other.length === length && other.isExact === isExact;
  const isInDoubt = (other: typeof best): boolean => isEqual(other) || (isUnasked && other.length < length);
  const other = matches.findLast((one) => one.userId !== userId && isInDoubt(one));
  // Anybody can take anybody's name.
  if (other) return { reason: "SeveralPeople", person: plainWords(bare.slice(0, other.length)) };
  return { userId, rest: bare.slice(length).trim() };
}

const sameLetters = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

/** A pasted article is not read to its end for a name. */
const MOST_LETTERS = 1000;

/** Gives how far a name reaches at the text's start, whatever its accents and capitals; 0 when the text begins otherwise. */
function nameReader(words: string): (name: string) => number {
  const { form, written } = foldedPlaces(words.slice(0, MOST_LETTERS));
  return (name) => {
    const wanted = folded(name);
    return wanted !== "" && form.startsWith(wanted) ? written(0, wanted.length).end : 0;
  };
}
