import { type RefObject, useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";

/** Rows from the first to the one before `to`. */
interface RowRange {
  readonly from: number;
  readonly to: number;
}

const NO_ROWS: RowRange = { from: 0, to: 0 };

/**
 * The rows in view with up to half a view more on either side, given where the view begins and how high it is, both in
 * rows. The range moves on in steps, so that few movements of the list change it.
 */
export function rowsNear(first: number, height: number): RowRange {
  const step = Math.max(1, Math.floor(height / 4));
  return {
    from: Math.max(0, Math.floor((first - height / 2) / step) * step),
    to: Math.ceil((first + 1.5 * height) / step) * step,
  };
}

/** The places of the rows of a group that are drawn: those in the range, and the one that Tab reaches. */
export function drawnRows(count: number, { from, to }: RowRange, stop: number): readonly number[] {
  const [first, end] = [Math.min(Math.max(from, 0), count), Math.min(Math.max(to, 0), count)];
  const rows = Array.from({ length: Math.max(0, end - first) }, (_, index) => first + index);
  if (stop < 0 || stop >= count || rows.includes(stop)) return rows;
  return stop < first ? [stop, ...rows] : [...rows, stop];
}

/**
 * Follows which rows of a long list are near the view. All its rows are equally high, whatever that height is; `count`
 * of them make up `list`, which `scroller` scrolls.
 */
export function useRowsInView(
  scroller: RefObject<HTMLElement | null>,
  list: RefObject<HTMLElement | null>,
  count: number,
): RowRange {
  const [range, setRange] = useState(NO_ROWS);
  useLayoutEffect(() => {
    const [view, rows] = [scroller.current, list.current];
    if (!view || !rows || count === 0) return;
    const read = (): void => {
      const rowHeight = rows.offsetHeight / count;
      const first = (view.getBoundingClientRect().top - rows.getBoundingClientRect().top) / rowHeight;
      const next = rowsNear(first, view.clientHeight / rowHeight);
      setRange((before) => (before.from === next.from && before.to === next.to ? before : next));
    };
    read();
    // In the same frame: a list that is thrown far would show a gap before its rows.
    const scrolled = (): void => flushSync(read);
    const resizes = new ResizeObserver(read);
    resizes.observe(view);
    resizes.observe(rows);
    view.addEventListener("scroll", scrolled, { passive: true });
    return () => {
      resizes.disconnect();
      view.removeEventListener("scroll", scrolled);
    };
  }, [scroller, list, count]);
  return range;
}
