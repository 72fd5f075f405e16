import type { HitRun, SearchFilters, SearchHit, SearchResults, SearchSort } from "../../shared/core-port/reading.ts";
import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import { mentionsPerson } from "../inbox/push-rules.ts";
import { type Content, type MatrixEvent, texts } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import { previewOfBlocks } from "../text/runs.ts";
import { isMessage, isRedacted } from "../timeline/event-kinds.ts";
import type { EventSource } from "../timeline/event-source.ts";
import { mediaOf } from "../timeline/media-info.ts";
import { currentContent, messageLineOf, textOf } from "../timeline/message-content.ts";
import { type RoomView, viewRoom } from "../timeline/room-view.ts";

const log = new Logger("matrix-core/search/message-search");

const MOST_HITS = 100;
/** So many messages are looked at in one turn of the core's thread. */
const A_TURN = 100;
/** How long the homeserver may take to add what this device has not seen. */
const SERVER_WAIT_MS = 5000;
/** The letters before and after the first match that a hit shows. */
const AROUND_MATCH = 120;

interface MessageSearch {
  readonly rooms: readonly RoomSummary[];
  readonly words: string;
  readonly filters: SearchFilters;
  readonly sort: SearchSort;
}

interface Found {
  readonly summary: RoomSummary;
  readonly hit: SearchHit;
  /** How well it matches; only for the order by relevance. */
  readonly score: number;
}

/**
 * Searches the messages that this device has seen, encrypted ones too: their texts lie sealed in the store, so they are
 * opened one after another, the newest first. What the homeserver finds in plain rooms is fetched before.
 */
export async function searchMessages(
  context: SessionContext,
  source: EventSource,
  search: MessageSearch,
): Promise<SearchResults> {
  const words = search.words
    .toLowerCase()
    .split(/\s+/)
    .filter((word) => word !== "");
  if (words.length > 0) await askHomeserver(context, source, search);
  const rooms = new Map<
    number,
    { readonly summary: RoomSummary; readonly view: RoomView; readonly pinned: Set<string> }
  >();
  for (const summary of search.rooms) {
    const room = context.rooms.numberOf(summary.roomId);
    if (room === undefined) continue;
    const pinned = new Set(texts(context.rooms.stateContent(room, "m.room.pinned_events").pinned));
    rooms.set(room, { summary, view: viewRoom(context, room, summary.roomId), pinned });
  }

  const found: Found[] = [];
  const seen = new Set<string>();
  const ids = candidates(context, [...rooms.keys()], search);
  for (let index = 0; index < ids.length && !context.closing.aborted; index += 1) {
    if (found.length >= MOST_HITS && search.sort !== "MostRelevant") break;
    if (index % A_TURN === A_TURN - 1) await new Promise(setImmediate);
    const event = messageOf(context, ids[index] ?? "");
    const place = event && rooms.get(event.room);
    if (!event || !place || seen.has(event.event.event_id)) continue;
    seen.add(event.event.event_id);
    const hit = hitOf(event, words, search.filters, place.view, place.pinned, context);
    if (hit) found.push({ ...hit, summary: place.summary });
  }
  if (search.sort === "MostRelevant") found.sort((a, b) => b.score - a.score);

  const grouped = new Map<RoomSummary, SearchHit[]>();
  for (const { summary, hit } of found.slice(0, MOST_HITS)) {
    const hits = grouped.get(summary);
    if (hits) hits.push(hit);
    else grouped.set(summary, [hit]);
  }
  return { rooms: [...grouped].map(([room, hits]) => ({ room, hits })) };
}

/** What may match, by what the store can tell without opening it. */
function candidates(
  { database }: SessionContext,
  rooms: readonly number[],
  { filters, sort }: MessageSearch,
): readonly string[] {
  return database
    .all<{ event_id: string }>(
      `SELECT event_id FROM event WHERE room IN (SELECT value FROM json_each(?)) AND state_key IS NULL
       AND type IN ('m.room.message', 'm.sticker') AND time >= ? AND time < ?
       AND (? = '[]' OR sender IN (SELECT value FROM json_each(?)))
       ORDER BY time ${sort === "Oldest" ? "ASC" : "DESC"}`,
      JSON.stringify(rooms),
      filters.fromMs ?? 0,
      filters.untilMs ?? Number.MAX_SAFE_INTEGER,
      JSON.stringify(filters.from),
      JSON.stringify(filters.from),
    )
    .map((row) => row.event_id);
}

/** The message itself, also where an edit of it is what may match. */
function messageOf({ events }: SessionContext, eventId: string): StoredEvent | undefined {
  const stored = events.byId(eventId);
  const message = stored?.relation?.type === "m.replace" ? events.byId(stored.relation.target) : stored;
  return message && isMessage(message) && !isRedacted(message) && !message.locked ? message : undefined;
}

