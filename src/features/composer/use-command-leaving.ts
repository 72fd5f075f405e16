import { useDialogLayer } from "../../common/controls/dialogs/use-dialog-layer.ts";
import { askAndLeave } from "../../common/controls/room-menus/leaving.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../common/core/core.ts";
import type { RoomSummary } from "../../common/core/page-records.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/composer/use-command-leaving");

/** What remains to do for a reader who typed /leave: ask, leave, empty the box and go on to another room. */
export function useCommandLeaving(
  core: Pick<Core, "leaveRoom">,
  roomId: RoomId,
  room: Pick<RoomSummary, "displayName" | "isGroupDm"> | undefined,
  afterLeaving: (roomId: RoomId) => void,
): (clear: () => void) => Promise<void> {
  const dialogs = useDialogLayer();
  const toast = useToast();
  return async (clear) => {
    if (!room) {
      logger.info("a leave waits for the room's row", { roomId });
      return;
    }
    const subject = { kind: room.isGroupDm ? "Group" : "Room", name: room.displayName } as const;
    try {
      const leave = (): Promise<void> => {
        // The room goes at once. Whoever had words in its box would be led where they can't be sent.
        clear();
        return core.leaveRoom(roomId);
      };
      if (await askAndLeave(dialogs, toast, subject, leave)) afterLeaving(roomId);
    } catch (error) {
      logger.warn("a command's leave could not be finished", { roomId, error });
    }
  };
}
