import type { ReadableStore } from "./readable-store.ts";
import { ValueStore } from "./value-store.ts";

export const COMPOSING_EVENTS = ["compositionstart", "compositionupdate", "compositionend", "focusout"] as const;
/** An input method that ends a word often begins the next one at once. */
const RESTS_MS = 500;
/** Letters of writings that have no key for each of them. An accent is composed too, but of two keys. */
const COMPOSED = /\p{Lo}/u;

const store = new ValueStore(false);
let rest: ReturnType<typeof setTimeout> | undefined;
let hasComposed = false;

/**
 * Whether the reader writes with an input method, or did just now. It holds a word of its own: where the page changes the
 * text or the field meanwhile, letters get lost or come twice.
 */
export const composing: ReadableStore<boolean> = store;

/** Does it once the reader is between two words: at once for whoever writes without an input method. */
export function betweenWords(act: () => void): void {
  if (!store.snapshot()) {
    act();
    return;
  }
  const stop = store.subscribe(() => {
    stop();
    act();
  });
}

/** Whether the reader has written in this window what only an input method can. */
export const writesByMethod = (): boolean => hasComposed;

/** For each of those events in the window. A field that goes away ends its word with the last of them alone. */
export function noteComposing(event: CompositionEvent | FocusEvent): void {
  clearTimeout(rest);
  if (event.type === "compositionend" || event.type === "focusout") rest = setTimeout(store.set, RESTS_MS, false);
  else store.set(true);
  if ("data" in event && COMPOSED.test(event.data)) hasComposed = true;
}
