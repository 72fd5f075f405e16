import { folded } from "./folded.ts";
import { NO_MATCH, personDistance, personWords } from "./name-distance.ts";

/** How the page's lists match what the reader types: anywhere in a text, as `folded` compares them, without the blanks around. */
export const searchTermOf = (typed: string): string => folded(typed.trim());

/** Whether a text holds a wanted form that `searchTermOf` gave; every text holds the empty one. */
export const holdsTerm = (text: string, wanted: string): boolean => folded(text).includes(wanted);

interface NamedPerson {
  readonly displayName: string;
  readonly userId: string;
}

/** Gives how near a person is to a wanted form, as the quick switcher finds them; `NO_MATCH` is nobody who goes by it. */
export function personNearness(wanted: string): (person: NamedPerson) => number {
  const distanceOf = personDistance(wanted);
  return ({ displayName, userId }) => distanceOf(personWords(userId, displayName));
}

/** Whether a person goes by a wanted form, as they do in the quick switcher. */
export const personHoldsTerm = (person: NamedPerson, wanted: string): boolean =>
  personNearness(wanted)(person) < NO_MATCH;
