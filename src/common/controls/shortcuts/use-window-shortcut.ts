import { useEffect, useEffectEvent } from "react";
import { isShortcutPressed, type ShortcutId } from "../../../shared/shortcuts/shortcut-catalogue.ts";

/** Whoever pressed a key longer ago has given it up. */
const WAITS_MS = 5000;

/** The last key that was pressed before anything heard the window's keys. */
let early: KeyboardEvent | undefined;

/** Notes a press at a start, so that a shortcut isn't lost. Whoever types on behind it has given it up. */
export const noteEarlyKey = (press: KeyboardEvent): void => {
  early = press;
};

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
  const takeEarly = useEffectEvent(() => {
    if (!early || performance.now() - early.timeStamp > WAITS_MS || !passes(early)) return;
    early = undefined;
    act();
  });
  useEffect(() => {
    if (!onDuty) return;
    window.removeEventListener("keydown", noteEarlyKey);
    takeEarly();
    const listen = (event: KeyboardEvent): void => pressed(event);
    document.addEventListener("keydown", listen);
    return () => document.removeEventListener("keydown", listen);
  }, [onDuty]);
}

/** Runs `act` when a shortcut of the catalogue is pressed anywhere in the window, in place of what the engine does. */
export function useWindowShortcut(id: ShortcutId, act: () => void, onDuty = true): void {
  useWindowKey((event) => isShortcutPressed(event, id), act, onDuty);
}
