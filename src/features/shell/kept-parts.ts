import { distanceFromEnd, metricsOf } from "../../common/controls/focus/scroll-metrics.ts";

const scrollerIn = (part: Element): Element | null => part.querySelector("[data-bar]");

/** At a start the list stands at its top, or no further down than the open room's row needs. */
export function isListAsAtStart(part: Element): boolean {
  const scroller = scrollerIn(part);
  const row = part.querySelector("[aria-current]")?.closest("li");
  if (!scroller || scroller.scrollTop === 0 || !row) return scroller?.scrollTop === 0;
  const margin = Number.parseFloat(getComputedStyle(row).scrollMarginBottom);
  return Math.abs(row.getBoundingClientRect().bottom + margin - scroller.getBoundingClientRect().bottom) <= 1;
}

/** The line of the new messages, and what a row shows only while its reader is at it. */
const NOT_AT_START = "[data-new-divider], [data-lit=true], [data-spoiler=Revealed], [contenteditable]";

/** At a start a read room stands at its end, as nobody has touched it. */
export function areMessagesAsAtStart(part: Element): boolean {
  const scroller = scrollerIn(part);
  return scroller !== null && distanceFromEnd(metricsOf(scroller)) <= 1 && !part.querySelector(NOT_AT_START);
}
