import { type RefObject, useEffect, useState } from "react";
import { metricsOf, nearsEnd } from "../../common/controls/focus/scroll-metrics.ts";

/** How many rows are drawn at first, and more each time the end comes near. */
const ROWS_AT_A_TIME = 60;

/**
 * How much of a long list is drawn: its beginning, and more as the reader goes down it. It begins anew, scrolled to the
 * top, with every `list`, so that a search in thousands of rows stays quick.
 */
export function useGrowingRows(list: unknown, scroller: RefObject<HTMLElement | null>) {
  const [drawn, setDrawn] = useState({ list, count: ROWS_AT_A_TIME });
  const count = drawn.list === list ? drawn.count : ROWS_AT_A_TIME;
  // biome-ignore lint/correctness/useExhaustiveDependencies(list): each list is read from its top.
  useEffect(() => {
    if (scroller.current) scroller.current.scrollTop = 0;
  }, [list, scroller]);
  /** Draws at least the rows up to that index. */
  const reach = (index: number): void => {
    if (index >= count) setDrawn({ list, count: index + ROWS_AT_A_TIME });
  };
  const scrolled = (): void => {
    if (scroller.current && nearsEnd(metricsOf(scroller.current))) reach(count);
  };
  return { count, reach, scrolled };
}
