import type { SearchAuthorType, SearchContent } from "../../shared/core-port/reading.ts";
import { folded } from "../../shared/folded.ts";
import { isMessage, isRedacted } from "../events/event-kinds.ts";
import { mediaOf } from "../events/media-info.ts";
import { currentContent, textOf } from "../events/message-content.ts";
import type { RoomView } from "../events/room-view.ts";
import type { EventStore, StoredEvent } from "../storage/event-store.ts";
import { mentionsOf } from "../text/message-text.ts";

/**
 * All that a search asks of a message, as the index keeps it: a list, since a hundred thousand of them carry no names of
 * fields. The text is in small letters, as earlier versions look through it: an update may fall back to one. It stands there
 * folded too where that is another text. The marks are what the message holds, who wrote it, and the ids of the people whom
 * it mentions.
 */
export type SearchableMessage = readonly [
  number: number,
  room: number,
  time: number,
  sender: string,
  text: string,
  marks: readonly string[],
  folded?: string,
];

/** Longer texts and lists are for machines, and would make a block too large to be read in one go. */
const MOST_LETTERS = 20_000;
const MOST_MENTIONED = 100;

/** The message with its folded text, whatever version made it. */
export function withFolded([number, room, time, sender, text, marks]: SearchableMessage): SearchableMessage {
  const form = folded(text).slice(0, MOST_LETTERS);
  return form === text ? [number, room, time, sender, text, marks] : [number, room, time, sender, text, marks, form];
}

const FILES = new Set<unknown>(["m.file", "m.audio", "m.video", "m.image"]);

/** What can be found of an event as it stands now, after its last edit; nothing of one that is no message to be read. */
export function searchableMessage(
  number: number,
  stored: StoredEvent,
  view: RoomView,
  events: Pick<EventStore, "related">,
): SearchableMessage | undefined {
  if (!isMessage(stored) || isRedacted(stored) || stored.locked) return undefined;
  const { type, sender, origin_server_ts: time } = stored.event;
  const { content } = currentContent(stored, events);
  const { body, link } = textOf(type, content, view.nameOf);
  const text = `${mediaOf(type, content)?.filename ?? ""} ${body}`.slice(0, MOST_LETTERS).toLowerCase();
  const marks: (SearchAuthorType | SearchContent)[] = [content.msgtype === "m.notice" ? "Bot" : "Person"];
  if (link !== undefined) marks.push("Link");
  if (FILES.has(content.msgtype)) marks.push("File");
  if (content.msgtype === "m.image") marks.push("Picture");
  if (content.msgtype === "m.video") marks.push("Video");
  const mentioned = mentionsOf(content)?.people.filter((person) => person.startsWith("@")) ?? [];
  return [number, stored.room, time, sender, text, [...marks, ...mentioned.slice(0, MOST_MENTIONED)]];
}