function hitOf(
  stored: StoredEvent,
  words: readonly string[],
  filters: SearchFilters,
  view: RoomView,
  pinned: ReadonlySet<string>,
  context: SessionContext,
): Omit<Found, "summary"> | undefined {
  const { event } = stored;
  const { content } = currentContent(stored, context.events);
  const { blocks, body, link } = textOf(event.type, content, view.nameOf);
  if (!passes(event, content, link, filters, pinned)) return undefined;
  const media = mediaOf(event.type, content);
  const lower = `${body} ${media?.filename ?? ""}`.toLowerCase();
  if (!words.every((word) => lower.includes(word))) return undefined;
  const text =
    blocks.length > 0 ? previewOfBlocks(blocks) : body.replace(/\s+/g, " ").trim() || (media?.filename ?? "");
  const isWhole = (word: string): boolean => lower.split(/[^\p{L}\p{N}]+/u).includes(word);
  return {
    hit: { eventId: event.event_id, message: messageLineOf(stored, view, context.events), runs: hitRuns(text, words) },
    score: words.filter(isWhole).length + (lower.includes(words.join(" ")) ? 1 : 0),
  };
}

function passes(
  { event_id, sender }: MatrixEvent,
  content: Content,
  link: string | undefined,
  { from, mentions, has, authorTypes, pinned: isPinned }: SearchFilters,
  pinned: ReadonlySet<string>,
): boolean {
  const isOf = {
    Link: link !== undefined,
    File: isFile(content),
    Picture: content.msgtype === "m.image",
    Video: content.msgtype === "m.video",
  };
  const author = content.msgtype === "m.notice" ? "Bot" : "Person";
  return (
    (from.length === 0 || from.includes(sender)) &&
    (mentions.length === 0 || mentions.some((person) => mentionsPerson(content, person))) &&
    has.every((kind) => isOf[kind]) &&
    (authorTypes.length === 0 || authorTypes.includes(author)) &&
    (isPinned === undefined || isPinned === pinned.has(event_id))
  );
}

function isFile(content: Content): boolean {
  return ["m.file", "m.audio", "m.video", "m.image"].includes(String(content.msgtype));
}

/** The text cut into what matches and what does not; a long one only around its first match. */
export function hitRuns(text: string, words: readonly string[]): readonly HitRun[] {
  const lower = text.toLowerCase();
  // Letters whose small form is longer would shift every place after them.
  const places = lower.length === text.length ? words.flatMap((word) => placesOf(lower, word)) : [];
  places.sort((a, b) => a.start - b.start);
  const first = places[0]?.start ?? 0;
  const start = first > AROUND_MATCH ? first - AROUND_MATCH : 0;
  const end = Math.min(text.length, Math.max(first, 0) + 2 * AROUND_MATCH);
  const runs: HitRun[] = [];
  let at = start;
  const add = (to: number, isMatch: boolean): void => {
    if (to > at) runs.push({ text: text.slice(at, to), isMatch });
    at = Math.max(at, to);
  };
  for (const place of places) {
    if (place.start >= end) break;
    add(place.start, false);
    add(place.end, true);
  }
  add(end, false);
  const [head] = runs;
  if (start > 0 && head) runs[0] = { ...head, text: `…${head.text}` };
  const tail = runs.at(-1);
  if (at < text.length && tail) runs[runs.length - 1] = { ...tail, text: `${tail.text}…` };
  return runs;
}

function placesOf(text: string, word: string): { readonly start: number; readonly end: number }[] {
  const places = [];
  for (let start = text.indexOf(word); start !== -1; start = text.indexOf(word, start + word.length)) {
    places.push({ start, end: start + word.length });
  }
  return places;
}

/** Brings in what the homeserver finds in plain rooms. Without an answer the search goes on over what is here. */
async function askHomeserver(context: SessionContext, source: EventSource, search: MessageSearch): Promise<void> {
  const plain = search.rooms.map(({ roomId }) => roomId).filter((roomId) => !context.rooms.room(roomId)?.encryption);
  if (plain.length === 0) return;
  const { from } = search.filters;
  const filter = { rooms: plain, limit: MOST_HITS, ...(from.length > 0 ? { senders: from } : {}) };
  const order = search.sort === "MostRelevant" ? "rank" : "recent";
  const criteria = { search_term: search.words, keys: ["content.body"], order_by: order, filter };
  const wait = new Promise<undefined>((resolve) => setTimeout(resolve, SERVER_WAIT_MS, undefined).unref());
  try {
    const found = (await Promise.race([context.homeserver.search(criteria), wait])) ?? [];
    for (const roomId of new Set(found.map((one) => one.roomId))) {
      const events = found.filter((one) => one.roomId === roomId).map(({ event }) => event);
      if (plain.includes(roomId)) await source.take(roomId, events);
    }
  } catch (error) {
    log.debug("the homeserver did not search along", { error });
  }
}
