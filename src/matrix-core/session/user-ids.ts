const USER_ID = /^@[^:\0]*:(?:[a-z0-9.-]+|\[[0-9a-f:.]+\])(?::\d{1,5})?$/i;

/**
 * Whether the encryption library takes the id. It refuses a whole list for one that is none, and strangers can put such a
 * one into a room.
 */
export const isUserId = (id: string): boolean => USER_ID.test(id);
