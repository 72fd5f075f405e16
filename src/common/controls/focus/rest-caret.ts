const RESTS_AFTER_MS = 10_000;

let timer: ReturnType<typeof setTimeout> | undefined;
/** Around the box whose caret stands still. What an editor finds changed on itself it would take for an edit. */
let around: HTMLElement | undefined;

/**
 * Lets the caret blink for some seconds longer and then stand still: a window in which nothing else happens is drawn anew for
 * each blink. For the window's every key and press of the pointer.
 */
export function restCaret(): void {
  around?.style.removeProperty("caret-animation");
  around = undefined;
  clearTimeout(timer);
  timer = setTimeout(() => {
    around = document.activeElement?.parentElement ?? undefined;
    around?.style.setProperty("caret-animation", "manual");
  }, RESTS_AFTER_MS);
}
