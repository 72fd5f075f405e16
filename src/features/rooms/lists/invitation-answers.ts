import type { ConfirmationQuestion } from "../../../common/controls/dialogs/confirmation-dialog.tsx";
import type { DialogLayerHandle } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import type { LandLater } from "../../../common/controls/room-menus/room-requests.ts";
import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/rooms/lists/invitation-answers");

/** The invitations whose answers are on their way, with the words for it. Each takes one answer at a time. */
export const answersUnderWay = new ValueStore<ReadonlyMap<RoomId, string>>(new Map());

const isAnswered = ({ roomId }: Pick<RoomSummary, "roomId">): boolean => answersUnderWay.snapshot().has(roomId);

async function answer(roomId: RoomId, words: string, give: () => Promise<void>): Promise<void> {
  answersUnderWay.set(new Map(answersUnderWay.snapshot()).set(roomId, words));
  try {
    await give();
  } finally {
    const others = new Map(answersUnderWay.snapshot());
    others.delete(roomId);
    answersUnderWay.set(others);
  }
}

const declineQuestion = (name: string): ConfirmationQuestion => ({
  title: "Decline Invitation",
  text: `The invitation to ${name} goes away. Joining later needs a new invitation.`,
  confirmLabel: "Decline",
  danger: true,
});

/** Joins what the reader was invited to and takes them there. Never fails: the reader is told. */
export async function acceptInvitation(
  core: Pick<Core, "acceptInvitation">,
  toast: ShowToast,
  room: RoomSummary,
  landLater: LandLater,
): Promise<void> {
  const { roomId, isSpace } = room;
  if (isAnswered(room)) return;
  // Not before: the second press of a double click asks for nothing else.
  const land = landLater();
  try {
    await answer(roomId, "Joining...", () => core.acceptInvitation(roomId));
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
  room: RoomSummary,
): Promise<void> {
  const { roomId, displayName } = room;
  if (isAnswered(room) || !(await dialogs.confirm(declineQuestion(displayName)))) return;
  try {
    await answer(roomId, "Declining...", () => core.declineInvitation(roomId));
  } catch (error) {
    logger.warn("an invitation could not be declined", { roomId, error });
    toast({ kind: "Failure", text: `The invitation could not be declined: ${reasonOf(error)}.` });
  }
}
