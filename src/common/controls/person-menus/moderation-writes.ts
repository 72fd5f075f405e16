import { CountStore } from "../../core/count-store.ts";

/** How often the reader has moderated somebody: every view of a person reads anew then, wherever it was done. */
export const moderationWrites = new CountStore();
