import { useEffect, useEffectEvent, useRef } from "react";
import { useDialogSlots } from "../../../common/controls/dialogs/dialog-slots.ts";
import { wasGivenBack } from "../../../common/controls/focus/focus-memory.ts";
import { watchFocus } from "../../../common/controls/focus/watch-focus.ts";

interface CaughtFocusProps {
  /** Moves the focus to where the reader goes on. */
  readonly onLost: () => void;
  /** Whether this catches a focus that is lost there; else it catches every one. */
  readonly catches?: (where: Element) => boolean;
  /** Selects what gives the focus up once this is there. */
  readonly takesFrom?: string;
  /** A change of this may bring what the focus can be moved to. */
  readonly target?: unknown;
}

/** An entry of the places or their lists keeps the focus if it chose what is shown, but not a button beside them. */
const OTHER_ENTRIES = "nav :not([aria-current])";

/** Whoever chose with the pointer does not go on in the list by keyboard either. */
export const OTHER_OR_POINTED = `${OTHER_ENTRIES}, :not(:focus-visible)`;

/**
 * Catches the focus that goes with the button, panel or dialogue which held it, so that whoever has just opened a
 * conversation or a thread can write at once. What was opened from a dialogue takes the focus in any case.
 */
export function CaughtFocus({ onLost, catches, takesFrom = OTHER_ENTRIES, target }: CaughtFocusProps) {
  const isCovered = useDialogSlots().stack.length > 0;
  const wasCovered = useRef(isCovered);
  const isNew = useRef(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies(target): a focus that was lost may have somewhere to go only then.
  useEffect(() => {
    if (isCovered) return;
    const focused = document.activeElement ?? document.body;
    const isTaken = isNew.current && (wasCovered.current || wasGivenBack(focused) || focused.matches(takesFrom));
    isNew.current = false;
    if (isTaken || focused === document.body) onLost();
  }, [isCovered, onLost, takesFrom, target]);

  const lost = useEffectEvent((where: Element) => {
    if (catches?.(where) ?? true) onLost();
  });
  useEffect(() => watchFocus(document.body, (where) => lost(where)), []);
  return null;
}
