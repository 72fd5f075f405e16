import { type RefCallback, useCallback } from "react";
import { focusStop } from "./roving-focus.ts";

/**
 * Keeps the focus in a roving list when whatever holds it goes away, a row that the reader closed for instance: it moves
 * to the list's one tab stop. Takes the list's container.
 */
export function useKeptFocus(): RefCallback<HTMLElement> {
  return useCallback((list: HTMLElement | null) => {
    if (!list) return;
    let held: Element | undefined;
    const took = ({ target }: FocusEvent): void => {
      held = target instanceof Element ? target : undefined;
    };
    // An element that is being taken out loses the focus too, and may still be in the page then.
    const lost = (): void =>
      queueMicrotask(() => {
        if (held?.isConnected && held !== document.activeElement) held = undefined;
      });
    const changed = new MutationObserver(() => {
      if (!held || held.isConnected) return;
      held = undefined;
      if (document.activeElement === document.body) focusStop(list);
    });
    list.addEventListener("focusin", took);
    list.addEventListener("focusout", lost);
    changed.observe(list, { childList: true, subtree: true });
    return () => {
      changed.disconnect();
      list.removeEventListener("focusin", took);
      list.removeEventListener("focusout", lost);
    };
  }, []);
}
