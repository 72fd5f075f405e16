/** Marks that turn the text after them round, as far as the end of the sentence that a name stands in. */
const TURNS = /[\u202A-\u202E\u2066-\u2069]/g;

/** A name as it can be shown. Letters that run from right to left stay as they are. */
export const withoutTurns = (name: string): string => name.replace(TURNS, "");
