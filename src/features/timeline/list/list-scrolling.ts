import {
  endScrollTop,
  metricsOf,
  nearsEnd,
  nearsTop,
  type ScrollMetrics,
} from "../../../common/controls/focus/scroll-metrics.ts";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { isPositionOver, type KeptRoomPosition } from "../../../common/core/timeline/room-positions.ts";
import { endInGap, type OpenTimeline, type PageTrigger } from "../../../common/core/timeline/timeline-state.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { hasJustSent } from "./echoes.ts";
import {
  contentTop,
  editBoxIn,
  firstRowInView,
  isFarFromPresent,
  itemAt,
  steadyRowFrom,
  viewportTop,
} from "./row-geometry.ts";
import {
  editBoxScrollTop,
  followedScrollTop,
  followsEnd,
  keptScrollTop,
  middleScrollTop,
  openingScrollTop,
  seesNewest,
} from "./scroll-places.ts";

/** What of a page stays in view when it is turned. */
const PAGE_OVERLAP = 0.125;

/** Keeps where a room's list was left. */
export interface PositionKeeper {
  readonly keep: (roomId: RoomId, position: KeptRoomPosition) => void;
  readonly positionOf: (roomId: RoomId) => KeptRoomPosition | undefined;
  readonly forget: (roomId: RoomId) => void;
}

/** One drawing of a message list, and whom its scrolling tells. */
interface DrawnList {
  readonly roomId: RoomId;
  readonly rows: readonly MessageItem[];
  /** The rows are those that the room was left with; its own are on their way. */
  readonly isOpening: boolean;
  readonly around: OpenTimeline["around"];
  readonly scroller: HTMLElement;
  readonly list: HTMLElement;
  readonly places: PositionKeeper;
  readonly askOlderPage: (trigger: PageTrigger) => void;
  readonly askNewerPage: (trigger: PageTrigger) => void;
  readonly returnToLive: () => void;
  /** A jump waits for its rows: no newer page is asked meanwhile. */
  readonly jumpWaits: () => boolean;
  /** The list stands where it will be painted. */
  readonly reported: () => void;
}

/** The first row in view and where it stood, for it to stand there again after a change round it. */
interface ViewAnchor {
  readonly index: number;
  readonly item: Element;
  /** Seen from the viewport's top. */
  readonly top: number;
  /** The share of the row that lies above the viewport, and how wide the list was. */
  readonly passed: number;
  readonly width: number;
}

/**
 * Keeps a message list where its reader wants it (scroll anchoring): at the end as messages come, at the row that they
 * look at while others come and go round it, and at the place where they left the room. It asks for the next page as they
 * come near an end (infinite scroll).
 *
 * `drawn` runs after every drawing, before it is painted. The list's own moves are told from the reader's, which alone
 * try a failed page again and lead from an old event's rows back to the present.
 */
export class ListScrolling {
  readonly #far = new ValueStore(false);
  /** Whether the newest messages lie far below the view. */
  readonly farFromPresent: ReadableStore<boolean> = this.#far;
  readonly #foot = new ValueStore(false);
  /**
   * Whether the rows keep the room that the bar to the present had below them: whoever has read on to the newest one finds
   * it where it was, until another comes or it is out of view.
   */
  readonly keepsFoot: ReadableStore<boolean> = this.#foot;
  #drawn: DrawnList | undefined;
  /** As it was after the last move; absent until the list has opened. */
  #settled: ScrollMetrics | undefined;
  /** The window's zoom then. */
  #pixelRatio = 0;
  #anchor: ViewAnchor | undefined;
  /** The reader has scrolled to the end of the past that is loaded. */
  #readToEnd = false;
  /** Where the list's own last move led, or the engine's, until its scroll event has come. */
  #ownMove: number | undefined;
  /** The next growth belongs to a row that the reader wants more of. */
  #readsOn = false;
  #resizes: ResizeObserver | undefined;

