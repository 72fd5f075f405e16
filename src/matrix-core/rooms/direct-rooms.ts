import { Logger } from "../../shared/log.ts";
import { backgroundWork } from "../background-work.ts";
import { texts } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";
import { changeAccountData } from "../sync/own-step.ts";

const log = new Logger("matrix-core/rooms/direct-rooms");

/**
 * Marks a room as the reader's direct conversation with some people, on all their devices. Never fails: the room is
 * there in any case, and whoever was told otherwise would make another one. What the homeserver did not take is tried again.
 */
export type MarkDirect = (roomId: string, userIds: readonly string[]) => Promise<void>;

export function openDirectRooms(context: SessionContext): MarkDirect {
  const unmarked = new Map<string, readonly string[]>();

  const mark = (roomId: string, userIds: readonly string[]): Promise<void> =>
    changeAccountData(context, "m.direct", (direct) => {
      const missing = userIds.filter((userId) => !texts(direct[userId]).includes(roomId));
      if (missing.length === 0) return undefined;
      return {
        ...direct,
        ...Object.fromEntries(missing.map((userId) => [userId, [...texts(direct[userId]), roomId]])),
      };
    });
  const markLate = backgroundWork("marking direct conversations", context.closing, async () => {
    for (const [roomId, userIds] of unmarked) {
      await mark(roomId, userIds);
      unmarked.delete(roomId);
    }
  });

  return async (roomId, userIds) => {
    try {
      await mark(roomId, userIds);
    } catch (error) {
      log.warn("a room could not be marked as a direct conversation", { roomId, error });
      unmarked.set(roomId, [...(unmarked.get(roomId) ?? []), ...userIds]);
      markLate();
    }
  };
}
