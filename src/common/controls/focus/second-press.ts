let pressedIn: Element | null = null;

/**
 * Has the second press of a double click do nothing where the first one opened or closed a dialogue: it would take the
 * keyboard from what has come under the pointer, and select a word there. For the window's "mousedown".
 */
export function holdSecondPress(event: MouseEvent): void {
  const dialog = event.target instanceof Element ? event.target.closest("[role=dialog]") : null;
  if (event.detail < 2) pressedIn = dialog;
  else if (dialog !== pressedIn) event.preventDefault();
}
