import { useEffect } from "react";
import { useDialogSlots } from "./dialogs/dialog-slots.ts";
import { useLatest } from "./use-latest.ts";

/** Of what is open now, the newest last. */
const closers: ((event: KeyboardEvent) => void)[] = [];

/**
 * Closes a view or card of the workspace on Escape, the newest first, unless something over it has a use for the key. It
 * takes the key before the window does, where Escape marks a room as read.
 */
export function useEscapeCloses(close: () => void): void {
  const isCovered = useDialogSlots().stack.length > 0;
  const pressed = useLatest((event: KeyboardEvent) => {
    if (closers.at(-1) !== pressed || isCovered) return;
    if (event.key !== "Escape" || event.defaultPrevented || event.isComposing || event.repeat) return;
    event.preventDefault();
    close();
  });
  useEffect(() => {
    closers.push(pressed);
    document.addEventListener("keydown", pressed);
    return () => {
      closers.splice(closers.indexOf(pressed), 1);
      document.removeEventListener("keydown", pressed);
    };
  }, [pressed]);
}
