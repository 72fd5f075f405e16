import { type RefCallback, useCallback } from "react";
import { focusStop } from "./roving-focus.ts";
import { watchFocus } from "./watch-focus.ts";

/**
 * Keeps the focus in a roving list when whatever holds it goes away, a row that the reader closed for instance: it moves
 * to the list's one tab stop. Takes the list's container.
 */
export function useKeptFocus(): RefCallback<HTMLElement> {
  return useCallback((list: HTMLElement | null) => {
    if (list) return watchFocus(list, () => focusStop(list));
  }, []);
}
