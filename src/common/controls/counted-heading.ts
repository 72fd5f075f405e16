/** The heading of a list with the number of its rows. */
export const countedHeading = (word: string, count: number): string => `${word} – ${count}`;
