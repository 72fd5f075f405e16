import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { ValueStore } from "../../../common/core/value-store.ts";

/** What the keyboard has reached within its message: it goes back by Shift+Tab, and the buttons must stay for that. */
const REACHED_CONTROL = '[data-focused="true"] :is(a, button, [role=button]):focus-visible';

/** Whether Shift is held anywhere in the window, and no other key with it, told before any view answers the key. */
export function shiftHeld(): ReadableStore<boolean> {
  return new ValueStore(false, (receive) => {
    const pressed = ({ key }: KeyboardEvent): void =>
      receive(key === "Shift" && !document.activeElement?.matches(REACHED_CONTROL));
    const released = ({ key }: KeyboardEvent): void => {
      if (key === "Shift") receive(false);
    };
    const left = (): void => receive(false);
    window.addEventListener("keydown", pressed, true);
    window.addEventListener("keyup", released, true);
    window.addEventListener("blur", left);
    return () => {
      window.removeEventListener("keydown", pressed, true);
      window.removeEventListener("keyup", released, true);
      window.removeEventListener("blur", left);
      receive(false);
    };
  });
}
