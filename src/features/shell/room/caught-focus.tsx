import { useEffect, useRef } from "react";
import { useDialogSlots } from "../../../common/controls/dialogs/use-dialog-layer.ts";

interface CaughtFocusProps {
  /** Moves the focus to where the reader goes on. */
  readonly onLost: () => void;
  /** What stands beside the box: when it goes, the focus may have gone with it. */
  readonly beside?: string | undefined;
}

/**
 * Catches the focus that went with the button, panel or dialogue which held it, so that whoever has just opened a
 * conversation or a thread can write at once. What was opened from a dialogue takes the focus in any case.
 */
export function CaughtFocus({ onLost, beside }: CaughtFocusProps) {
  const isCovered = useDialogSlots().stack.length > 0;
  const isDue = useRef(isCovered);
  useEffect(() => {
    if (isCovered) return;
    if (isDue.current || document.activeElement === document.body) onLost();
    isDue.current = false;
  }, [isCovered, onLost, beside]);
  return null;
}
