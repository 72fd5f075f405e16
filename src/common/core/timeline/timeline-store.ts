import type { CoreError } from "../../../shared/core-error.ts";
import type { EventId, ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { RoomUnread } from "../../../shared/core-port/rooms.ts";
import { apply, type ListDiff } from "../../../shared/list-diff.ts";
import { Logger } from "../../../shared/log.ts";
import { isThread, type TimelineKey, timelineKeyOf } from "../../../shared/timeline-key.ts";
import type { Core } from "../core.ts";
import { withKeptParts } from "../kept-parts.ts";
import type { ReadableStore } from "../readable-store.ts";
import { Subscribers } from "../subscribers.ts";
import type { RecentRooms } from "./recent-rooms.ts";
import { isPositionOver, type KeptRoomPosition } from "./room-positions.ts";
import {
  asksPage,
  CLOSED,
  endInGap,
  IDLE,
  type OpenTimeline,
  type PageTrigger,
  type Paging,
  shownTimeline,
  type TimelineState,
} from "./timeline-state.ts";

const logger = new Logger("common/core/timeline/timeline-store");

const OLDER_PAGE_EVENTS = 20;
const NEWER_PAGE_EVENTS = 20;
/** The pages that lead back to one reply of a thread. */
const PAGE_BACK_EVENTS = 100;
const MOST_PAGES_BACK = 20;

/**
 * Offline a page fails at once. Its sign stays for so long all the same: else every turn of the wheel would ask again, and
 * the sign flicker.
 */
const FAILURE_PAUSE_MS = 1000;

/** So many rows of a room are kept when it is closed: no fewer than it opens with. */
const ROWS_LEFT = 100;

/**
 * What a jump to an event came to: its rows are there; they could not be loaded; or the reader went elsewhere before
 * they came.
 */
type JumpOutcome = "Shown" | "NotLoaded" | "Dropped";

/** The event at which a room was left, and when. */
type LeftPlace = Pick<KeptRoomPosition, "leftAtMs"> & { readonly eventId: EventId };

/** The timeline to go back to when new rows never come: around an event, or live. */
interface Fallback {
  readonly around: EventId | undefined;
}

/**
 * The one timeline that a view shows, a room's or a thread's. Its owner opens and closes it; reading the store opens
 * nothing. The page has two, for the open room and for the thread beside it.
 *
 * The core sends the rows as differences, and the store applies them; how they become a state is in `timeline-state.ts`.
 * Whatever starts the rows anew (`open`, the jumps, `openAgain`) moves `#opening` on, and an answer that was asked for
 * before is dropped. The view asks for pages as its reader scrolls, and need not know whether one is under way.
 */
export class TimelineStore implements ReadableStore<TimelineState> {
  readonly #core: Core;
  readonly #subscribers = new Subscribers();
  readonly #left: RecentRooms<OpenTimeline> | undefined;
  #state = CLOSED;
  /** Moved on by everything that starts the rows anew. A callback counts only under the number it was started under. */
  #opening = 0;
  #stop: (() => void) | undefined;
  /** Where the reader had left the room that was opened last, if it was to open there. */
  #place: LeftPlace | undefined;
  #unread: RoomUnread | undefined;
  #stopUnread: (() => void) | undefined;
  /** Moved on by every jump, and by whatever calls a waiting one off. */
  #jump = 0;
  /** Tells what came of new rows that are to replace those on show, while they have not come. */
  #replacing: ((outcome: JumpOutcome) => void) | undefined;
  readonly subscribe = this.#subscribers.add;

  /** `left` keeps the ends of rooms that are closed, for when they are opened again. */
  constructor(core: Core, left?: RecentRooms<OpenTimeline>) {
    this.#core = core;
    this.#left = left;
  }

  readonly snapshot = (): TimelineState => this.#state;

  /**
   * Opens a timeline in place of the one open before. The rows start anew, also for the same timeline; those of a room
   * closed not long ago stand in for them until they come. `place` is where its reader left the room: where the newest rows
   * don't reach back to that event, the timeline opens around it.
   */
  open({ roomId, threadRootId }: TimelineKey, place?: LeftPlace): void {
    this.#leave();
    this.#leaveUnread();
    const opening = this.#opening;
    const key = timelineKeyOf(roomId, threadRootId);
    this.#place = place;
    // Nobody tells of what waits in a thread.
    if (isThread(key)) this.#unread = {};
    const left = this.#left?.get(roomId);
    const standsIn = left && (place === undefined || holds(left.rows, place.eventId));
    this.#set({ kind: "Opening", ...key, ...(standsIn && { left }) });
    this.#follow(key, undefined, undefined, place);
    if (opening === this.#opening && this.#state.kind !== "Failed" && !isThread(key)) {
      this.#stopUnread = this.#core.followRoomUnread(roomId, (unread) => {
        this.#unread = unread;
        this.#changeOpen({ unread });
      });
    }
  }

  /**
   * Opens the room's timeline around an event. Until the homeserver has given that, the rows on show go on: messages
   * come, and the reader writes. Then they stay until the new ones come, or come back.
   */
  async jumpTo(eventId: EventId): Promise<JumpOutcome> {
    const asking = this.#openState();
    if (!asking) return "Dropped";
    const key = timelineKeyOf(asking.roomId, asking.threadRootId);
    if (isThread(key)) return "NotLoaded";
    this.#jump += 1;
    const jump = this.#jump;
    try {
      await this.#core.loadAround(key.roomId, eventId);
    } catch (error) {
      logger.warn("the timeline around an event could not be opened", { ...key, error });
      return jump === this.#jump ? "NotLoaded" : "Dropped";
    }
    const open = this.#openState();
    if (!open || jump !== this.#jump) return "Dropped";
    // An older page may have brought it.
    if (holds(open.rows, eventId)) return "Shown";
    return this.#replace(key, eventId, { around: open.around?.eventId });
  }

  /**
   * Loads older pages until they hold an event, as far as there are any: no thread can be opened around one. Gives whether
   * the reader still waits for it there.
   */
  async loadBackTo(eventId: EventId): Promise<boolean> {
    const jump = this.#jump;
    for (let pages = 0; pages < MOST_PAGES_BACK; pages += 1) {
      const open = this.#openState();
      if (!open || jump !== this.#jump) return false;
      if (holds(open.rows, eventId) || (pages > 0 && open.paging.kind !== "Idle")) break;
      await this.#olderPage(open, PAGE_BACK_EVENTS);
    }
    return jump === this.#jump;
  }

  /**
   * Goes back to the live timeline from one that was opened around an event, and calls off a jump that still waits. One that
   * still opens does so at its newest rows, wherever its reader had left it.
   */
  jumpToPresent(): void {
    this.#jump += 1;
    if (this.#state.kind === "Opening" && this.#place) this.open(this.#state);
    const open = this.#openState();
    if (open?.around) void this.#replace(timelineKeyOf(open.roomId, open.threadRootId), undefined, undefined);
  }

  /** Taken when the reader writes, the function goes to the present once that is out, unless they were led elsewhere since. */
  presentLater(): () => void {
    const jump = this.#jump;
    return () => {
      if (jump === this.#jump) this.jumpToPresent();
    };
  }

  /** Marks the open room read up to its newest message; gives whether the core took it. */
  async markRead(): Promise<boolean> {
    const open = this.#openState();
    if (!open || isThread(open)) return false;
    const { roomId } = open;
    try {
      await this.#core.markRead(roomId);
      return true;
    } catch (error) {
      logger.warn("the room could not be marked as read", { roomId, error });
      return false;
    }
  }

  /** Opens a failed timeline again. */
  openAgain(): void {
    if (this.#state.kind === "Failed") this.open(this.#state);
  }

  close(): void {
    const open = this.#openState();
    // Its end as it was at an earlier visit would be outdated.
    if (open?.around) this.#left?.forget(open.roomId);
    else if (open && open.rows.length > 0) {
      const { kind, roomId, rows } = open;
      this.#left?.keep(roomId, { kind, roomId, rows: rows.slice(-ROWS_LEFT), paging: IDLE });
    }
    this.#leave();
    this.#leaveUnread();
    if (this.#state.kind !== "Closed") this.#set(CLOSED);
  }

  /** Asks for older rows, where the paging allows it. They come with the timeline's rows. */
  askOlderPage(trigger: PageTrigger): void {
    const open = this.#openState();
    if (open && asksPage(open.paging, trigger)) void this.#olderPage(open, OLDER_PAGE_EVENTS);
  }

  #olderPage(open: OpenTimeline, count: number): Promise<void> {
    return this.#page(
      open,
      (paging) => this.#changeOpen({ paging }),
      async (key) => ((await this.#core.paginateBackwards(key, count)) ? "StartReached" : "Idle"),
      "an older page could not be loaded",
    );
  }

  /** Asks for a page of newer rows; a live timeline has them all, unless a gap came behind them. */
  askNewerPage(trigger: PageTrigger): void {
    const open = this.#openState();
    const around = open && pastOf(open);
    if (!around || !asksPage(around.newer, trigger)) return;
    void this.#page(
      open,
      (newer) => {
        // Whoever has written meanwhile is back in the present.
        if (newer.kind === "Loading" || this.#openState()?.around) this.#changeOpen({ around: { ...around, newer } });
      },
      async (key) => ((await this.#core.paginateForwards(key, NEWER_PAGE_EVENTS)) ? "NewestReached" : "Idle"),
      "a newer page could not be loaded",
    );
  }

  /** Tells the core that the reader sees the newest row, which this is. */
  newestSeen(itemId: ItemId): void {
    const open = this.#openState();
    if (!open) return;
    const key = timelineKeyOf(open.roomId, open.threadRootId);
    this.#core
      .newestSeen(key, itemId)
      .catch((error) => logger.warn("the newest row could not be reported seen", { ...key, error }));
  }

  #openState(): OpenTimeline | undefined {
    return this.#state.kind === "Open" ? this.#state : undefined;
  }

  #replace(key: TimelineKey, eventId: EventId | undefined, fallback: Fallback | undefined): Promise<JumpOutcome> {
    this.#leave();
    return new Promise((settled) => {
      this.#replacing = settled;
      this.#follow(key, eventId, fallback);
    });
  }

  #follow(key: TimelineKey, eventId: EventId | undefined, fallback: Fallback | undefined, place?: LeftPlace): void {
    const opening = this.#opening;
    const isCurrent = (): boolean => opening === this.#opening;
    let isFirst = true;
    const ended = (error: CoreError | undefined): void => {
      this.#stop = undefined;
      if (isFirst && fallback) {
        logger.warn("the timeline around an event could not be opened", { ...key, error });
        this.#settleReplacing("NotLoaded");
        this.#opening += 1;
        this.#follow(key, fallback.around, undefined);
      } else if (!error && !isFirst && isThread(key)) {
        this.#followThreadAgain(key, opening);
      } else {
        logger.warn("the rows of a timeline ended", { ...key, error });
        this.#settleReplacing("Dropped");
        this.#set({ kind: "Failed", ...key });
      }
    };
    const stop = this.#core.followTimeline(
      key,
      {
        rows: (batch) => {
          if (!isCurrent()) return;
          if (isFirst && place && !reaches(apply([], batch), place)) {
            void this.#replace(key, place.eventId, { around: undefined });
            return;
          }
          this.#received(key, batch, isFirst, eventId);
          // A reader of the rows may have gone elsewhere already.
          if (isFirst && isCurrent()) this.#settleReplacing("Shown");
          isFirst = false;
        },
        ended: (error) => {
          if (isCurrent()) ended(error);
        },
      },
      eventId,
    );
    // The rows may have ended already.
    if (isCurrent() && this.#state.kind !== "Failed") this.#stop = stop;
  }

  /**
   * A thread's rows end when its room's are followed anew, for the thread opens only beside them. By the end of the
   * present port message the core host has the room's new timeline, so the thread is followed again then.
   */
  #followThreadAgain(key: TimelineKey, opening: number): void {
    queueMicrotask(() => {
      if (opening === this.#opening) void this.#replace(key, undefined, undefined);
    });
  }

  #settleReplacing(outcome: JumpOutcome): void {
    const settled = this.#replacing;
    this.#replacing = undefined;
    settled?.(outcome);
  }

  #leave(): void {
    this.#opening += 1;
    this.#jump += 1;
    this.#settleReplacing("Dropped");
    const stop = this.#stop;
    this.#stop = undefined;
    stop?.();
  }

  #leaveUnread(): void {
    this.#stopUnread?.();
    this.#stopUnread = undefined;
    this.#unread = undefined;
  }

  /** Takes a batch of rows. The first of a following starts them from nothing, whatever is on show. */
  #received(
    key: TimelineKey,
    batch: readonly ListDiff<MessageItem>[],
    isFirst: boolean,
    eventId: EventId | undefined,
  ): void {
    const kept = isFirst ? undefined : this.#openState();
    const rows = apply(kept?.rows ?? [], batch);
    const around = kept ? aroundAfter(kept, rows) : eventId === undefined ? undefined : { eventId, newer: IDLE };
    this.#set({
      kind: "Open",
      ...key,
      rows: isFirst ? asShown(rows, this.#state) : rows,
      paging: kept ? pagingAfter(kept, rows) : IDLE,
      ...(this.#unread && { unread: this.#unread }),
      ...(around && { around }),
    });
  }

  /** Asks for a page at one end and shows how the paging goes, unless the timeline is left meanwhile. */
  async #page(
    { roomId, threadRootId }: OpenTimeline,
    show: (paging: Paging) => void,
    ask: (key: TimelineKey) => Promise<Paging["kind"]>,
    failure: string,
  ): Promise<void> {
    const opening = this.#opening;
    const key = timelineKeyOf(roomId, threadRootId);
    show({ kind: "Loading" });
    try {
      const kind = await ask(key);
      if (opening === this.#opening) show(kind === "Idle" ? IDLE : { kind });
    } catch (error) {
      if (opening !== this.#opening) return;
      logger.warn(failure, { ...key, error });
      setTimeout(() => {
        if (opening === this.#opening) show({ kind: "Failed" });
      }, FAILURE_PAUSE_MS);
    }
  }

  #changeOpen(changed: Partial<OpenTimeline>): void {
    const open = this.#openState();
    if (open) this.#set({ ...open, ...changed });
  }

  #set(state: TimelineState): void {
    this.#state = state;
    this.#subscribers.notify();
  }
}

