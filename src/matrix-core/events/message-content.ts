import type { MessageLine, TextRun } from "../../shared/core-port/messages.ts";
import { present } from "../../shared/core-port/present.ts";
import { type Content, record, text } from "../matrix-event.ts";
import type { EventStore, StoredEvent } from "../storage/event-store.ts";
import { LINE_LENGTH } from "../text/drawable.ts";
import { type MessageText, messageText } from "../text/message-text.ts";
import { firstLineOf, previewOfBlocks, run } from "../text/runs.ts";
import { isRedacted, POLL_START, threadRootOf } from "./event-kinds.ts";
import { captionOf, mediaOf } from "./media-info.ts";
import { questionOf } from "./poll-content.ts";
import type { RoomView } from "./room-view.ts";

/** A message's content as it stands now, after its writer's last edit. */
export interface CurrentContent {
  readonly content: Content;
  readonly isEdited: boolean;
  /** Another number for another content. */
  readonly revision: number;
}

/**
 * Only its writer edits a message, and an encrypted one only by an encrypted edit: who sent a plain one is the homeserver's
 * word alone.
 */
export function currentContent(stored: StoredEvent, events: Pick<EventStore, "related">): CurrentContent {
  const { event } = stored;
  const edits = events
    .related(event.event_id, "m.replace")
    .filter((edit) => edit.event.sender === event.sender && !isRedacted(edit))
    .filter((edit) => record(edit.event.content["m.new_content"]) !== undefined)
    .filter((edit) => edit.encrypted || !stored.encrypted)
    .map((edit) => edit.event);
  // The homeserver sends the last edit along with an event that is asked for late.
  const sentAlong = event.unsigned?.["m.relations"]?.["m.replace"];
  const last = edits.at(-1) ?? (sentAlong?.sender === event.sender && !stored.encrypted ? sentAlong : undefined);
  const edited = last && record(last.content?.["m.new_content"]);
  if (!last || !edited) return { content: event.content, isEdited: false, revision: 0 };
  // What a message relates to is not for an edit to change.
  const relation = event.content["m.relates_to"];
  return {
    content: relation === undefined ? edited : { ...edited, "m.relates_to": relation },
    isEdited: true,
    revision: last.origin_server_ts,
  };
}

const TEXT_TYPES = new Set<unknown>(["m.text", "m.emote", "m.notice"]);
/** What shows nothing: blanks, and signs without a look of their own. */
const BLANKS = /^[\s\p{Default_Ignorable_Code_Point}\u2800]*$/u;

export const isBlank = (text: string): boolean => BLANKS.test(text);
export const isTextMessage = ({ msgtype }: Content): boolean => TEXT_TYPES.has(msgtype);

const NO_TEXT: MessageText = { body: "", blocks: [], link: undefined, isCut: false };

/** The text of a message, or the one that goes with its file; all of it, unless only so much is wanted. */
export function textOf(type: string, content: Content, nameOf: RoomView["nameOf"], room?: number): MessageText {
  if (type === "m.sticker") return { ...NO_TEXT, body: mediaOf(type, content)?.filename ?? "" };
  if (POLL_START.includes(type)) {
    const question = questionOf(content) ?? text(content.body) ?? "";
    // A question addresses nobody, and its card stands where that of a link would.
    return { ...messageText({ "m.mentions": {} }, nameOf, { body: question, room }), link: undefined, isCut: false };
  }
  const hasFile = mediaOf(type, content) !== undefined;
  if (!hasFile) return messageText(content, nameOf, { room });
  const caption = captionOf(content);
  return caption === "" ? NO_TEXT : messageText(content, nameOf, { body: caption, room });
}

/** What stands for the text of a message of which there is nothing to see. A deleted one has words of its own. */
export function standInOf(stored: StoredEvent, content: Content, { body, blocks }: MessageText): string | undefined {
  const { type } = stored.event;
  if (isRedacted(stored)) return undefined;
  if (stored.locked !== undefined) return "Encrypted message";
  const words = [body, ...blocks.flatMap(({ runs }) => runs.map(({ text }) => text))];
  if (POLL_START.includes(type) || mediaOf(type, content) !== undefined || !words.every(isBlank)) return undefined;
  return isTextMessage(content) ? "Empty message" : "Unsupported message";
}

export const onOneLine = ({ blocks, body }: MessageText): string =>
  blocks.length > 0 ? previewOfBlocks(blocks) : body.replace(/\s+/g, " ").trim();

/** A message on one line, for the lists outside of its timeline. */
export function messageLineOf(stored: StoredEvent, view: RoomView, events: Pick<EventStore, "related">): MessageLine {
  const { event } = stored;
  const { content } = currentContent(stored, events);
  const text = textOf(event.type, content, view.nameOf, LINE_LENGTH);
  return present({
    ...senderOf(view, event.sender),
    timestampMs: event.origin_server_ts,
    preview: standInOf(stored, content, text) ?? onOneLine(text),
    isEmote: content.msgtype === "m.emote",
    media: isRedacted(stored) ? undefined : mediaOf(event.type, content),
    threadRootId: threadRootOf(stored),
  });
}

/** The first line of a message, for whoever answers it. */
export function quotedLineOf(stored: StoredEvent, content: Content, nameOf: RoomView["nameOf"]): readonly TextRun[] {
  const text = textOf(stored.event.type, content, nameOf, LINE_LENGTH);
  const standIn = standInOf(stored, content, text);
  return standIn === undefined ? firstLineOf(text.blocks) : [{ ...run(standIn), italic: true }];
}

/** How a message shows its sender. */
export function senderOf(view: RoomView, userId: string) {
  const face = view.face(userId);
  return {
    senderId: userId,
    senderName: face.displayName,
    senderAvatarIndex: face.avatarIndex,
    senderInitials: face.initials,
    senderAvatarUrl: face.avatarUrl,
  };
}
