import { type Content, MESSAGES, record, text } from "../matrix-event.ts";
import type { StoredEvent } from "../storage/event-store.ts";

export const POLL_START = ["m.poll.start", "org.matrix.msc3381.poll.start"];
export const POLL_RESPONSE = ["m.poll.response", "org.matrix.msc3381.poll.response"];
export const POLL_END = ["m.poll.end", "org.matrix.msc3381.poll.end"];

/** Relations whose events belong to the event that they point at, and are no rows of their own. */
const PART_OF_OTHERS = new Set(["m.replace", "m.annotation", "m.reference"]);

export function isRedacted({ event }: StoredEvent): boolean {
  return event.unsigned?.redacted_because !== undefined;
}

/** Whether an event is a message with a row of its own: in its room, or in a thread. */
export function isMessage({ event, relation }: StoredEvent): boolean {
  return (
    event.state_key === undefined &&
    MESSAGES.has(event.type) &&
    !(relation !== undefined && PART_OF_OTHERS.has(relation.type))
  );
}

/** The root of the thread that the event lies in. */
export function threadRootOf({ relation }: StoredEvent): string | undefined {
  return relation?.type === "m.thread" ? relation.target : undefined;
}

/** The message that a content answers. In a thread every message points back, mostly just for older clients. */
export function answeredBy(content: Content): string | undefined {
  const relation = record(content["m.relates_to"]);
  if (relation?.rel_type === "m.thread" && relation.is_falling_back === true) return undefined;
  return text(record(relation?.["m.in_reply_to"])?.event_id);
}
