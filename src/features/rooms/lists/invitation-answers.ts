/*
 * Carries out the reader's answer to an invitation. Both answers register in answersUnderWay under
 * the room's id, which gives the row its progress words and holds back a second answer. Accepting
 * hands a running join to the opener, while declining asks first and then calls the core. Failures
 * of either end in a log entry and a toast, so callers can drop the promise.
 */
import type { ConfirmationQuestion } from "../../../common/controls/dialogs/confirmation-dialog.tsx";
import type { DialogLayerHandle } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { nameInSentence } from "../../../common/controls/name-in-sentence.ts";
import { roomAddress } from "../../../common/controls/room-drawing.ts";
import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { RoomWork } from "../../../common/core/room-work.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { JoinedRoom } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/rooms/lists/invitation-answers");

/** The answers to invitations that are on their way. Each takes one at a time. */
export const answersUnderWay = new RoomWork();

/**
 * True while an answer is on its way, accepting or declining. It reads the snapshot at the time of
 * the press, so it doesn't depend on the row having been drawn again since the first one.
 */
const isAnswered = ({ roomId }: Pick<RoomSummary, "roomId">): boolean => answersUnderWay.snapshot().has(roomId);

const declineQuestion = (name: string): ConfirmationQuestion => ({
  title: "Decline Invitation",
  text: `The invitation to ${nameInSentence(name)} goes away. Joining later needs a new invitation.`,
  confirmLabel: "Decline",
  danger: true,
});

/** Joins what the reader was invited to and takes them there. Never fails: the reader is told. */
export async function acceptInvitation(
  core: Pick<Core, "acceptInvitation">,
  toast: ShowToast,
  room: RoomSummary,
  opener: Pick<RoomOpener, "openMade" | "waitAgain">,
): Promise<void> {
  const { roomId, displayName, isSpace } = room;
  // A second press sends no second request to the core; the opener is told that the reader waits
  // for this room again.
  if (isAnswered(room)) return opener.waitAgain(roomId);
  // The progress words cover just the request to the core, not the opening that follows. The
  // result is built from the invitation, since the core's own answer isn't used.
  const join = async (): Promise<JoinedRoom> => {
    await answersUnderWay.during(roomId, "Joining...", () => core.acceptInvitation(roomId));
    return { roomId, isSpace };
  };
  try {
    // join() starts here, before the opener has done anything, and the opener gets its promise.
    // Without the await, a rejection would pass by the catch below.
    await opener.openMade(join(), { asked: roomId, address: isSpace ? displayName : roomAddress(room) });
  } catch (error) {
    logger.warn("an invitation could not be accepted", { roomId, error });
    toast({ kind: "Failure", text: `The invitation could not be accepted: ${reasonOf(error)}.` });
  }
}

/** Declines an invitation after a yes; its row goes with it. Never fails: the reader is told. */
export async function askAndDecline(
  core: Pick<Core, "declineInvitation">,
  dialogs: DialogLayerHandle,
  toast: ShowToast,
  room: RoomSummary,
): Promise<void> {
  const { roomId, displayName } = room;
  // The order matters: an answer under way ends the call before a dialog opens, and a no ends it
  // before anything is sent.
  if (isAnswered(room) || !(await dialogs.confirm(declineQuestion(displayName)))) return;
  try {
    await answersUnderWay.during(roomId, "Declining...", () => core.declineInvitation(roomId));
  } catch (error) {
    logger.warn("an invitation could not be declined", { roomId, error });
    toast({ kind: "Failure", text: `The invitation could not be declined: ${reasonOf(error)}.` });
  }
}
