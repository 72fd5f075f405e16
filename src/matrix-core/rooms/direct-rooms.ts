import { texts } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";
import { changeAccountData } from "../sync/own-step.ts";

/** Marks a room as the reader's direct conversation with some people, on all their devices. */
export type MarkDirect = (roomId: string, userIds: readonly string[]) => Promise<void>;

export const openDirectRooms =
  (context: SessionContext): MarkDirect =>
  (roomId, userIds) =>
    changeAccountData(context, "m.direct", (direct) => {
      const missing = userIds.filter((userId) => !texts(direct[userId]).includes(roomId));
      if (missing.length === 0) return undefined;
      return {
        ...direct,
        ...Object.fromEntries(missing.map((userId) => [userId, [...texts(direct[userId]), roomId]])),
      };
    });
