import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";

/** Marks the empty item of a row that a row before it draws with its own. */
export const FOLDED_ATTRIBUTE = "data-folded";

/** Marks the box in which a message is edited. */
export const EDIT_BOX_ATTRIBUTE = "data-edit-box";

/** Where a row's top stands, seen from the viewport. */
export type RowPlace = "NotLoaded" | "Above" | "InView" | "Below";

/** An element's top edge, seen from the viewport's. */
export function viewportTop(scroller: Element, element: Element): number {
  return element.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
}

/** Whether any of an element shows in the viewport, or on which side of it the element lies. */
export function sideOf(scroller: Element, element: Element): "Above" | "InView" | "Below" {
  const top = viewportTop(scroller, element);
  if (top >= scroller.clientHeight) return "Below";
  return top + element.getBoundingClientRect().height > 0 ? "InView" : "Above";
}

/** An element's place in the scrolled content, which a scroll doesn't change. */
export function contentTop(scroller: Element, element: Element): number {
  return viewportTop(scroller, element) + scroller.scrollTop;
}

/**
 * What draws the row at an index: its own item, or that of the row that it is folded into. The list has one item for
 * every row, drawn or not.
 */
export function itemAt(list: Element, index: number): Element | undefined {
  let item: Element | null | undefined = list.children[index];
  while (item?.hasAttribute(FOLDED_ATTRIBUTE)) item = item.previousElementSibling;
  return item ?? undefined;
}

export function itemOfEvent(list: Element, rows: readonly MessageItem[], eventId: EventId): Element | undefined {
  const index = rows.findLastIndex((row) => row.eventId === eventId);
  return index < 0 ? undefined : itemAt(list, index);
}

export function placeOf(scroller: Element, list: Element, rows: readonly MessageItem[], eventId: EventId): RowPlace {
  const item = itemOfEvent(list, rows, eventId);
  if (!item) return "NotLoaded";
  const top = viewportTop(scroller, item);
  if (top < 0) return "Above";
  return top >= scroller.clientHeight ? "Below" : "InView";
}

export const editBoxIn = (item: Element | undefined): Element | undefined =>
  item?.querySelector(`[${EDIT_BOX_ATTRIBUTE}]`) ?? undefined;

const isDrawn = (item: Element | undefined): boolean => item instanceof HTMLElement && !item.hidden;

/** The first index from `start` on, in the given direction, whose item shows something. */
function drawnFrom({ children }: Element, start: number, step: 1 | -1): number | undefined {
  let index = start;
  while (children[index] && !isDrawn(children[index])) index += step;
  return children[index] && index;
}

/**
 * The first number from 0 to `count` for which `holds`, where it holds for all after it. Those near `start` are tried
 * first: how many are tried depends on how far away the answer lies, not on the count.
 */
export function firstHolding(count: number, start: number, holds: (index: number) => boolean): number {
  // `low` never holds, `high` does; both stand outside the list until one inside it is known.
  let low = -1;
  let high = count;
  let probe = Math.min(Math.max(0, start), count - 1);
  for (let stride = 1; low < probe && probe < high; stride *= 2) {
    if (holds(probe)) {
      high = probe;
      probe -= stride;
      if (low >= 0) break;
    } else {
      low = probe;
      probe += stride;
      if (high < count) break;
    }
  }
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (holds(middle)) high = middle;
    else low = middle;
  }
  return high;
}

/** The first drawn row whose foot lies below the viewport's top, looked for from the index of one near it. */
export function firstRowInView(scroller: Element, list: Element, near: number): number | undefined {
  const top = scroller.getBoundingClientRect().top;
  const index = firstHolding(list.children.length, near, (candidate) => {
    const drawn = drawnFrom(list, candidate, 1);
    return drawn === undefined || (list.children[drawn] as Element).getBoundingClientRect().bottom > top;
  });
  return drawnFrom(list, index, 1);
}

const isEvent = ({ eventId, isLocalEcho }: MessageItem): boolean => eventId !== undefined || isLocalEcho;

/**
 * The first drawn row from an index on that stays as it is when older messages come in. A day's line moves up over them,
 * and the oldest message may lose its sender's name to one of them.
 */
export function steadyRowFrom(list: Element, rows: readonly MessageItem[], from: number): number | undefined {
  const oldest = rows.findIndex(isEvent);
  for (let index = Math.max(from, oldest + 1); index < rows.length; index += 1) {
    const row = rows[index];
    if (row && isEvent(row) && isDrawn(list.children[index])) return index;
  }
  return undefined;
}

/** This many drawn rows below the viewport make the list far from the present. */
const PRESENT_DISTANCE = 100;

export function isFarFromPresent(scroller: Element, list: Element): boolean {
  let index: number | undefined = list.children.length;
  for (let count = 0; count < PRESENT_DISTANCE && index !== undefined; count++) index = drawnFrom(list, index - 1, -1);
  const item = index === undefined ? undefined : list.children[index];
  return item !== undefined && viewportTop(scroller, item) >= scroller.clientHeight;
}
