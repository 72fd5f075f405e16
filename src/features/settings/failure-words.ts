/** What the reader is told when a setting could not be kept. */
export interface FailureWords {
  /** The choice holds for this run only. */
  readonly notSaved: string;
  /** The core did not take the choice; its reason follows. */
  readonly refused: string;
}

export const ACCESSIBILITY_WORDS: FailureWords = {
  notSaved: "The Accessibility setting could not be saved for the next start.",
  refused: "The Accessibility setting could not be changed",
};
