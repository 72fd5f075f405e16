/*
 * Redraws a component when its window gains or loses focus; the events only prompt a new look at
 * what the document says.
 */
import { useSyncExternalStore } from "react";

function follow(changed: () => void): () => void {
  window.addEventListener("focus", changed);
  window.addEventListener("blur", changed);
  return () => {
    window.removeEventListener("focus", changed);
    window.removeEventListener("blur", changed);
  };
}

/** Whether the page's window has the keyboard focus. */
export const useWindowActive = (): boolean => useSyncExternalStore(follow, () => document.hasFocus());
