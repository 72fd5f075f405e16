import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { UnreadStart } from "../../../shared/core-port/rooms.ts";
import { echoesOf } from "./echoes.ts";
import type { RowPlace } from "./row-geometry.ts";

/** What the reader sees of the list. */
export interface ViewReport {
  /** Where the first unread message stands; "NotLoaded" without one. */
  readonly firstPlace: RowPlace;
  /** The room's newest row is in view. */
  readonly atEnd: boolean;
  /** The window has the keyboard focus. */
  readonly active: boolean;
}

/** The messages that the reader has not seen. */
interface UnreadRun {
  readonly firstEventId: EventId;
  readonly sinceMs: number;
  readonly count: number;
  readonly firstSeen: boolean;
}

/** A message that came while the list was open. */
interface Arrival {
  /** Absent for what the reader has just sent from here. */
  readonly eventId?: EventId | undefined;
  readonly sentMs: number;
  readonly isOwn: boolean;
}

export interface UnseenState {
  readonly run?: UnreadRun | undefined;
  /** Absent until the list has been reported. */
  readonly view?: ViewReport | undefined;
  /** The room's own count of unread messages that was taken last; each counts once. */
  readonly taken?: UnreadStart | undefined;
}

export type UnseenEvent =
  | { readonly kind: "Opened"; readonly unread: UnreadStart }
  | { readonly kind: "Reported"; readonly report: ViewReport }
  /** `missed` tells that the reader was away when they came. */
  | { readonly kind: "Arrived"; readonly messages: readonly Arrival[]; readonly missed?: boolean }
  | { readonly kind: "MarkedRead" }
  /** The room could not be marked read: the run of before comes back. */
  | { readonly kind: "MarkFailed"; readonly run: UnreadRun };

export const UNSEEN_AT_OPENING: UnseenState = {};

/** The state after an event; the same record when nothing changes. */
export function nextUnseen(state: UnseenState, event: UnseenEvent): UnseenState {
  switch (event.kind) {
    case "Opened": {
      if (state.taken === event.unread) return state;
      const { eventId, timestampMs, count } = event.unread;
      return {
        ...state,
        run: { firstEventId: eventId, sinceMs: timestampMs, count, firstSeen: false },
        taken: event.unread,
      };
    }
    case "Reported":
      return reported(state, event.report);
    case "Arrived":
      return withRun(state, runWith(state, event.messages, event.missed));
    case "MarkedRead":
      return withRun(state, undefined);
    case "MarkFailed":
      return state.run ? state : withRun(state, event.run);
  }
}

/** Whether the bar that tells of the unread messages shows. */
export function barShows({ run, view }: UnseenState): boolean {
  return Boolean(run && view && (view.firstPlace === "Above" || view.firstPlace === "NotLoaded" || !view.atEnd));
}

function withRun(state: UnseenState, run: UnreadRun | undefined): UnseenState {
  return run === state.run ? state : { ...state, run };
}

function reported(state: UnseenState, report: ViewReport): UnseenState {
  const run = state.run && runAfter(state.run, report);
  const { view } = state;
  const isSameView =
    view?.firstPlace === report.firstPlace && view.atEnd === report.atEnd && view.active === report.active;
  return isSameView ? withRun(state, run) : { ...state, run, view: report };
}

/** A run ends when its first message and the room's newest row have both been seen. */
function runAfter(run: UnreadRun, { active, firstPlace, atEnd }: ViewReport): UnreadRun | undefined {
  const firstSeen = run.firstSeen || (active && firstPlace === "InView");
  if (firstSeen && active && atEnd) return undefined;
  return firstSeen === run.firstSeen ? run : { ...run, firstSeen };
}

/** The run once messages have arrived; judged by what the reader saw before they came. */
function runWith(
  { run, view }: UnseenState,
  messages: readonly Arrival[],
  missed: boolean | undefined,
): UnreadRun | undefined {
  const [first] = messages;
  if (!view || !first) return run;
  if (messages.some(({ isOwn }) => isOwn)) return undefined;
  if ((view.active && view.atEnd && !missed) || first.eventId === undefined) return run;
  if (run) return { ...run, count: run.count + messages.length };
  return { firstEventId: first.eventId, sinceMs: first.sentMs, count: messages.length, firstSeen: false };
}

/** The rows that have come since they were as before; none when those are gone. */
function rowsSince(before: readonly MessageItem[], rows: readonly MessageItem[]): readonly MessageItem[] {
  const newest = before.findLast(({ kind, isLocalEcho }) => kind !== "Hidden" && !isLocalEcho);
  const index = newest ? rows.findLastIndex(({ itemId }) => itemId === newest.itemId) : -1;
  return index < 0 ? [] : rows.slice(index + 1);
}

/** The line above what came while the reader was away. The core draws it; what they saw come has none. */
export function missedLine(before: readonly MessageItem[], rows: readonly MessageItem[]): MessageItem | undefined {
  return rows === before ? undefined : rowsSince(before, rows).find(({ kind }) => kind === "ReadMarker");
}

/** The messages that have come since the rows were as before. */
export function arrivalsSince(before: readonly MessageItem[], rows: readonly MessageItem[]): readonly Arrival[] {
  const sentBefore = echoesOf(before);
  return rowsSince(before, rows).flatMap(({ kind, itemId, eventId, timestampMs, isOwn }) =>
    (kind === "Message" || kind === "UnableToDecrypt") && !sentBefore.has(itemId)
      ? [{ eventId, sentMs: timestampMs ?? 0, isOwn }]
      : [],
  );
}
