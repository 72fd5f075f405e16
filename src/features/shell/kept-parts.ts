import { distanceFromEnd, metricsOf } from "../../common/controls/focus/scroll-metrics.ts";

const scrollerIn = (part: Element): Element | null => part.querySelector("[data-bar]");

/** A start has the open place in view. Wherever the reader has scrolled to, the window that they leave shows the same. */
export function isRailAsAtStart(part: Element): boolean {
  part.querySelector("[aria-current=page]")?.closest("li")?.scrollIntoView({ block: "nearest" });
  return true;
}

/** At a start no category is folded, and the list stands at its top, or no further down than the open room's row needs. */
export function isListAsAtStart(part: Element): boolean {
  if (part.querySelector("h3 [aria-expanded=false]")) return false;
  const scroller = scrollerIn(part);
  const row = part.querySelector("[aria-current]")?.closest("li");
  if (!scroller || !row) return scroller?.scrollTop === 0;
  const margin = Number.parseFloat(getComputedStyle(row).scrollMarginBottom);
  const below = row.getBoundingClientRect().bottom + margin - scroller.getBoundingClientRect().bottom;
  return below <= 1 && (scroller.scrollTop === 0 || below >= -1);
}

/** The line of the new messages, and what a row shows only while its reader is at it. */
const NOT_AT_START = "[data-new-divider], [data-lit=true], [data-spoiler=Revealed], [contenteditable]";

/** A notice, or a message box with a reply or files. It takes of the height that the messages have at a start. */
const BESIDE_MESSAGES = ":scope > :has(> [data-passing])";

/** At a start a read room stands at its end, as nobody has touched it. */
export function areMessagesAsAtStart(part: Element): boolean {
  const scroller = scrollerIn(part);
  const beside = part.parentElement?.querySelectorAll(BESIDE_MESSAGES) ?? [];
  return (
    scroller !== null &&
    distanceFromEnd(metricsOf(scroller)) <= 1 &&
    !part.querySelector(NOT_AT_START) &&
    [...beside].every(({ clientHeight }) => clientHeight === 0)
  );
}
