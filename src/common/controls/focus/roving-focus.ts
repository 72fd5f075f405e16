import { type KeyboardEvent, useState } from "react";
import { flushSync } from "react-dom";
import { useLatest } from "../use-latest.ts";

const ITEM = "data-roving-item";

/** What one item of a roving list takes. */
export interface RovingItemProps {
  readonly tabIndex: 0 | -1;
  readonly onFocus: () => void;
  readonly "data-roving-item": "";
}

export interface RovingFocus {
  /** Goes on the list's container. */
  readonly onKeyDown: (event: KeyboardEvent) => void;
  /** The key of the one item that Tab reaches. */
  readonly stop: string | undefined;
  /** Notes that the item of this key took the focus. */
  readonly focused: (key: string) => void;
  readonly itemProps: (key: string) => RovingItemProps;
}

/** The index that a key moves the focus to, or none for a key that moves nothing. A page has so many items. */
export function rovedIndex(index: number, key: string, count: number, page = 0): number | undefined {
  const last = count - 1;
  switch (key) {
    case "ArrowDown":
      return Math.min(index + 1, last);
    case "ArrowUp":
      return Math.max(index - 1, 0);
    case "PageDown":
      return page === 0 ? undefined : Math.min(index + page, last);
    case "PageUp":
      return page === 0 ? undefined : Math.max(index - page, 0);
    case "Home":
      return 0;
    case "End":
      return last;
    default:
      return undefined;
  }
}

export function rovingItemProps(key: string, isStop: boolean, focused: (key: string) => void): RovingItemProps {
  return { tabIndex: isStop ? 0 : -1, onFocus: () => focused(key), [ITEM]: "" };
}

const stopIn = (container: Element | null) =>
  container?.querySelector<HTMLElement>(`[${ITEM}][tabindex="0"]`) ?? undefined;

/** How many items as high as this one the view shows, but for the one that stays in view as the page is turned. */
function itemsOfPage(item: Element): number {
  const viewHeight = item.closest("[data-bar]")?.clientHeight ?? 0;
  return Math.max(1, Math.floor(viewHeight / (item.closest("li") ?? item).getBoundingClientRect().height) - 1);
}

/** Puts the focus on the tab stop of the roving list in `container`. */
export function focusStop(container: Element | null): void {
  stopIn(container)?.focus({ preventScroll: true });
}

/**
 * Makes a list one stop of the Tab order by a roving tabindex: the arrow keys, Home, End and the page keys move the focus
 * within it. The list draws the item of its stop wherever it is scrolled to, and may leave out others that are far from
 * its view. Where that item goes away, the first one is the stop, or in a long list its neighbour.
 */
export function useRovingFocus(keys: readonly string[], next: "First" | "Neighbour" = "First"): RovingFocus {
  const [current, setCurrent] = useState<{ readonly key: string; readonly index: number }>();
  const focused = useLatest((key: string) => setCurrent({ key, index: keys.indexOf(key) }));
  const neighbour = next === "Neighbour" && current ? Math.min(current.index, keys.length - 1) : 0;
  const stop = current && keys.includes(current.key) ? current.key : keys[neighbour];
  const onKeyDown = (event: KeyboardEvent): void => {
    const { key, target, currentTarget, nativeEvent } = event;
    if (event.defaultPrevented || nativeEvent.isComposing || !(target instanceof Element)) return;
    const pressed = target.closest(`[${ITEM}]`);
    if (stop === undefined || pressed === null || !currentTarget.contains(pressed)) return;
    const index = rovedIndex(keys.indexOf(stop), key, keys.length, itemsOfPage(pressed));
    if (index === undefined) return;
    event.preventDefault();
    flushSync(() => focused(keys[index] ?? ""));
    focusStop(currentTarget);
    const item = stopIn(currentTarget);
    // The row's own margins tell what lies over the list's ends.
    (item?.closest("li") ?? item)?.scrollIntoView({ block: "nearest" });
  };
  return { onKeyDown, stop, focused, itemProps: (key) => rovingItemProps(key, key === stop, focused) };
}
