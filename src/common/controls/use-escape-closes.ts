import { useEffect } from "react";
import { useDialogSlots } from "../../common/controls/dialogs/dialog-slots.ts";
import { useLatest } from "../../common/controls/use-latest.ts";

/**
 * Closes a view of the workspace on Escape, unless something over it has a use for the key. It takes the key before the
 * window does, where Escape marks a room as read.
 */
export function useEscapeCloses(close: () => void): void {
  const isCovered = useDialogSlots().stack.length > 0;
  const pressed = useLatest((event: KeyboardEvent) => {
    if (event.key !== "Escape" || event.defaultPrevented || event.isComposing || event.repeat) return;
    event.preventDefault();
    close();
  });
  useEffect(() => {
    if (isCovered) return;
    document.addEventListener("keydown", pressed);
    return () => document.removeEventListener("keydown", pressed);
  }, [isCovered, pressed]);
}
