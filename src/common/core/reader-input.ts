/** Where the reader writes. */
export const TEXT_BOX = "input:not([type=checkbox], [type=radio]), textarea, [contenteditable]";

/** Marks the box that takes what is written for a room that is still to open, which keeps nobody where they are. */
export const FOR_COMING = "data-for-coming";

let acts = 0;
let presses = 0;
let wasKey = false;
let writings = 0;
/** Whether the reader has written since they were in a dialogue last. */
let hasWritten = false;
/** How many of the writings were in each dialogue or card. */
const writingsIn = new WeakMap<Element, number>();

const dialogOf = (element: Element | null): Element | undefined => element?.closest("[role=dialog]") ?? undefined;

/** For the window's every key and press of the pointer, before anybody acts on it. */
export function noteInput({ target, type }: Event): void {
  acts += 1;
  wasKey = type === "keydown";
  if (!wasKey) presses += 1;
  if (!(target instanceof Element)) return;
  if (dialogOf(target)) hasWritten = false;
  if (target.closest(TEXT_BOX)) noteWriting(target);
}

/** For every change that the reader makes to a text: not each begins with a press in its box. */
export function noteWriting(box: Element): void {
  if (box.closest(`[${FOR_COMING}]`)) return;
  writings += 1;
  const dialog = dialogOf(box);
  hasWritten = !dialog;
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

/** Whether a dialogue or card has the keyboard. */
export const isInDialog = (): boolean => dialogOf(document.activeElement) !== undefined;

/**
 * For whatever takes the reader from where they write, once they have ended that: tells whether they are in a text box of
 * another kind than the one that goes with them. The fields of the dialogue in which they ask are part of what they ask for.
 */
export function writingElsewhere(): () => boolean {
  const asking = dialogOf(document.activeElement);
  return () => {
    const field = document.activeElement;
    // A dialogue that covers the window stays, whatever opens under it.
    if (!field?.matches(TEXT_BOX) || field.closest(`[${FOR_COMING}], [inert], [aria-modal=true]`)) return false;
    return asking === undefined || dialogOf(field) !== asking;
  };
}

/** How much the reader has written, to be compared with what it was before. */
export const writingsSoFar = (): number => writings;

/** Whether the reader writes: the message box that has the keyboard holds words, or a card over it asks for some. */
export function hasWordsInHand(): boolean {
  const field = document.activeElement;
  const isMessage = field instanceof HTMLElement && field.isContentEditable && field.textContent.trim() !== "";
  return isMessage || isAboutToWrite(undefined);
}

/** `hasWordsInHand`, or the reader has written since they asked to leave: their next sentence would go where they are led. */
export const isInTheMiddle = (): boolean => hasWordsInHand() || hasWritten;
