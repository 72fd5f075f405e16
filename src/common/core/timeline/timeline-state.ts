import type { EventId, RoomId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { RoomUnread } from "../../../shared/core-port/rooms.ts";
import { type TimelineKey, timelineKeyOf } from "../../../shared/timeline-key.ts";

/** Where the paging of one end of a timeline stands. */
export interface Paging {
  readonly kind: "Idle" | "Loading" | "StartReached" | "NewestReached" | "Failed";
}

export const IDLE: Paging = { kind: "Idle" };

/** Why a page is asked: the reader scrolled, or the list was laid out anew. */
export type PageTrigger = "Scroll" | "Layout";

/** Whether an ask for a page goes out. A failed one is tried again only when the reader scrolls. */
export function asksPage({ kind }: Paging, trigger: PageTrigger): boolean {
  return kind === "Idle" || (kind === "Failed" && trigger === "Scroll");
}

export interface OpenTimeline extends TimelineKey {
  readonly kind: "Open";
  /** Oldest first. */
  readonly rows: readonly MessageItem[];
  /** Towards older rows. */
  readonly paging: Paging;
  /** What waits for the reader in the room; absent until the core has told. */
  readonly unread?: RoomUnread;
  /**
   * The event that the timeline was opened around, or where its reader went on into a gap, and the paging towards newer
   * rows; absent while it is live.
   */
  readonly around?: { readonly eventId: EventId; readonly newer: Paging };
}

/** Whether a gap parts the rows from the room's newest messages. */
export function endInGap(rows: readonly MessageItem[]): boolean {
  return rows.at(-1)?.kind === "Hidden";
}

interface OpeningTimeline extends TimelineKey {
  readonly kind: "Opening";
  /** The end of the room as it was left not long ago, to be shown until its rows come. */
  readonly left?: OpenTimeline;
}

export type TimelineState =
  { readonly kind: "Closed" } | (TimelineKey & { readonly kind: "Failed" }) | OpeningTimeline | OpenTimeline;

/** The timeline that a view has messages to show of. */
export function shownTimeline(state: TimelineState): OpenTimeline | undefined {
  return state.kind === "Opening" ? state.left : state.kind === "Open" ? state : undefined;
}

export const CLOSED: TimelineState = { kind: "Closed" };

export function timelineRoomOf(state: TimelineState): RoomId | undefined {
  return state.kind === "Closed" ? undefined : state.roomId;
}

export function timelineKeyOfState(state: TimelineState): TimelineKey | undefined {
  return state.kind === "Closed" ? undefined : timelineKeyOf(state.roomId, state.threadRootId);
}
