import { useEffect, useEffectEvent } from "react";
import { isShortcutPressed, type ShortcutId } from "../../../shared/shortcuts/shortcut-catalogue.ts";

/**
 * Runs `act` when a key that passes is pressed anywhere in the window, once for a key that is held, in place of what the
 * engine does with the press. Off duty it leaves the press alone.
 */
export function useWindowKey(passes: (event: KeyboardEvent) => boolean, act: () => void, onDuty = true): void {
  const pressed = useEffectEvent((event: KeyboardEvent) => {
    if (!passes(event)) return;
    event.preventDefault();
    if (!event.repeat) act();
  });
  useEffect(() => {
    if (!onDuty) return;
    const listen = (event: KeyboardEvent): void => pressed(event);
    document.addEventListener("keydown", listen);
    return () => document.removeEventListener("keydown", listen);
  }, [onDuty]);
}

/** The same for a shortcut of the catalogue. */
export function useWindowShortcut(id: ShortcutId, act: () => void, onDuty = true): void {
  useWindowKey((event) => isShortcutPressed(event, id), act, onDuty);
}
