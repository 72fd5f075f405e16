/** The message that the reader was writing as they pressed the pointer last, and no key since. */
let written: HTMLElement | undefined;

/** What the pointer pressed last on the page itself, and all round it: cards and dialogues lead back to where they opened. */
let pressed: readonly EventTarget[] = [];

/** For the window's every key and press of the pointer, before it moves the focus. */
export function notePress(event: Event): void {
  const { activeElement } = document;
  const isWriting = activeElement instanceof HTMLElement && activeElement.isContentEditable;
  written = event.type === "pointerdown" && isWriting ? activeElement : undefined;
  if (event.type !== "pointerdown" || !(event.target instanceof Element)) return;
  if (!event.target.closest("[data-floating-card], [role=dialog]")) pressed = event.composedPath();
}

/**
 * Where the reader is, by what has the focus or is left of it. Mere words take no focus: whoever pressed some is there, and
 * not somewhere on the page, also once the words have gone.
 */
export const readersPlace = (focused: Element): Element =>
  pressed.find((place): place is Element => place instanceof Element && place.isConnected && focused.contains(place)) ??
  focused;

/**
 * Where the focus belongs after a card or dialogue that opens now. Whoever opened it by the pointer writes on: the button
 * would take their next space for a press.
 */
export const focusBefore = (): Element | null =>
  written && document.activeElement instanceof HTMLButtonElement ? written : document.activeElement;

/** What had the focus before a card or dialogue took it, by the element that took it. */
const before = new WeakMap<Element, Element | null>();

/** Notes what had the focus before `taker`, a card or a dialogue, took it. */
export function rememberFocusBefore(taker: Element, focused: Element | null): void {
  before.set(taker, focused);
}

/**
 * Where the focus belongs once it is given back to `element`. When the element went away with the card or dialogue
 * round it (a menu whose item opened a dialogue), that is what had the focus before that card; none when nothing of
 * the chain is left.
 */
function heirOfFocus(element: Element | null): HTMLElement | undefined {
  let heir = element;
  while (heir && !heir.isConnected) {
    let taker: Element | null = heir;
    while (taker && !before.has(taker)) taker = taker.parentElement;
    heir = (taker && before.get(taker)) ?? null;
  }
  return heir instanceof HTMLElement ? heir : undefined;
}

let givenBack: Element | undefined;

function forget(): void {
  givenBack = undefined;
}

/** Gives the focus back to `element` or its heir, as a card or dialogue does that goes. */
export function giveFocusBack(element: Element | null, options?: FocusOptions): void {
  const heir = heirOfFocus(element);
  if (!heir) return;
  heir.focus(options);
  givenBack = heir;
  document.addEventListener("keydown", forget, { capture: true, once: true });
  document.addEventListener("pointerdown", forget, { capture: true, once: true });
}

/** Whether `element` has the focus only because it was given back, and the reader has pressed nothing since. */
export const wasGivenBack = (element: Element): boolean => element === givenBack;
