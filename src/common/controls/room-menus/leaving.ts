/*
 * Asks the reader before they leave a room, space or group, then runs the `leave` that the caller
 * hands over. The kind of subject decides only the words of the question; the leaving is the same
 * for all three. The answer is false for a no as well as for a failure, but only a failure is
 * logged and told.
 */
import { reasonOf } from "../../../shared/core-error.ts";
import { Logger } from "../../../shared/log.ts";
import type { ConfirmationQuestion } from "../dialogs/confirmation-dialog.tsx";
import type { DialogLayerHandle } from "../dialogs/use-dialog-layer.ts";
import { nameInSentence } from "../name-in-sentence.ts";
import type { ShowToast } from "../toasts/use-toast.ts";

const logger = new Logger("common/controls/room-menus/leaving");

/** What the reader is about to leave, by the name that they see. */
interface LeaveSubject {
  readonly kind: "Room" | "Space" | "Group";
  readonly name: string;
}

function leaveQuestion({ kind, name: whole }: LeaveSubject): ConfirmationQuestion {
  const name = nameInSentence(whole);
  switch (kind) {
    case "Room":
      return {
        title: `Leave ${name}`,
        text: "You will no longer see its messages. A private room needs a new invitation to come back.",
        confirmLabel: "Leave",
        danger: true,
      };
    case "Space":
      return {
        title: `Leave ${name}`,
        text: "You will leave the space and every channel of it you are in.",
        confirmLabel: "Leave Space",
        danger: true,
      };
    // The text comes in parts here, so that the name alone can be bold.
    case "Group":
      return {
        title: `Leave '${name}'`,
        text: [
          { text: "Are you sure you want to leave " },
          { text: name, bold: true },
          { text: "?\nYou won’t be able to re-join this group unless you are re-invited." },
        ],
        tone: "Body",
        confirmLabel: "Leave Group",
        danger: true,
      };
  }
}

/** Asks the reader, and leaves after a yes. Gives whether that was done; a refusal is told in a toast. */
export async function askAndLeave(
  dialogs: DialogLayerHandle,
  toast: ShowToast,
  subject: LeaveSubject,
  leave: () => Promise<void>,
): Promise<boolean> {
  // The question stands outside the `try`: if the dialogue itself fails, the caller gets that
  // error and no toast speaks of a refused leave.
  if (!(await dialogs.confirm(leaveQuestion(subject)))) return false;
  try {
    await leave();
    return true;
  } catch (error) {
    // The log is given the kind, not the name, which goes into the toast alone.
    logger.warn("a leave was refused", { kind: subject.kind, error });
    toast({ kind: "Failure", text: `${nameInSentence(subject.name)} could not be left: ${reasonOf(error)}.` });
    return false;
  }
}
