import { reasonOf } from "../../../shared/core-error.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";
import type { RoomOpener } from "../../core/places/room-opener.ts";
import type { ShowToast } from "../toasts/use-toast.ts";

const logger = new Logger("common/controls/person-menus/open-direct-message");

/** A new conversation takes many homeservers some seconds, and the reader would press again. */
const PATIENCE_MS = 2000;

interface MessagingHost {
  readonly core: Pick<Core, "openDirectMessage">;
  readonly opening: Pick<RoomOpener, "openMade">;
}

/** Opens the conversation with a person, made anew if there is none; gives whether it did. Never fails. */
export async function openDirectMessage(
  { core, opening }: MessagingHost,
  toast: ShowToast,
  userId: UserId,
): Promise<boolean> {
  const notice = setTimeout(
    () => toast({ kind: "Result", text: "Your homeserver takes a moment to open the conversation." }),
    PATIENCE_MS,
  );
  try {
    await opening.openMade(core.openDirectMessage(userId), { asked: userId });
    return true;
  } catch (error) {
    logger.warn("a direct message could not be opened", { userId, error });
    toast({ kind: "Failure", text: `The conversation could not be opened: ${reasonOf(error)}.` });
    return false;
  } finally {
    clearTimeout(notice);
  }
}
