import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../common/core/core.ts";
import type { OnPage } from "../../common/core/page-records.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { UnreadRoom } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import { useWaiting, withoutWaiting } from "./use-waiting.ts";

const logger = new Logger("features/inbox/use-unread-marking");

/** What the toasts say of a room that the core did not mark as read. */
export const ROOM_NOT_MARKED = "The room could not be marked as read.";
const ROOMS_NOT_MARKED = "Not every room could be marked as read.";

/** The rooms with something unread, and what marks them as read. */
export interface UnreadMarking {
  /** None until the core has told them. */
  readonly rooms: readonly OnPage<UnreadRoom>[] | undefined;
  readonly markRoom: (roomId: RoomId) => Promise<void>;
  readonly markAll: () => Promise<void>;
}

const roomIdOf = ({ room }: OnPage<UnreadRoom>): RoomId => room.roomId;

/** A room that is marked goes at once. It is there again where the core refuses, or where something new has come. */
export function useUnreadMarking(core: Pick<Core, "inboxUnread" | "markRead" | "markAllRead">): UnreadMarking {
  const toast = useToast();
  const waiting = useWaiting();
  const unread = useStore(core.inboxUnread);
  const rooms = unread && withoutWaiting(unread, roomIdOf, waiting.keys);
  const mark = async (roomIds: readonly RoomId[], marking: Promise<void>, refused: string): Promise<void> => {
    waiting.add(roomIds);
    try {
      await marking;
    } catch (error) {
      logger.warn("rooms could not be marked as read", { roomIds, error });
      toast({ kind: "Failure", text: refused });
    }
    // The core's own list has let go of them by now.
    waiting.remove(roomIds);
  };
  return {
    rooms,
    markRoom: (roomId) => mark([roomId], core.markRead(roomId), ROOM_NOT_MARKED),
    markAll: async () => {
      const roomIds = rooms?.map(roomIdOf) ?? [];
      if (roomIds.length > 0) await mark(roomIds, core.markAllRead(roomIds), ROOMS_NOT_MARKED);
    },
  };
}
