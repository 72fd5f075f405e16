import { type KeyboardEvent, useCallback, useState } from "react";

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

/** The index that a key moves the focus to, or none for a key that moves nothing. */
export function rovedIndex(index: number, key: string, count: number): number | undefined {
  const last = count - 1;
  switch (key) {
    case "ArrowDown":
      return Math.min(index + 1, last);
    case "ArrowUp":
      return Math.max(index - 1, 0);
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

/** Puts the focus on the tab stop of the roving list in `container`. */
export function focusStop(container: Element | null): void {
  container?.querySelector<HTMLElement>(`[${ITEM}][tabindex="0"]`)?.focus({ preventScroll: true });
}

function moveFocus(event: KeyboardEvent): void {
  const { target, currentTarget } = event;
  if (event.nativeEvent.isComposing || !(target instanceof Node)) return;
  const items = [...currentTarget.querySelectorAll<HTMLElement>(`[${ITEM}]`)];
  const index = items.findIndex((item) => item.contains(target));
  if (index < 0) return;
  const next = rovedIndex(index, event.key, items.length);
  if (next === undefined) return;
  event.preventDefault();
  items[next]?.focus();
}

/** Makes a list one stop of the Tab order, within which the arrow keys, Home and End move the focus. */
export function useRovingFocus(keys: readonly string[]): RovingFocus {
  const [current, setCurrent] = useState<string>();
  const focused = useCallback((key: string) => setCurrent(key), []);
  const stop = current !== undefined && keys.includes(current) ? current : keys[0];
  return { onKeyDown: moveFocus, stop, focused, itemProps: (key) => rovingItemProps(key, key === stop, focused) };
}
