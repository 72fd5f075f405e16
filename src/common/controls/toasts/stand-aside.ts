/** Between a toast that has stood aside and the window's foot or its title band. */
const MARGIN = 16;
const BAND = 32;

const CONTROLS = '[role="menu"], [aria-modal="true"]:not([inert]) :is(button, input, textarea)';

/**
 * Keeps a toast off an open menu, and off the buttons and fields of a dialogue, where there is another place for it. What
 * opens under it takes the focus, and so is heard of. Gives what ends that.
 */
export function standAside(toast: HTMLElement): () => void {
  let moved = 0;
  const place = (): void => {
    const { left, right, top, bottom } = toast.getBoundingClientRect();
    const controls = [...document.querySelectorAll(CONTROLS)].map((control) => control.getBoundingClientRect());
    const isFree = (by: number): boolean =>
      !controls.some(
        (control) =>
          control.left < right &&
          control.right > left &&
          control.top < bottom - moved + by &&
          control.bottom > top - moved + by,
      );
    if (isFree(moved)) return;
    const toFoot = window.innerHeight - MARGIN - (bottom - moved);
    const toBand = BAND + MARGIN - (top - moved);
    moved = [0, toFoot, toBand].find(isFree) ?? 0;
    toast.style.translate = `0 ${moved}px`;
  };
  // A menu takes its place only after the focus.
  const placeSoon = (): void => void requestAnimationFrame(place);
  place();
  document.addEventListener("focusin", placeSoon);
  return () => document.removeEventListener("focusin", placeSoon);
}
