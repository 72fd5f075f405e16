import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { EmojiGrid } from "./emoji-grid.ts";

interface ListScrolling {
  readonly scroller: RefObject<HTMLDivElement | null>;
  readonly scrollTop: number;
  readonly scrollTo: (offset: number) => void;
  /** Takes the place to which the reader has scrolled. */
  readonly scrolled: () => void;
}

/**
 * Where the picker's list stands. A place that the picker asks for counts at once, so that the rows there are drawn,
 * and the list follows once they are.
 */
export function useListScrolling(grid: EmojiGrid): ListScrolling {
  const scroller = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState({ top: 0, isAsked: false });

  // biome-ignore lint/correctness/useExhaustiveDependencies(grid): a list that was shorter could not stand there yet.
  useLayoutEffect(() => {
    if (place.isAsked && scroller.current) scroller.current.scrollTop = place.top;
  }, [place, grid]);

  return {
    scroller,
    scrollTop: place.top,
    scrollTo: (top) => setPlace({ top, isAsked: true }),
    scrolled: () => setPlace({ top: scroller.current?.scrollTop ?? 0, isAsked: false }),
  };
}
