import { Logger } from "../../shared/log.ts";
import { texts } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";
import { changeAccountData } from "../sync/own-step.ts";

const log = new Logger("matrix-core/rooms/direct-rooms");

/**
 * Marks a room as the reader's direct conversation with some people, on all their devices. Never fails: the room is
 * there in any case, and whoever was told otherwise would make another one.
 */
export type MarkDirect = (roomId: string, userIds: readonly string[]) => Promise<void>;

export const openDirectRooms =
  (context: SessionContext): MarkDirect =>
  async (roomId, userIds) => {
    const mark = () =>
      changeAccountData(context, "m.direct", (direct) => {
        const missing = userIds.filter((userId) => !texts(direct[userId]).includes(roomId));
        if (missing.length === 0) return undefined;
        return {
          ...direct,
          ...Object.fromEntries(missing.map((userId) => [userId, [...texts(direct[userId]), roomId]])),
        };
      });
    await mark().catch((error: unknown) => {
      log.warn("a room could not be marked as a direct conversation", { roomId, error });
    });
  };
