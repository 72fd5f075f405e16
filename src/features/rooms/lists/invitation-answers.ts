import type { ConfirmationQuestion } from "../../../common/controls/dialogs/confirmation-dialog.tsx";
import type { DialogLayerHandle } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { JoinedRoom } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/rooms/lists/invitation-answers");

export const declineQuestion = (name: string): ConfirmationQuestion => ({
  title: "Decline Invitation",
  text: `The invitation to ${name} goes away. Joining later needs a new invitation.`,
  confirmLabel: "Decline",
  danger: true,
});

/** Joins what the reader was invited to and takes them there. Never fails: the reader is told. */
export async function acceptInvitation(
  core: Pick<Core, "acceptInvitation">,
  toast: ShowToast,
  { roomId, isSpace }: RoomSummary,
  land: (joined: JoinedRoom) => void,
): Promise<void> {
  try {
    await core.acceptInvitation(roomId);
  } catch (error) {
    logger.warn("an invitation could not be accepted", { roomId, error });
    toast({ kind: "Failure", text: `The invitation could not be accepted: ${reasonOf(error)}.` });
    return;
  }
  land({ roomId, isSpace });
}

/** Declines an invitation after a yes; its row goes with it. Never fails: the reader is told. */
export async function askAndDecline(
  core: Pick<Core, "declineInvitation">,
  dialogs: DialogLayerHandle,
  toast: ShowToast,
  { roomId, displayName }: RoomSummary,
): Promise<void> {
  if (!(await dialogs.confirm(declineQuestion(displayName)))) return;
  try {
    await core.declineInvitation(roomId);
  } catch (error) {
    logger.warn("an invitation could not be declined", { roomId, error });
    toast({ kind: "Failure", text: `The invitation could not be declined: ${reasonOf(error)}.` });
  }
}
