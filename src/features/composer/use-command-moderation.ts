import { useDialogLayer } from "../../common/controls/dialogs/use-dialog-layer.ts";
import { type ModeratingCore, moderateAfterAsking } from "../../common/controls/person-menus/moderating.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { SendOutcome } from "../../shared/core-port/composing.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/composer/use-command-moderation");

export type ModerateOutcome = Extract<SendOutcome, { readonly kind: "Moderate" }>;

/**
 * What remains to do for a reader who typed /kick, /ban or /unban: ask, empty the box, and act. The homeserver may have them
 * wait for minutes, in which the next command is not to be written behind this one.
 */
export function useCommandModeration(
  core: ModeratingCore,
  roomId: RoomId,
): (outcome: ModerateOutcome, clear: () => void, giveBack: () => void) => Promise<void> {
  const dialogs = useDialogLayer();
  const toast = useToast();
  return async ({ command, reason, ...person }, clear, giveBack) => {
    let isCleared = false;
    const cleared = (write: () => Promise<void>): Promise<void> => {
      clear();
      isCleared = true;
      return write();
    };
    const clearing: ModeratingCore = {
      kick: (...who) => cleared(() => core.kick(...who)),
      ban: (...who) => cleared(() => core.ban(...who)),
      unban: (...who) => cleared(() => core.unban(...who)),
    };
    try {
      const isDone = await moderateAfterAsking(clearing, dialogs, toast, roomId, command, person, reason);
      if (isCleared && !isDone) giveBack();
    } catch (error) {
      logger.warn("a command's moderation could not be asked", { roomId, error });
    }
  };
}
