import { SEARCH_SCOPE_NOT_SAVED } from "../search/results/use-search-scope.ts";

/** What the reader is told when a setting could not be kept. */
export interface FailureWords {
  /** The choice holds for this run only. */
  readonly notSaved: string;
  /** The core did not take the choice; its reason follows. */
  readonly refused: string;
}

const wordsFor = (subject: string): FailureWords => ({
  notSaved: `${subject} could not be saved for the next start.`,
  refused: `${subject} could not be changed`,
});

export const THEME_WORDS = wordsFor("The theme");
export const LOOK_WORDS = wordsFor("The look");
export const APP_ICON_WORDS = wordsFor("The app icon");
export const MESSAGES_WORDS = wordsFor("The Messages setting");
export const CHAT_BOX_WORDS = wordsFor("The Chat Box setting");
export const SEARCH_WORDS: FailureWords = { ...wordsFor("The search setting"), notSaved: SEARCH_SCOPE_NOT_SAVED };
export const ROOMS_WORDS = wordsFor("The Rooms Outside Spaces setting");
export const ACCESSIBILITY_WORDS = wordsFor("The Accessibility setting");
