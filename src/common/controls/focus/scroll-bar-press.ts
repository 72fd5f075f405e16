const SCROLLS = /auto|scroll/;

/**
 * Leaves the focus where it is when the pointer presses a scroll bar: whoever scrolls a list while they search it types
 * on. For the window's "mousedown".
 */
export function keepFocusAtScrollBar(event: MouseEvent): void {
  const { target, offsetX, offsetY } = event;
  if (!(target instanceof HTMLElement)) return;
  const { overflowX, overflowY } = getComputedStyle(target);
  const isOnBar =
    (SCROLLS.test(overflowY) && offsetX >= target.clientWidth) ||
    (SCROLLS.test(overflowX) && offsetY >= target.clientHeight);
  if (isOnBar) event.preventDefault();
}
