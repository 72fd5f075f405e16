import { type RefObject, useEffect, useEffectEvent } from "react";

/** The keys by which a button is pressed; Tab leads away from it. */
const PRESSES = ["Enter", " "];

/**
 * For a menu that is not there yet: whoever presses something else meanwhile no longer waits for it, and it must not
 * come up under their hands. Presses on what opened the menu are its own to answer.
 */
export function useCallingOff(
  isWaiting: boolean,
  onCallOff: () => void,
  opener: RefObject<Element | null> | undefined,
): void {
  const pressed = useEffectEvent((event: Event) => {
    const isOnOpener = event.target instanceof Node && opener?.current?.contains(event.target);
    const isKey = event instanceof KeyboardEvent;
    const isOpeners = isOnOpener && (!isKey || PRESSES.includes(event.key));
    if (!isOpeners && !(isKey && event.repeat)) onCallOff();
  });
  useEffect(() => {
    if (!isWaiting) return;
    const press = (event: Event): void => pressed(event);
    document.addEventListener("pointerdown", press, true);
    document.addEventListener("keydown", press, true);
    return () => {
      document.removeEventListener("pointerdown", press, true);
      document.removeEventListener("keydown", press, true);
    };
  }, [isWaiting]);
}
