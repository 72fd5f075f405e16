/** How the page's lists match what the reader types: anywhere in a text, whatever the case, without the blanks around. */
export const searchTermOf = (typed: string): string => typed.trim().toLowerCase();

/** Whether a text holds a wanted form that `searchTermOf` gave; every text holds the empty one. */
export const holdsTerm = (text: string, wanted: string): boolean => text.toLowerCase().includes(wanted);

/** Whether a person goes by a wanted form: by their name or by their id. */
export const personHoldsTerm = (
  { displayName, userId }: { readonly displayName: string; readonly userId: string },
  wanted: string,
): boolean => holdsTerm(displayName, wanted) || holdsTerm(userId, wanted);
