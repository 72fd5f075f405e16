import type { MouseEvent } from "react";

/** Where a right-click menu opens, and the box of the element that it is about. */
export type OpenContextMenu = (point: { readonly x: number; readonly y: number }, target: DOMRect) => void;

/**
 * The handler that opens a view's own menu in place of the system's, on a right click at the pointer, on the menu key
 * or Shift+F10 at the lower left corner of what has the focus. None without a menu.
 */
export function contextMenuOf(onMenu: OpenContextMenu | undefined): ((event: MouseEvent) => void) | undefined {
  return onMenu && ((event) => openContextMenu(event, onMenu));
}

function openContextMenu(event: MouseEvent, onMenu: OpenContextMenu): void {
  const { currentTarget, target } = event;
  // An element inside this one may have opened its menu, and a card opened from this one sends its clicks up here.
  if (event.defaultPrevented || !(target instanceof Node && currentTarget.contains(target))) return;
  event.preventDefault();
  onMenu(
    isFromKeyboard(event) ? cornerOfFocus(currentTarget) : { x: event.clientX, y: event.clientY },
    currentTarget.getBoundingClientRect(),
  );
}

/** The engine names no button for a menu that the keyboard asked for. */
const isFromKeyboard = ({ button }: MouseEvent): boolean => button < 0;

function cornerOfFocus(element: Element): { readonly x: number; readonly y: number } {
  const focused = document.activeElement;
  const { left, bottom } = (focused && element.contains(focused) ? focused : element).getBoundingClientRect();
  return { x: left, y: bottom };
}
