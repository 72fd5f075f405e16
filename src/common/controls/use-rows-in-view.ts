import { type RefObject, useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";
import { useLatest } from "./use-latest.ts";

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
function rowsNear(first: number, height: number): RowRange {
  const step = Math.max(1, Math.floor(height / 4));
  return {
    from: Math.max(0, Math.floor((first - height / 2) / step) * step),
    to: Math.ceil((first + 1.5 * height) / step) * step,
  };
}

/** The places of those of `count` rows that are drawn, in order: the ones in the range, and those that always are. */
export function drawnRows(count: number, { from, to }: RowRange, ...always: readonly number[]): readonly number[] {
  const [first, end] = [Math.min(Math.max(from, 0), count), Math.min(Math.max(to, 0), count)];
  const rows = new Set(Array.from({ length: Math.max(0, end - first) }, (_, index) => first + index));
  for (const index of always) if (index >= 0 && index < count) rows.add(index);
  return [...rows].sort((one, other) => one - other);
}

/**
 * For virtualised lists: follows which rows of a long one are near the view of `scroller`. `rowAt` gives how many rows of
 * `list` stand in so many of its pixels from the top; as long as it is missing, none is near.
 */
export function useRowsInView(
  scroller: RefObject<HTMLElement | null>,
  list: RefObject<HTMLElement | null>,
  rowAt: ((list: HTMLElement, pixels: number) => number) | undefined,
): RowRange {
  const [range, setRange] = useState(NO_ROWS);
  const isReady = rowAt !== undefined;
  const read = useLatest((): void => {
    const [view, rows] = [scroller.current, list.current];
    if (!view || !rows || !rowAt) return;
    const top = view.getBoundingClientRect().top - rows.getBoundingClientRect().top;
    const first = rowAt(rows, top);
    const next = rowsNear(first, rowAt(rows, top + view.clientHeight) - first);
    setRange((before) => (before.from === next.from && before.to === next.to ? before : next));
  });
  useLayoutEffect(() => {
    const view = scroller.current;
    if (!view || !isReady) return;
    read();
    // In the same frame: a list that is thrown far would show a gap before its rows.
    const readAtOnce = (): void => flushSync(read);
    const resizes = new ResizeObserver(readAtOnce);
    resizes.observe(view);
    // Whatever stands over the list moves it too.
    if (view.firstElementChild) resizes.observe(view.firstElementChild);
    view.addEventListener("scroll", readAtOnce, { passive: true });
    return () => {
      resizes.disconnect();
      view.removeEventListener("scroll", readAtOnce);
    };
  }, [scroller, isReady, read]);
  return range;
}
