/** The ids of the open dialogues in the order in which they opened; the last one is the top. */
export type DialogStack = readonly string[];

// A change that changes nothing gives back the same list, so that nothing is drawn for it.

export const withDialog = (stack: DialogStack, id: string): DialogStack =>
  stack.includes(id) ? stack : [...stack, id];

export const withoutDialog = (stack: DialogStack, id: string): DialogStack =>
  stack.includes(id) ? stack.filter((other) => other !== id) : stack;

export const isTopDialog = (stack: DialogStack, id: string): boolean => stack.at(-1) === id;

/** Whether the dialogue is open under another one. */
export const isCoveredDialog = (stack: DialogStack, id: string): boolean =>
  stack.includes(id) && !isTopDialog(stack, id);
