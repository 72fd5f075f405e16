/*
 * Asks the core for a conversation and hands the still pending answer to the room opener. Success
 * and failure both come back as a boolean; a failure is also logged whole and told to the reader
 * by its reason.
 */
import { reasonOf } from "../../../shared/core-error.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";
import type { RoomOpener } from "../../core/places/room-opener.ts";
import type { ShowToast } from "../toasts/use-toast.ts";

const logger = new Logger("common/controls/person-menus/open-direct-message");

interface MessagingHost {
  readonly core: Pick<Core, "openDirectMessage">;
  readonly opening: Pick<RoomOpener, "openMade">;
}

/** Opens the conversation with a person, made anew if there is none; gives whether it did. Never fails. */
export async function openDirectMessage(
  { core, opening }: MessagingHost,
  toast: ShowToast,
  { userId, displayName }: PersonFace,
): Promise<boolean> {
  try {
    await opening.openMade(core.openDirectMessage(userId), { asked: userId, address: `@${displayName}` });
    return true;
  } catch (error) {
    logger.warn("a direct message could not be opened", { userId, error });
    toast({ kind: "Failure", text: `The conversation could not be opened: ${reasonOf(error)}.` });
    return false;
  }
}
