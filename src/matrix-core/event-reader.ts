import { present } from "../shared/core-port/present.ts";
import { Logger } from "../shared/log.ts";
import {
  type BareEvent,
  type MatrixEvent,
  number,
  record,
  type StrippedEvent,
  text,
  type Unsigned,
} from "./matrix-event.ts";

const log = new Logger("matrix-core/event-reader");

/** Deeper than any event that says something. The store's own look into an event gives up at a thousand. */
const DEEPEST = 64;

/** The year 3000: what claims to be later does not count in milliseconds. */
export const LATEST_MS = 32_503_680_000_000;

/**
 * Makes a value of its type of what came from outside; gives none where that can't be. Every event that enters the core
 * passes such a reader (`session/answers.ts` calls them for whole answers), so what comes after may trust its fields. Its
 * content stays what its writer made of it: read it with `text`, `number`, `record` and `texts` of `matrix-event.ts`.
 */
type Reader<Value> = (value: unknown) => Value | undefined;

/** An event of no history. What an encrypted event says once it is open is one too. */
export const readBareEvent: Reader<BareEvent> = (value) => {
  const event = record(value);
  const type = text(event?.type);
  const content = record(event?.content);
  if (!event || type === undefined || !content || !isWithin(event, DEEPEST)) return undefined;
  return present({ type, content, sender: text(event.sender) });
};

export const readStrippedEvent: Reader<StrippedEvent> = (value) => {
  const { state_key, origin_server_ts: time } = record(value) ?? {};
  const event = readBareEvent(value);
  if (event?.sender === undefined || typeof state_key !== "string") return undefined;
  const { type, sender, content } = event;
  return present({ type, sender, state_key, content, origin_server_ts: time == null ? undefined : readTime(time) });
};

export const readEvent: Reader<MatrixEvent> = (value) => {
  const { event_id, state_key, origin_server_ts, redacts, unsigned } = record(value) ?? {};
  const event = readBareEvent(value);
  if (event?.sender === undefined || typeof event_id !== "string" || event_id === "") return undefined;
  // Without its key, a piece of a room's state would pass for something that was said.
  if (state_key != null && typeof state_key !== "string") return undefined;
  return present({
    event_id,
    type: event.type,
    sender: event.sender,
    origin_server_ts: readTime(origin_server_ts),
    state_key: text(state_key),
    content: event.content,
    redacts: text(redacts),
    unsigned: readUnsigned(unsigned),
  });
};

/** Reads a list's elements. What doesn't fit is left out and logged, and everything beside it stays. */
export function readList<Value>(values: unknown, read: Reader<Value>): readonly Value[] {
  if (!Array.isArray(values)) return [];
  const found: Value[] = [];
  const odd: unknown[] = [];
  for (const value of values) {
    const one = read(value);
    if (one === undefined) odd.push(value);
    else found.push(one);
  }
  if (odd.length > 0) {
    const { event_id: eventId, type, sender } = record(odd[0]) ?? {};
    log.warn("what doesn't fit in an answer was left out", { count: odd.length, eventId, type, sender });
  }
  return found;
}

/** When something was sent, in milliseconds, as far as that can be told. */
export function readTime(value: unknown): number {
  let time = number(value) ?? -1;
  if (time < 0) return Date.now();
  // Some bridges count in smaller parts of a second.
  while (time > LATEST_MS) time /= 1000;
  return Math.floor(time);
}

function readUnsigned(value: unknown): Unsigned | undefined {
  const unsigned = record(value);
  if (!unsigned) return undefined;
  const relations = record(unsigned["m.relations"]);
  const thread = record(relations?.["m.thread"]);
  return present({
    ...unsigned,
    transaction_id: text(unsigned.transaction_id),
    redacted_because: readEvent(unsigned.redacted_because),
    prev_content: record(unsigned.prev_content),
    replaces_state: text(unsigned.replaces_state),
    "m.relations":
      relations &&
      present({
        ...relations,
        "m.replace": readEvent(relations["m.replace"]),
        "m.thread": thread && present({ ...thread, latest_event: readEvent(thread.latest_event) }),
      }),
  });
}

/** Whether a value nests at most so many times. */
function isWithin(value: unknown, depth: number): boolean {
  if (typeof value !== "object" || value === null) return true;
  return depth > 0 && Object.values(value).every((inner) => isWithin(inner, depth - 1));
}
