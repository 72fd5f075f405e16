import { useEffect, useEffectEvent } from "react";
import { latinKeyOf } from "../../../shared/shortcuts/shortcut-catalogue.ts";

/** Where letters have a meaning of their own. */
const TAKES_LETTERS =
  "input, textarea, select, [contenteditable], [role=menu], [role=listbox], [role=dialog], [data-floating-card]";

/** Marks the column of an open thread, whose own message box takes what is typed there. */
export const THREAD_COLUMN = "data-thread-column";

export const isInThread = (target: Element): boolean => target.closest(`[${THREAD_COLUMN}]`) !== null;

/** Whether the press types something, or pastes. */
function typesText(event: KeyboardEvent): boolean {
  if (event.defaultPrevented || event.isComposing) return false;
  if ((event.ctrlKey || event.metaKey || event.altKey) && !event.getModifierState("AltGraph"))
    return !event.altKey && latinKeyOf(event) === "v";
  return event.key.length === 1 && event.key !== " ";
}

/**
 * Whoever has just chosen a room or pressed a button can go on typing: `focus` puts the focus into the message box in
 * time for the letter, or for what is pasted. `takes` tells whether a press there is meant for this box.
 */
export function useTypingAnywhere(takes: (target: Element) => boolean, focus: () => void): void {
  const pressed = useEffectEvent((event: KeyboardEvent) => {
    const { target } = event;
    if (!typesText(event) || !(target instanceof Element) || target.closest(TAKES_LETTERS)) return;
    if (takes(target)) focus();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent): void => pressed(event);
    document.addEventListener("keydown", listen);
    return () => document.removeEventListener("keydown", listen);
  }, []);
}
