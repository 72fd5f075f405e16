import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/rooms/menus/close-conversation");

/** Takes a conversation off the reader's list and moves on from it at once. Never fails: the reader is told. */
export async function closeConversation(
  core: Core,
  chosenPlace: ChosenPlaceStore,
  toast: ShowToast,
  roomId: RoomId,
): Promise<void> {
  const closed = core.closeDirectMessage(roomId).catch((error: unknown) => {
    logger.warn("a direct message could not be closed", { roomId, error });
    toast({ kind: "Failure", text: "The direct message could not be closed." });
  });
  chosenPlace.openAfterLeaving(roomId);
  await closed;
}
