import { useEffect, useEffectEvent } from "react";
import { readersPlace } from "../../../common/controls/focus/focus-memory.ts";
import { writesByMethod } from "../../../common/core/composing.ts";
import { latinKeyOf } from "../../../shared/shortcuts/shortcut-catalogue.ts";

/** Where letters have a meaning of their own. */
const TAKES_LETTERS =
  "input, textarea, select, [contenteditable], [role=menu], [role=listbox], [role=dialog], [data-floating-card]";

const ACTS = ["keydown", "keypress", "click"] as const;

/** Marks the column of an open thread, whose own message box takes what is typed there. */
export const THREAD_COLUMN = "data-thread-column";

export const isInThread = (target: Element): boolean => readersPlace(target).closest(`[${THREAD_COLUMN}]`) !== null;

/** Whether the press pastes, or has come to a letter: of those that are put together from several keys only the last has. */
function typesText(event: KeyboardEvent): boolean {
  const isPlain = !(event.ctrlKey || event.metaKey || event.altKey) || event.getModifierState("AltGraph");
  if (event.type === "keypress") return isPlain && event.key.length === 1 && event.key !== " ";
  return !isPlain && !event.altKey && latinKeyOf(event) === "v";
}

/**
 * An input method takes no letter before a text has the focus: the first one would stand there as its key. So whoever
 * writes with one gets the focus there already with a click that leaves it nowhere.
 */
const leavesFocusNowhere = (): boolean =>
  writesByMethod() && document.activeElement === document.body && document.getSelection()?.type !== "Range";

/**
 * Whoever has just chosen a room or pressed a button can go on typing: `focus` puts the focus into the message box in
 * time for the letter, or for what is pasted. `takes` tells whether a press there is meant for this box.
 */
export function useTypingAnywhere(takes: (target: Element) => boolean, focus: () => void): void {
  const acted = useEffectEvent((event: KeyboardEvent | MouseEvent) => {
    const { target } = event;
    if (event.defaultPrevented || !(target instanceof Element) || target.closest(TAKES_LETTERS)) return;
    const isMeant = event instanceof KeyboardEvent ? typesText(event) : leavesFocusNowhere();
    if (isMeant && takes(target)) focus();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent | MouseEvent): void => acted(event);
    for (const act of ACTS) document.addEventListener(act, listen);
    return () => {
      for (const act of ACTS) document.removeEventListener(act, listen);
    };
  }, []);
}
