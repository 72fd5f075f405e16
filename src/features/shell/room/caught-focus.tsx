import { useEffect } from "react";
import { useDialogSlots } from "../../../common/controls/dialogs/use-dialog-layer.ts";

interface CaughtFocusProps {
  /** Moves the focus to where the reader goes on. */
  readonly onLost: () => void;
}

/**
 * Catches the focus that went with the button or panel which held it, once when this is mounted and after each
 * dialogue. Whoever has just opened a conversation or a thread can write at once.
 */
export function CaughtFocus({ onLost }: CaughtFocusProps) {
  const isCovered = useDialogSlots().stack.length > 0;
  useEffect(() => {
    if (!isCovered && document.activeElement === document.body) onLost();
  }, [isCovered, onLost]);
  return null;
}
