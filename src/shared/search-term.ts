import { folded } from "./folded.ts";
import { NO_MATCH, personDistance, personWords } from "./name-distance.ts";

/** How the page's lists match what the reader types: anywhere in a text, as `folded` compares them, without the blanks around. */
export const searchTermOf = (typed: string): string => folded(typed.trim());

/** Whether a text holds a wanted form that `searchTermOf` gave; every text holds the empty one. */
export const holdsTerm = (text: string, wanted: string): boolean => folded(text).includes(wanted);

/** Whether a person goes by a wanted form, as they do in the quick switcher. */
export const personHoldsTerm = (
  { displayName, userId }: { readonly displayName: string; readonly userId: string },
  wanted: string,
): boolean => personDistance(wanted)(personWords(userId, displayName)) < NO_MATCH;
