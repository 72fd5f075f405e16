import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { RoomUnread, UnreadStart } from "../../../shared/core-port/rooms.ts";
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
  /** So many of them count as read everywhere: the reader stood at the room's end, but has not seen the first one. */
  readonly passed: number;
}

/**
 * What is new to the reader of an open room. The core alone tells what waits there, by what was read on any device. Of
 * that they have seen what comes while they look at the room's end, and the rest once both its first message and the
 * room's end were in view.
 */
export interface UnseenState {
  readonly run?: UnreadRun | undefined;
  /** Absent until the list has been reported. */
  readonly view?: ViewReport | undefined;
  /** What the core told last; absent until it has. */
  readonly told?: RoomUnread | undefined;
}

export type UnseenEvent =
  | { readonly kind: "Told"; readonly unread: RoomUnread }
  | { readonly kind: "Reported"; readonly report: ViewReport }
  /** The reader has marked the room as read, or written in it. */
  | { readonly kind: "Done" }
  /** The room could not be marked read: the run of before comes back. */
  | { readonly kind: "MarkFailed"; readonly run: UnreadRun };

export const UNSEEN_AT_OPENING: UnseenState = {};

/** The state after an event; the same record when nothing changes. */
export function nextUnseen(state: UnseenState, event: UnseenEvent): UnseenState {
  const { run, view, told } = state;
  switch (event.kind) {
    case "Told": {
      if (told === event.unread) return state;
      const { start } = event.unread;
      const isSeen = told !== undefined && view !== undefined && seesEnd(view);
      return { ...state, told: event.unread, run: isSeen ? run && runAtEnd(run, start) : runOf(start, run) };
    }
    case "Reported":
      return reported(state, event.report);
    case "Done":
      return run || told?.start ? { ...state, run: undefined, told: {} } : state;
    case "MarkFailed":
      return run ? state : { ...state, run: event.run };
  }
}

/** Whether the bar that tells of the unread messages shows. */
export function barShows({ run, view }: UnseenState): boolean {
  return Boolean(run && view && (view.firstPlace === "Above" || view.firstPlace === "NotLoaded" || !view.atEnd));
}

const seesEnd = ({ active, atEnd }: ViewReport): boolean => active && atEnd;

function reported(state: UnseenState, report: ViewReport): UnseenState {
  // What came just before the reader left the room's end, or as the list went to its beginning, has not been seen.
  const waiting = seesEnd(report) || !state.told?.start ? state.run : runOf(state.told.start, state.run);
  const run = waiting && runAfter(waiting, report);
  const { view } = state;
  const isSameView =
    view?.firstPlace === report.firstPlace && view.atEnd === report.atEnd && view.active === report.active;
  return isSameView && run === state.run ? state : { ...state, run, view: isSameView ? view : report };
}

/** A run ends when its first message and the room's newest row have both been seen. */
function runAfter(run: UnreadRun, { active, firstPlace, atEnd }: ViewReport): UnreadRun | undefined {
  const firstSeen = run.firstSeen || (active && firstPlace === "InView");
  if (firstSeen && active && atEnd) return undefined;
  return firstSeen === run.firstSeen ? run : { ...run, firstSeen };
}

/** What waits for a reader who doesn't look at the room's end. */
function runOf(start: UnreadStart | undefined, run: UnreadRun | undefined): UnreadRun | undefined {
  if (!start) return undefined;
  const { eventId: firstEventId, timestampMs: sinceMs } = start;
  const { passed = 0, firstSeen = false } = run ?? {};
  const count = passed + start.count;
  if (run && passed > 0) return run.count === count ? run : { ...run, count };
  return run?.firstEventId === firstEventId && run.count === count
    ? run
    : { firstEventId, sinceMs, count, firstSeen, passed };
}

/** The run of a reader who has gone past it to the room's end, where the core counts all as read. */
function runAtEnd(run: UnreadRun, start: UnreadStart | undefined): UnreadRun | undefined {
  if (!start) return { ...run, passed: run.count };
  return run.passed > 0 ? run : runOf(start, run);
}
