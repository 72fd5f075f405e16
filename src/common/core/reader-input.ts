/** Where the reader writes. A dialogue's fields are part of what it asks for. */
const TEXT_BOX = "input, textarea, [contenteditable]";
const DIALOG = "[role=dialog]";

let acts = 0;
let writings = 0;
let wasKey = false;

/** For the window's every key and press of the pointer, before anybody acts on it. */
export function noteInput({ target, type }: Event): void {
  acts += 1;
  wasKey = type === "keydown";
  if (target instanceof Element && target.closest(TEXT_BOX) && !target.closest(DIALOG)) writings += 1;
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

/** The same for what a reader who writes must keep: whether they have turned to no text box since. */
export function stillNotWriting(): () => boolean {
  const before = writings;
  return () => writings === before;
}

/** Whether the box that has the keyboard holds words of a message that is being written. */
export function hasWordsInHand(): boolean {
  const field = document.activeElement;
  return field instanceof HTMLElement && field.isContentEditable && field.textContent.trim() !== "";
}