  drawn(list: DrawnList): void {
    const last = this.#drawn;
    this.#drawn = list;
    const before = this.#settled;
    const isBack = last?.around !== undefined && !list.around && before !== undefined && seesNewest(before);
    const hasNewRow = last?.rows.at(-1)?.itemId !== list.rows.at(-1)?.itemId;
    if (isBack || hasNewRow) this.#foot.set(isBack && !hasNewRow);
    if (!last || !before) {
      this.#open(list);
    } else if (!last.around && this.followsEnd() && comesUnderLine(last.rows, list.rows) && !editBoxIn(list.list)) {
      // What came while the reader was away they read from its beginning, as at an opening.
      this.#move(openingTop(list, undefined));
    } else if (!list.around && (last.around || followsEnd(before) || hasJustSent(list.rows, last.rows))) {
      // Whoever writes looks for their message at the end.
      this.#followEnd(list, before);
    } else if (followsEnd(before) && list.around && endInGap(list.rows) && !endInGap(last.rows)) {
      // Older rows came for a reader who is back at the end by now, and took the newest ones' place.
      list.returnToLive();
    } else if (last.isOpening && !list.isOpening && (!this.#standingAnchor() || isOver(list))) {
      this.#open(list);
    } else {
      this.#keepView(list, before);
    }
    this.#settle("Layout");
  }

  /** To be called on every scroll event of the list, its own moves' included. */
  readonly scrolled = (): void => {
    if (!this.#drawn) return;
    const { scroller } = this.#drawn;
    const isOwn = this.#ownMove === scroller.scrollTop;
    this.#ownMove = undefined;
    // With another zoom the engine moves the list to a whole pixel, before anybody is told of its new size.
    const isZoomed = this.#pixelRatio !== devicePixelRatio;
    if (isOwn || isZoomed || this.#isCutShort(metricsOf(scroller))) this.#resized();
    else this.#settle("Scroll");
  };

  /** The reader turns the wheel, or a page: at the very top no scroll event comes of it, but they want more. */
  readonly turned = (by: number): void => {
    if (by < 0 && this.#settled?.scrollTop === 0) this.#drawn?.askOlderPage("Scroll");
  };

  /** Scrolls by a page: up, or down. */
  readonly turnPage = (by: -1 | 1): void => {
    this.turned(by);
    this.#drawn?.scroller.scrollBy({ top: by * (1 - PAGE_OVERLAP) * this.#drawn.scroller.clientHeight });
  };

  /** Whether the list stood at its live end when it was last settled. */
  readonly followsEnd = (): boolean => this.#settled !== undefined && !this.#drawn?.around && followsEnd(this.#settled);

  readonly toEnd = (): void => {
    if (this.#drawn) this.#place(endScrollTop(metricsOf(this.#drawn.scroller)));
  };

  /** Shows a row in the middle of the view. */
  readonly showInMiddle = (item: Element): void => {
    if (!this.#drawn) return;
    const { scroller } = this.#drawn;
    const { height } = item.getBoundingClientRect();
    this.#place(middleScrollTop(contentTop(scroller, item), height, scroller.clientHeight));
  };

  readonly showEditBox = (box: Element): void => {
    if (!this.#drawn) return;
    const { scroller } = this.#drawn;
    const top = viewportTop(scroller, box);
    const bottom = top + box.getBoundingClientRect().height;
    this.#place(editBoxScrollTop(scroller.scrollTop, top, bottom, scroller.clientHeight));
  };

  /** Keeps the reader at the words that they are at while a row of theirs grows, also at the list's end. */
  readonly readOn = (): void => {
    this.#readsOn = true;
  };

  /** Keeps where the reader is, for when the room is opened again. */
  readonly keepPlace = (): void => {
    if (!this.#drawn || !this.#settled) return;
    this.#drawn.places.keep(this.#drawn.roomId, this.#leftPosition(this.#drawn, this.#settled));
  };

  close(): void {
    this.#resizes?.disconnect();
    this.keepPlace();
    this.#drawn = undefined;
  }

  #open(list: DrawnList): void {
    const { places, roomId, scroller } = list;
    this.#move(openingTop(list, places.positionOf(roomId)));
    // The rows of the last visit only stand in for those that it is kept for.
    if (!list.isOpening) places.forget(roomId);
    if (this.#resizes) return;
    this.#resizes = new ResizeObserver(() => this.#resized());
    this.#resizes.observe(scroller);
    this.#resizes.observe(list.list);
    scroller.addEventListener("wheel", ({ deltaY }) => this.turned(deltaY), { passive: true });
  }

  /** Something in the list, or the list itself, has another size. */
  #resized(): void {
    const list = this.#drawn;
    if (!list || !this.#settled) return;
    if (this.followsEnd() && !this.#readsOn) this.#followEnd(list, this.#settled);
    else this.#keepView(list, this.#settled);
    this.#readsOn = false;
    this.#settle("Layout");
  }

  /** Goes along with the newest messages, but carries nobody away from the message that they are editing. */
  #followEnd({ scroller, list }: DrawnList, before: ScrollMetrics): void {
    const box = followsEnd(before) ? editBoxIn(list) : undefined;
    this.#place(followedScrollTop(before, endScrollTop(metricsOf(scroller)), box && contentTop(scroller, box)));
  }

  /**
   * The row that the reader looks at stays where it was, and the line where a long one's lines are broken anew; without
   * it, the distance from the content's foot stays.
   */
  #keepView({ scroller }: DrawnList, before: ScrollMetrics): void {
    const anchor = this.#standingAnchor();
    this.#move(
      anchor
        ? scroller.scrollTop + viewportTop(scroller, anchor.item) - keptTop(scroller, anchor)
        : keptScrollTop(before, scroller.scrollHeight),
    );
  }

  /** The anchor, while its row is there and shows something. */
  #standingAnchor(): ViewAnchor | undefined {
    const item = this.#anchor?.item;
    return item?.isConnected && item.getClientRects().length > 0 ? this.#anchor : undefined;
  }

  #place(scrollTop: number): void {
    this.#move(scrollTop);
    this.#record();
  }

  /** The list's one way to move itself. The engine keeps the place inside the content. */
  #move(scrollTop: number): void {
    if (!this.#drawn) return;
    const { scroller } = this.#drawn;
    const before = scroller.scrollTop;
    // The engine stands on whole pixels, and a needless move would stop the reader's own.
    if (Math.abs(scrollTop - before) < 0.5) return;
    scroller.scrollTop = scrollTop;
    if (scroller.scrollTop !== before) this.#ownMove = scroller.scrollTop;
  }

  /** Where the content has become too short for the place, the engine has moved the list and not its reader. */
  #isCutShort(metrics: ScrollMetrics): boolean {
    return this.#settled !== undefined && endScrollTop(metrics) < Math.floor(this.#settled.scrollTop);
  }

  #record(): void {
    if (!this.#drawn) return;
    const { scroller, list, rows } = this.#drawn;
    const metrics = metricsOf(scroller);
    // The scroll event of that is still to come.
    if (this.#isCutShort(metrics)) this.#ownMove = metrics.scrollTop;
    this.#settled = metrics;
    this.#pixelRatio = devicePixelRatio;
    const first = firstRowInView(scroller, list, this.#anchor?.index ?? list.children.length - 1);
    const index = first === undefined ? undefined : (steadyRowFrom(list, rows, first) ?? first);
    const item = index === undefined ? undefined : list.children[index];
    this.#anchor = item && index !== undefined ? anchorAt(scroller, item, index) : undefined;
  }

  #settle(trigger: PageTrigger): void {
    this.#record();
    const list = this.#drawn;
    const metrics = this.#settled;
    if (!list || !metrics) return;
    if (!list.around || trigger === "Scroll") this.#readToEnd = list.around !== undefined && seesNewest(metrics);
    if (nearsTop(metrics)) list.askOlderPage(trigger);
    if (list.around) {
      if (!list.jumpWaits() && nearsEnd(metrics)) list.askNewerPage(trigger);
      if (list.around.newer.kind === "NewestReached" && this.#readToEnd && seesNewest(metrics)) {
        list.returnToLive();
      }
    } else if (endInGap(list.rows) && trigger === "Scroll" && nearsEnd(metrics) && !seesNewest(metrics)) {
      // The reader reads on into the gap.
      list.askNewerPage(trigger);
    }
    if (this.#foot.snapshot() && !nearsEnd(metrics)) this.#foot.set(false);
    // Nobody knows how much lies in a gap.
    const isFar = endInGap(list.rows) ? !seesNewest(metrics) : isFarFromPresent(list.scroller, list.list);
    this.#far.set(!list.around && isFar);
    list.reported();
  }

  /** By the last settling: as the list is left, the next room's panel may have given it another width already. */
  #leftPosition({ rows }: DrawnList, settled: ScrollMetrics): KeptRoomPosition {
    const leftAtMs = Date.now();
    const anchor = this.#anchor;
    // Only by an event does the room open there again: the lines between them come and go, and none can be asked for.
    const row = anchor && rows[anchor.index];
    if (!row || seesNewest(settled)) return { kind: "AtEnd", leftAtMs };
    const { itemId, eventId } = row;
    return { kind: "AtRow", itemId, ...(eventId !== undefined && { eventId }), top: anchor.top, leftAtMs };
  }
}

function anchorAt(scroller: Element, item: Element, index: number): ViewAnchor {
  const top = viewportTop(scroller, item);
  const passed = Math.max(0, -top) / item.getBoundingClientRect().height;
  return { index, item, top, passed, width: scroller.clientWidth };
}

/** Where an anchor's row is to stand: another width has broken its lines anew. */
function keptTop(scroller: Element, { item, top, passed, width }: ViewAnchor): number {
  const isBrokenAnew = passed > 0 && width !== scroller.clientWidth;
  return isBrokenAnew ? -passed * item.getBoundingClientRect().height : top;
}

/** Whether a line stands above what has come since the rows were as before: it came out of the reader's sight. */
function comesUnderLine(before: readonly MessageItem[], rows: readonly MessageItem[]): boolean {
  if (rows === before) return false;
  const newest = before.findLast(({ kind, isLocalEcho }) => kind !== "Hidden" && !isLocalEcho);
  const index = newest ? rows.findLastIndex(({ itemId }) => itemId === newest.itemId) : -1;
  return index >= 0 && rows.slice(index + 1).some(({ kind }) => kind === "ReadMarker");
}

function isOver({ places, roomId, rows }: DrawnList): boolean {
  const kept = places.positionOf(roomId);
  return kept !== undefined && isPositionOver(kept, rows);
}

/** Where a list opens: where its reader left it, else at the first unread message, else at the end. */
function openingTop({ scroller, list, rows }: DrawnList, kept: KeptRoomPosition | undefined): number {
  const end = endScrollTop(metricsOf(scroller));
  if (kept && !isPositionOver(kept, rows)) {
    const item = kept.kind === "AtRow" ? itemAt(list, keptRowIndex(rows, kept)) : undefined;
    return item && kept.kind === "AtRow" ? contentTop(scroller, item) - kept.top : end;
  }
  const marker = itemAt(
    list,
    rows.findIndex(({ kind }) => kind === "ReadMarker"),
  );
  return openingScrollTop(end, marker && contentTop(scroller, marker));
}

function keptRowIndex(rows: readonly MessageItem[], kept: KeptRoomPosition & { readonly kind: "AtRow" }): number {
  return rows.findIndex((row) =>
    kept.eventId === undefined ? row.itemId === kept.itemId : row.eventId === kept.eventId,
  );
}
