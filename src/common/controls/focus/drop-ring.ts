/**
 * Takes the ring off a button that the keyboard focused when the pointer presses it: the engine leaves it there, since
 * such a press moves no focus. For the window's "mousedown", behind everybody who may keep the press from focusing.
 */
export function dropRing({ defaultPrevented, target }: MouseEvent): void {
  const focused = document.activeElement;
  const isPressed = focused instanceof HTMLButtonElement && target instanceof Node && focused.contains(target);
  // The press gives the focus back at once.
  if (isPressed && !defaultPrevented && focused.matches(":focus-visible")) focused.blur();
}
