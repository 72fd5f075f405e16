/**
 * The word shared by the button, the card and its list.
 */
export const THREADS = "Threads";