/** Whether a room's newest rows reach back to where its reader left it, or that place is over. */
const reaches = (rows: readonly MessageItem[], place: LeftPlace): boolean =>
  holds(rows, place.eventId) || isPositionOver(place, rows);

const holds = (rows: readonly MessageItem[], eventId: EventId): boolean => rows.some((row) => row.eventId === eventId);

/** New rows, of which those that are on show already stay the same records: nothing of them is drawn anew. */
function asShown(rows: readonly MessageItem[], state: TimelineState): readonly MessageItem[] {
  const shown = shownTimeline(state);
  if (!shown) return rows;
  const byId = (items: readonly MessageItem[]): Record<ItemId, MessageItem> =>
    Object.fromEntries(items.map((item) => [item.itemId, item]));
  const kept = withKeptParts(byId(shown.rows), byId(rows));
  return rows.map((row) => kept[row.itemId] ?? row);
}

/**
 * The past that an open timeline shows once it has new rows. Whoever pages far back leaves the present: the core lets go
 * of the newest rows. It is there again where the reader's own message is on its way.
 */
function aroundAfter(kept: OpenTimeline, rows: readonly MessageItem[]): OpenTimeline["around"] {
  if (rows.at(-1)?.isLocalEcho) return undefined;
  return kept.paging.kind === "Loading" ? pastOf({ ...kept, rows }) : kept.around;
}

/** Where the paging of older rows stands: the beginning, once reached, may have been let go of. */
function pagingAfter({ paging, rows: before }: OpenTimeline, rows: readonly MessageItem[]): Paging {
  const firstOf = (items: readonly MessageItem[]) => items.find(({ eventId }) => eventId !== undefined)?.eventId;
  return paging.kind === "StartReached" && firstOf(before) !== firstOf(rows) ? IDLE : paging;
}

/** The past that an open timeline shows. A live one that ends in a gap becomes one when its reader goes on there. */
function pastOf({ rows, around }: OpenTimeline): OpenTimeline["around"] {
  if (!endInGap(rows) || (around && around.newer.kind !== "NewestReached")) return around;
  const eventId = around?.eventId ?? rows.findLast((row) => row.eventId !== undefined)?.eventId;
  return eventId === undefined ? undefined : { eventId, newer: IDLE };
}
