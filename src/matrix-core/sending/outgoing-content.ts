import type { ComposerFile } from "../../shared/core-port/composing.ts";
import { present } from "../../shared/core-port/present.ts";
import type { EditorDocument } from "../../shared/markup/document.ts";
import { type Content, record, text, texts } from "../matrix-event.ts";
import type { EventStore } from "../storage/event-store.ts";
import { marked } from "../text/marked.ts";
import { isBlankDocument, type WrittenText, writtenText } from "../text/written-message.ts";

/** Where a message belongs: what it answers, and the thread that it stands in. */
export interface MessagePlace {
  readonly answers?: string | undefined;
  /** The sender of the answered message, when they are to be alerted. */
  readonly alerts?: string | undefined;
  readonly thread?: { readonly rootId: string; readonly latestId: string } | undefined;
}

export interface Saying {
  readonly document: EditorDocument;
  /** It tells what its writer does. */
  readonly isAction?: true;
}

/** The content of a text message; none when it says nothing. */
export function textContent({ document, isAction }: Saying, place: MessagePlace): Content | undefined {
  if (isBlankDocument(document)) return undefined;
  return {
    msgtype: isAction ? "m.emote" : "m.text",
    ...writtenText(trimmed(document), mentioned(place)),
    ...relationTo(place),
  };
}

/** The content of a message that carries a file; its address comes when the file is uploaded. */
export function fileContent(file: ComposerFile, caption: Saying, place: MessagePlace): Content {
  const document = captionOf(caption);
  const words = isBlankDocument(document) ? undefined : writtenText(trimmed(document), mentioned(place));
  const { name, mimeType, bytes, width, height, durationMs } = file;
  return {
    msgtype: fileType(file),
    body: name,
    ...(words ?? { "m.mentions": writtenText([], mentioned(place))["m.mentions"] }),
    filename: name,
    info: present({ mimetype: mimeType || undefined, size: bytes.length, w: width, h: height, duration: durationMs }),
    ...relationTo(place),
  };
}

/** A message with a file can't be an action. Its caption looks like one. */
const captionOf = ({ document, isAction }: Saying): EditorDocument =>
  isAction ? marked(document, "italic") : document;

/** The content with another text, or with another caption of its file. `alerted` are people whom the text need not name. */
export function rewritten(before: Content, saying: Saying, alerted: readonly string[] = []): Content {
  const { format: _, formatted_body: __, ...kept } = before;
  // A file without a caption may have its name in the body alone.
  const name = before.filename ?? ((before.url ?? before.file) ? before.body : undefined);
  const document = name === undefined ? saying.document : captionOf(saying);
  const words = isBlankDocument(document)
    ? { "m.mentions": writtenText([], alerted)["m.mentions"] }
    : writtenText(trimmed(document), alerted);
  const form = name !== undefined ? { filename: name } : saying.isAction ? { msgtype: "m.emote" } : {};
  return { ...kept, ...form, body: name ?? "", ...words };
}

/** The event content that gives a message another text, or its file another caption. */
export function editContent(eventId: string, before: Content, saying: Saying): Content {
  const { "m.relates_to": _, ...next } = rewritten(before, saying);
  return replacing(eventId, next, newMentions(before, next));
}

/** Programs that know no edits show this much of the new text: all of it twice is more than a message can hold. */
const REPEATED_LENGTH = 1000;

/** The event content that puts another content in the place of a message's. */
export function replacing(eventId: string, next: Content, mentions: Content): Content {
  const { format: _, formatted_body: __, ...plain } = next;
  const words = next.body === next.filename ? "" : (text(next.body) ?? "");
  return {
    ...plain,
    body: `* ${words.slice(0, REPEATED_LENGTH).toWellFormed()}`,
    "m.mentions": mentions,
    "m.new_content": next,
    "m.relates_to": { rel_type: "m.replace", event_id: eventId },
  };
}

/** Whom the text names for the first time: the others were alerted when the message came. */
function newMentions(before: Content, { "m.mentions": now }: Partial<WrittenText>): Content {
  const earlier = record(before["m.mentions"]);
  const people = (now?.user_ids ?? []).filter((userId) => !texts(earlier?.user_ids).includes(userId));
  return { ...(people.length > 0 ? { user_ids: people } : {}), ...(now?.room && !earlier?.room ? { room: true } : {}) };
}

/** The text without empty lines at its ends. */
function trimmed(document: EditorDocument): EditorDocument {
  const isEmpty = (block: EditorDocument[number]): boolean => block.type === "paragraph" && isBlankDocument([block]);
  const start = document.findIndex((block) => !isEmpty(block));
  return document.slice(start, document.findLastIndex((block) => !isEmpty(block)) + 1);
}

function mentioned({ alerts }: MessagePlace): readonly string[] {
  return alerts === undefined ? [] : [alerts];
}

/** The next place in a thread. */
export function placeInThread(rootId: string, events: Pick<EventStore, "threadIds">): MessagePlace["thread"] {
  return { rootId, latestId: events.threadIds(rootId, 0).at(-1) ?? rootId };
}

export function relationTo({ answers, thread }: MessagePlace): Content {
  if (thread) {
    return {
      "m.relates_to": {
        rel_type: "m.thread",
        event_id: thread.rootId,
        // Clients without threads show the message as an answer to the one before it.
        is_falling_back: answers === undefined,
        "m.in_reply_to": { event_id: answers ?? thread.latestId },
      },
    };
  }
  return answers === undefined ? {} : { "m.relates_to": { "m.in_reply_to": { event_id: answers } } };
}

function fileType({ mimeType, width }: ComposerFile): string {
  // A picture that could not be read is a file: others see its name then, and can save it.
  if (mimeType.startsWith("image/")) return width === undefined ? "m.file" : "m.image";
  if (mimeType.startsWith("video/")) return "m.video";
  return mimeType.startsWith("audio/") ? "m.audio" : "m.file";
}
