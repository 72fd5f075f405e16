import { useEffect, useRef } from "react";
import { useDialogSlots } from "../../../common/controls/dialogs/use-dialog-layer.ts";

interface CaughtFocusProps {
  /** Moves the focus to where the reader goes on. */
  readonly onLost: () => void;
  /** What stands beside this: when it changes, the focus may have gone with it. */
  readonly beside?: unknown;
  /** Selects what gives the focus up once this is there. */
  readonly takesFrom?: string;
}

/** An entry of the places or their lists keeps the focus if it chose what is shown, but not a button beside them. */
const OTHER_ENTRIES = "nav :not([aria-current])";

/**
 * Catches the focus that went with the button, panel or dialogue which held it, so that whoever has just opened a
 * conversation or a thread can write at once. What was opened from a dialogue takes the focus in any case.
 */
export function CaughtFocus({ onLost, beside, takesFrom = OTHER_ENTRIES }: CaughtFocusProps) {
  const isCovered = useDialogSlots().stack.length > 0;
  const wasCovered = useRef(isCovered);
  const isNew = useRef(true);
  useEffect(() => {
    if (isCovered) return;
    const focused = document.activeElement ?? document.body;
    const isTaken = isNew.current && (wasCovered.current || focused.matches(takesFrom));
    isNew.current = false;
    if (isTaken || focused === document.body) onLost();
  }, [isCovered, onLost, beside, takesFrom]);
  return null;
}
