import type { HitRun, SearchHit } from "../../shared/core-port/reading.ts";
import { foldedPlaces } from "../../shared/folded.ts";
import { mediaOf } from "../events/media-info.ts";
import { currentContent, messageLineOf, onOneLine, textOf } from "../events/message-content.ts";
import type { RoomView } from "../events/room-view.ts";
import type { EventStore, StoredEvent } from "../storage/event-store.ts";

/** The letters before and after the first match that a hit shows. */
const AROUND_MATCH = 120;

/** Longer words may be cut. */
const LONG_WORD = 30;

/** A found message as the results show it. */
export function hitOf(
  stored: StoredEvent,
  words: readonly string[],
  view: RoomView,
  events: Pick<EventStore, "related">,
): SearchHit {
  const { type, event_id: eventId } = stored.event;
  const { content } = currentContent(stored, events);
  const text = onOneLine(textOf(type, content, view.nameOf)) || (mediaOf(type, content)?.filename ?? "");
  return { eventId, message: messageLineOf(stored, view, events), runs: hitRuns(text, words) };
}

/** The text cut into what matches the folded words and what does not; a long one only around its first match. */
export function hitRuns(written: string, words: readonly string[]): readonly HitRun[] {
  const text = written.normalize("NFC");
  const { form, written: writtenAt } = foldedPlaces(text);
  const places = words.flatMap((word) => placesOf(form, word).map(({ start, end }) => writtenAt(start, end)));
  places.sort((a, b) => a.start - b.start);
  const first = places[0]?.start ?? 0;
  const start = first > AROUND_MATCH ? cutNear(text, first - AROUND_MATCH) : 0;
  const end = cutNear(text, first + 2 * AROUND_MATCH);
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

/** A place at or shortly before the given one that parts no word, or at least no character. */
function cutNear(text: string, place: number): number {
  if (place >= text.length) return text.length;
  const blank = text.lastIndexOf(" ", place);
  if (blank > place - LONG_WORD) return blank;
  return /^[\uDC00-\uDFFF]/.test(text.slice(place, place + 1)) ? place - 1 : place;
}

function placesOf(text: string, word: string): { readonly start: number; readonly end: number }[] {
  const places = [];
  for (let start = text.indexOf(word); start !== -1; start = text.indexOf(word, start + word.length)) {
    places.push({ start, end: start + word.length });
  }
  return places;
}
