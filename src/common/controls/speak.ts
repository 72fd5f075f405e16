import { type RefObject, useEffect } from "react";

/** An element that can have a screen reader say what stands nowhere on the page. Not every engine can. */
interface Speaker extends Element {
  readonly ariaNotify?: (words: string) => void;
}

/** Has a screen reader say the words, in the name of an element of the page. It takes no live region. */
export function speak(speaker: Speaker | null, words: string): void {
  speaker?.ariaNotify?.(words);
}

/** So long a list stands before its length is told: it changes with each letter, and as more answers come. */
const REST_MS = 700;

/** Tells whoever types into a search field how many rows it leaves: they can't see the list under it. */
export function useSpokenResults(field: RefObject<Element | null>, term: string, count: number | undefined): void {
  const isSearching = term.trim() !== "";
  useEffect(() => {
    if (!isSearching || count === undefined) return;
    const words = count === 1 ? "1 result" : `${count || "No"} results`;
    const timer = setTimeout(() => speak(field.current, words), REST_MS);
    return () => clearTimeout(timer);
  }, [field, isSearching, count]);
}
