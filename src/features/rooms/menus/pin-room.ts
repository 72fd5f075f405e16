import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/rooms/menus/pin-room");

/** Pins a room to the top of the reader's lists, or takes it off. Never fails: the reader is told. */
export async function pinRoom(
  core: Pick<Core, "setRoomPinned">,
  toast: ShowToast,
  roomId: RoomId,
  pinned: boolean,
): Promise<void> {
  try {
    await core.setRoomPinned(roomId, pinned);
  } catch (error) {
    logger.warn("a room could not be pinned or unpinned", { roomId, pinned, error });
    const done = pinned ? "pinned" : "unpinned";
    toast({ kind: "Failure", text: `The conversation could not be ${done}: ${reasonOf(error)}.` });
  }
}
