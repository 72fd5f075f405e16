import {
  type Content,
  contentOf,
  isArrivalOf,
  type MatrixEvent,
  MESSAGES,
  type Relation,
  relationOf,
  typeOf,
  VERIFICATION_REQUEST,
} from "../matrix-event.ts";
import type { RoomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventJudge, JudgeEvent } from "./event-judge.ts";
import type { OwnThreads } from "./own-threads.ts";
import type { ReaderWishes } from "./reader-wishes.ts";

/** A live message that the reader's rules want to be told. */
export interface NotedEvent {
  readonly roomId: string;
  readonly event: MatrixEvent;
  /** The message that it shows in: an edit's is the one that it changes. */
  readonly messageId: string;
}

/**
 * Gives what notes, in a step's transaction, which of a room's changed events wait for the reader and which mention them,
 * and tells which live ones notify.
 */
export function openNoting(
  { database, events, userId }: SessionContext,
  threads: OwnThreads,
  { judgeIn, isEditedOut }: EventJudge,
  wishesNow: () => ReaderWishes,
): (change: RoomChange) => readonly NotedEvent[] {
  /**
   * What is kept of a message so that it is counted by the reader's rules, as the table tells it; nothing of the usual. A
   * room's own mode counts as it stands, and not as it stood when something was said.
   */
  const waitsOf = (change: RoomChange, relation: Relation | undefined, notifies: boolean): number | undefined => {
    const { rules, modes } = wishesNow();
    const isLetThrough = notifies || !rules || (modes.get(change.roomId) ?? "AllMessages") !== "AllMessages";
    if (relation?.type === "m.thread") return isLetThrough ? threads.waitingIn(change, relation.target) : undefined;
    return isLetThrough || relation?.type ? undefined : 0;
  };

  /** Notes an event by its clear type and content, and gives the message that it tells the reader of, if it does. */
  const note = (
    change: RoomChange,
    judgeEvent: JudgeEvent,
    event: MatrixEvent,
    type: string,
    content: Content,
  ): string | undefined => {
    if (event.sender === userId || event.unsigned?.redacted_because) return undefined;
    const relation = relationOf(event.content);
    // A vote belongs to its poll, also while nobody can read it.
    if (relation?.type === "m.reference" || typeOf({ type, content }) === VERIFICATION_REQUEST) return undefined;
    const edited = relation?.type === "m.replace" ? events.byId(relation.target) : undefined;
    // Nobody edits what others wrote, nor from another room.
    if (edited && (edited.event.sender !== event.sender || edited.room !== change.room)) return undefined;
    const messageId = edited?.event.event_id ?? event.event_id;
    const verdict = judgeEvent(event, type, content);
    if (verdict.highlight && event.state_key === undefined) {
      database.run(
        "INSERT OR IGNORE INTO mention (event_id, room, time) VALUES (?, ?, ?)",
        messageId,
        change.room,
        event.origin_server_ts,
      );
    } else if (edited && isEditedOut(change.roomId, edited)) {
      database.run("DELETE FROM mention WHERE event_id = ?", messageId);
    }
    let isTold = verdict.notify;
    if (event.state_key === undefined && MESSAGES.has(type)) {
      // The rules that everybody has know of no stickers and polls, which are messages as well.
      const isWords = type === "m.room.message" || type === "m.room.encrypted";
      isTold ||= !isWords && judgeEvent(event, "m.room.message", content).notify;
      const waits = waitsOf(change, relation, isTold);
      if (waits !== undefined) database.run("UPDATE event SET waits = ? WHERE event_id = ?", waits, event.event_id);
      // Nobody is called to a thread of others, where nothing waits for them.
      if (relation?.type === "m.thread" && waits === undefined) isTold = verdict.highlight;
    }
    return isTold ? messageId : undefined;
  };

  /** Notes an event that no sync brings: it was deleted, its key has come, or it had fallen into a gap. */
  const noteAgain = (change: RoomChange, judgeEvent: JudgeEvent, eventId: string): void => {
    const stored = events.byId(eventId);
    if (!stored || stored.event.sender === userId) return;
    const isGone = stored.event.unsigned?.redacted_because !== undefined;
    if (isGone) database.run("DELETE FROM mention WHERE event_id = ?", eventId);
    database.run("UPDATE event SET waits = NULL WHERE event_id = ?", eventId);
    if (isGone || isEditedOut(change.roomId, stored)) return;
    note(change, judgeEvent, stored.event, stored.event.type, stored.event.content);
  };

  return (change) => {
    const judgeEvent = judgeIn(change);
    const noted: NotedEvent[] = [];
    // What was said before the reader came is no news to them.
    const came = change.events.findLastIndex(({ event }) => isArrivalOf(userId, event));
    for (const [index, { event, clear, live }] of change.events.entries()) {
      const messageId = note(change, judgeEvent, event, clear?.type ?? event.type, contentOf(event, clear));
      if (messageId !== undefined && live && index > came) noted.push({ roomId: change.roomId, event, messageId });
    }
    for (const eventId of change.changedEvents) noteAgain(change, judgeEvent, eventId);
    return noted;
  };
}
