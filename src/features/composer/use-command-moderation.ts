import { useDialogLayer } from "../../common/controls/dialogs/use-dialog-layer.ts";
import { type ModeratingCore, moderateAfterAsking } from "../../common/controls/person-menus/moderating.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { SendOutcome } from "../../shared/core-port/composing.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/composer/use-command-moderation");

export type ModerateOutcome = Extract<SendOutcome, { readonly kind: "Moderate" }>;

/** What remains to do for a reader who typed /kick, /ban or /unban: ask, act, and empty the box. */
export function useCommandModeration(
  core: ModeratingCore,
  roomId: RoomId,
): (outcome: ModerateOutcome, clear: () => void) => Promise<void> {
  const dialogs = useDialogLayer();
  const toast = useToast();
  return async ({ command, reason, ...person }, clear) => {
    try {
      if (await moderateAfterAsking(core, dialogs, toast, roomId, command, person, reason)) clear();
    } catch (error) {
      logger.warn("a command's moderation could not be asked", { roomId, error });
    }
  };
}
