/** Between a toast that has stood aside and the window's foot, its title band or what it would have hidden. */
const MARGIN = 16;
const BAND = 32;

const CONTROLS = [
  '[role="menu"]',
  '[aria-modal="true"]:not([inert]) :is(button, input, textarea)',
  // The room in which a message's text scrolls.
  '[data-bar]:has([role="textbox"]):not(:has([data-bar]))',
].join();

const sharedLength = (from: number, to: number, otherFrom: number, otherTo: number): number =>
  Math.max(0, Math.min(to, otherTo) - Math.max(from, otherFrom));

/**
 * Keeps a toast off an open menu, off the buttons and fields of a dialogue and off the text that is being written, also
 * those that come later, as far as there is another place for it. Gives what ends that.
 */
export function standAside(toast: HTMLElement): () => void {
  let moved = 0;
  const place = (): void => {
    const { left, right, top, bottom } = toast.getBoundingClientRect();
    const controls = [...document.querySelectorAll(CONTROLS)].map((control) => control.getBoundingClientRect());
    const hides = (by: number): number =>
      controls
        .map(
          (control) =>
            sharedLength(left, right, control.left, control.right) *
            sharedLength(top - moved + by, bottom - moved + by, control.top, control.bottom),
        )
        .reduce((sum, area) => sum + area, 0);
    if (hides(moved) === 0) return;
    const toFoot = window.innerHeight - MARGIN - (bottom - moved);
    const toBand = BAND + MARGIN - (top - moved);
    const highest = Math.min(...controls.map((control) => (control.bottom > top - moved ? control.top : Infinity)));
    const above = Math.max(toBand, highest - MARGIN - (bottom - moved));
    const [least = 0] = [0, toFoot, above, toBand].toSorted((one, other) => hides(one) - hides(other));
    moved = least;
    toast.style.translate = `0 ${moved}px`;
  };
  place();
  let frame = 0;
  const changes = new MutationObserver(() => {
    cancelAnimationFrame(frame);
    // What has come may only now take its place.
    frame = requestAnimationFrame(place);
  });
  changes.observe(document.body, { childList: true, subtree: true });
  return () => {
    changes.disconnect();
    cancelAnimationFrame(frame);
  };
}
