import { ELLIPSIS } from "./progress-lines.ts";

/** So much of a name tells who is meant. */
const LONGEST = 48;

/** A name as a sentence among others has it: a long one must not push the rest of the sentence out of view. */
export function nameInSentence(name: string): string {
  if (name.length <= LONGEST) return name;
  const letters = Array.from(name.slice(0, 2 * LONGEST)).slice(0, LONGEST);
  return `${letters.join("").trimEnd()}${ELLIPSIS}`;
}
