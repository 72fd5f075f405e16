import { distanceFromEnd, type ScrollMetrics } from "../../../common/controls/focus/scroll-metrics.ts";

/** Within this distance of the end the list follows it as messages come. */
const FOLLOW_DISTANCE = 32;
/** Within this distance of the end the newest row counts as seen. */
const SEEN_DISTANCE = 2;
/** The new-messages bar lies over this much of the list's top. */
const BAR_HEIGHT = 24;
/** What stays free under an edit box. */
const EDIT_FOOT = 24;
/** What stays free above one: the line with its writer's name. */
const EDIT_HEAD = 32;

export const followsEnd = (metrics: ScrollMetrics): boolean => distanceFromEnd(metrics) <= FOLLOW_DISTANCE;

export const seesNewest = (metrics: ScrollMetrics): boolean => distanceFromEnd(metrics) <= SEEN_DISTANCE;

/** Where a list opens: at the first unread message, free of the bar over it, or at its end. */
export function openingScrollTop(endTop: number, markerTop: number | undefined): number {
  return markerTop === undefined ? endTop : Math.min(endTop, Math.max(0, markerTop - BAR_HEIGHT));
}

/** The content's foot keeps its distance from the viewport's top, whatever happens above it. */
export function keptScrollTop(before: ScrollMetrics, scrollHeight: number): number {
  return Math.max(0, scrollHeight - (before.scrollHeight - before.scrollTop));
}

/** A row that fits stands in the middle; a taller one shows from its top. */
export function middleScrollTop(top: number, height: number, clientHeight: number): number {
  return Math.max(0, height > clientHeight ? top : top - (clientHeight - height) / 2);
}

/** The place of a list that goes along with its end, but not beyond an edit box in view whose top lies at `box`. */
export function followedScrollTop(before: ScrollMetrics, end: number, box: number | undefined): number {
  return box === undefined || box < before.scrollTop ? end : Math.min(end, box - EDIT_HEAD);
}

/** Brings an edit box into view by the shortest way, its top before its foot. `top` and `bottom` are in the viewport. */
export function editBoxScrollTop(scrollTop: number, top: number, bottom: number, clientHeight: number): number {
  const below = bottom - (clientHeight - EDIT_FOOT);
  const moved = below > 0 ? scrollTop + Math.min(below, Math.max(0, top)) : scrollTop;
  const above = top - (moved - scrollTop);
  return above < 0 ? moved + above : moved;
}
