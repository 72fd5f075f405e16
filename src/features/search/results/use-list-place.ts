import { type RefObject, useLayoutEffect, useRef } from "react";
import type { SearchRun, SearchRunState } from "./use-search-run.ts";

interface TilePlace {
  readonly tile: Element;
  /** From the list's beginning, in pixels. */
  readonly top: number;
  readonly bottom: number;
}

function placesIn(list: Element): readonly TilePlace[] {
  const start = list.getBoundingClientRect().top - list.scrollTop;
  return [...list.querySelectorAll("li")].map((tile) => {
    const { top, bottom } = tile.getBoundingClientRect();
    return { tile, top: top - start, bottom: bottom - start };
  });
}

/**
 * Puts the list where the reader has left it: once for each answer, and again when the panel comes back from behind a
 * thread. What they are at stays there while more comes round it.
 */
export function useListPlace(list: RefObject<HTMLElement | null>, run: SearchRun): void {
  const { state } = run;
  const shown = useRef<SearchRunState>(undefined);
  const before = useRef<readonly TilePlace[]>([]);
  useLayoutEffect(() => {
    if (!list.current) return;
    const places = placesIn(list.current);
    if (shown.current !== state) {
      shown.current = state;
      const top = run.scrollTop();
      // Whoever is at the top sees what comes there, as older messages do that the homeserver adds to the oldest.
      const read =
        top > 0 && state.kind === "Found" && state.hasGrown && before.current.find(({ bottom }) => bottom > top);
      const now = read && places.find(({ tile }) => tile === read.tile);
      list.current.scrollTop = now ? top + now.top - read.top : top;
    }
    before.current = places;
  });
}
