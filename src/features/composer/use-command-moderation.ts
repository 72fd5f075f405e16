/*
 * Gives the function that finishes a typed moderation command by handing its parts, the dialogs,
 * the toasts and `carryOut` to `moderateAfterAsking`. A failure there is logged and doesn't reach
 * the caller.
 */
import { useDialogLayer } from "../../common/controls/dialogs/use-dialog-layer.ts";
import { type ModeratingCore, moderateAfterAsking } from "../../common/controls/person-menus/moderating.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { Logger } from "../../shared/log.ts";
import type { CarryOut, ModerateOutcome } from "./send-outcomes.ts";

const logger = new Logger("features/composer/use-command-moderation");

/** What remains to do for a reader who typed /kick, /ban or /unban: ask and act. */
export function useCommandModeration(
  core: ModeratingCore,
  roomId: RoomId,
): (outcome: ModerateOutcome, carryOut: CarryOut) => Promise<void> {
  const dialogs = useDialogLayer();
  const toast = useToast();
  // `person` is the outcome without its command and reason, so it still carries `kind` beside the
  // person's details.
  return async ({ command, reason, ...person }, carryOut) => {
    try {
      // The await keeps a rejection inside the `try`; a bare return would let it past the catch.
      await moderateAfterAsking(core, dialogs, toast, roomId, command, person, reason, carryOut);
    } catch (error) {
      logger.warn("a command's moderation could not be asked", { roomId, error });
    }
  };
}
