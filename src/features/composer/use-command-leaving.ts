/*
 * Gives the function that finishes a typed leave: it asks, leaves through `carryOut`, then reports
 * to `afterLeaving`. Errors on the way end in the log, so the caller's await doesn't fail on them.
 */
import { useDialogLayer } from "../../common/controls/dialogs/use-dialog-layer.ts";
import { askAndLeave } from "../../common/controls/room-menus/leaving.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../common/core/core.ts";
import type { RoomSummary } from "../../common/core/page-records.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { Logger } from "../../shared/log.ts";
import type { CommandSteps } from "./send-outcomes.ts";

const logger = new Logger("features/composer/use-command-leaving");

/** What remains to do for a reader who typed /leave: ask, leave and go on to another room. */
export function useCommandLeaving(
  core: Pick<Core, "leaveRoom">,
  roomId: RoomId,
  room: Pick<RoomSummary, "displayName" | "isGroupDm"> | undefined,
  afterLeaving: (roomId: RoomId) => void,
): CommandSteps["leave"] {
  const dialogs = useDialogLayer();
  const toast = useToast();
  return async (carryOut) => {
    // Without the row there is neither a name nor a kind to ask about, so `carryOut` isn't called.
    if (!room) {
      logger.info("a leave waits for the room's row", { roomId });
      return;
    }
    const subject = { kind: room.isGroupDm ? "Group" : "Room", name: room.displayName } as const;
    try {
      // Only a function is made here. The command stays in the box until `askAndLeave` calls it
      // and `carryOut` begins.
      const leave = (): Promise<void> => carryOut(() => core.leaveRoom(roomId));
      // A false result or an error skips `afterLeaving`.
      if (await askAndLeave(dialogs, toast, subject, leave)) afterLeaving(roomId);
    } catch (error) {
      logger.warn("a command's leave could not be finished", { roomId, error });
    }
  };
}
