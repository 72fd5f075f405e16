import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { ValueStore } from "../../../common/core/value-store.ts";

/** What the keyboard has reached within a message: it goes back by Shift+Tab, and the buttons must stay for that. */
const REACHED_CONTROL = "[data-focused] :is(a, button, [role=button]):focus-visible";

/** Whether Shift is held anywhere in the window, told before any view answers the key. */
export function shiftHeld(): ReadableStore<boolean> {
  return new ValueStore(false, (receive) => {
    const keyed = ({ shiftKey }: KeyboardEvent): void =>
      receive(shiftKey && !document.activeElement?.matches(REACHED_CONTROL));
    const left = (): void => receive(false);
    window.addEventListener("keydown", keyed, true);
    window.addEventListener("keyup", keyed, true);
    window.addEventListener("blur", left);
    return () => {
      window.removeEventListener("keydown", keyed, true);
      window.removeEventListener("keyup", keyed, true);
      window.removeEventListener("blur", left);
      receive(false);
    };
  });
}
