/** Where the reader writes. */
const TEXT_BOX = "input, textarea, [contenteditable]";

/** Marks the box that takes what is written for a room that is still to open, which keeps nobody where they are. */
export const FOR_COMING = "data-for-coming";

/** Whoever has just ended a sentence may be about to begin the next one. */
const BETWEEN_SENTENCES_MS = 5000;

let acts = 0;
let presses = 0;
let wasKey = false;
let writings = 0;
let lastWritingMs = Number.NEGATIVE_INFINITY;
/** How many of the writings were in each dialogue or card. */
const writingsIn = new WeakMap<Element, number>();

const dialogOf = (element: Element | null): Element | undefined => element?.closest("[role=dialog]") ?? undefined;

/** For the window's every key and press of the pointer, before anybody acts on it. */
export function noteInput({ target, type }: Event): void {
  acts += 1;
  wasKey = type === "keydown";
  if (!wasKey) presses += 1;
  if (target instanceof Element && target.closest(TEXT_BOX)) noteWriting(target);
}

/** For every change that the reader makes to a text: not each begins with a press in its box. */
export function noteWriting(box: Element): void {
  if (box.closest(`[${FOR_COMING}]`)) return;
  writings += 1;
  lastWritingMs = performance.now();
  const dialog = dialogOf(box);
  if (dialog) writingsIn.set(dialog, (writingsIn.get(dialog) ?? 0) + 1);
}

/** Whether the reader has pressed anything in this window. The engine's own mark of it is set at every load. */
export const hasHadInput = (): boolean => acts > 0;

/** Whether the reader does it by keyboard, and so goes on from wherever the focus is put. */
export const isByKeyboard = (): boolean => wasKey;

/**
 * The one rule for whatever moves the focus after a wait: it does so only if the reader has pressed nothing since they
 * asked for it. Taken before the wait, the function says afterwards whether that holds:
 *
 *     const isStillIdle = stillIdle();
 *     await core.saveEdit(key, text);
 *     if (isStillIdle()) box.focus();
 */
export function stillIdle(): () => boolean {
  const before = acts;
  return () => acts === before;
}

/**
 * `stillIdle` for a view that holds the keys until it is there: tells whether the reader has pressed nothing with the
 * pointer, which alone can lead them away.
 */
export function stillUnpressed(): () => boolean {
  const before = presses;
  return () => presses === before;
}

/**
 * `stillIdle` for what a reader who writes must keep: tells whether they have turned to no text box since. The fields of the
 * dialogue in which they ask are part of what they ask for.
 */
export function stillNotWriting(): () => boolean {
  const asking = dialogOf(document.activeElement);
  const elsewhere = (): number => writings - ((asking && writingsIn.get(asking)) ?? 0);
  const before = elsewhere();
  return () => elsewhere() === before && !isAboutToWrite(asking);
}

/** Whether a dialogue or card has come up with the keyboard in its field, the search for an emoji for instance. */
function isAboutToWrite(asking: Element | undefined): boolean {
  const field = document.activeElement;
  const dialog = dialogOf(field);
  return dialog !== undefined && dialog !== asking && field?.matches(TEXT_BOX) === true;
}

/** Whether the reader is in the box that takes what is written for a room that is still to open. */
export const writesForComing = (): boolean => Boolean(document.activeElement?.closest(`[${FOR_COMING}]`));

/** How much the reader has written, to be compared with what it was before. */
export const writingsSoFar = (): number => writings;

/** Whether the reader writes: the message box that has the keyboard holds words, or a card over it asks for some. */
export function hasWordsInHand(): boolean {
  const field = document.activeElement;
  const isMessage = field instanceof HTMLElement && field.isContentEditable && field.textContent.trim() !== "";
  return isMessage || isAboutToWrite(undefined);
}

/** `hasWordsInHand`, or the reader has sent them from there just now: the next ones would go wherever they are led. */
export function isInTheMiddle(): boolean {
  const isInBox = document.activeElement instanceof HTMLElement && document.activeElement.isContentEditable;
  return hasWordsInHand() || (isInBox && performance.now() - lastWritingMs < BETWEEN_SENTENCES_MS);
}
