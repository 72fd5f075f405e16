import { useEffect, useLayoutEffect, useRef } from "react";

/**
 * Buttons lose the focus when they are disabled or go away while something runs. Once `busy` is over, this gives it
 * back to what had it before, unless it is elsewhere by then.
 */
export function useFocusBack(busy: boolean): void {
  const before = useRef<Element | null>(null);
  useLayoutEffect(() => {
    if (busy) before.current = document.activeElement;
  }, [busy]);
  useEffect(() => {
    if (busy) return;
    const element = before.current;
    before.current = null;
    if (document.activeElement === document.body && element instanceof HTMLElement) element.focus();
  }, [busy]);
}
