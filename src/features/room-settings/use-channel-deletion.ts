/*
 * Lets the reader delete a channel after a question, and tells them when that fails. `start` asks
 * first and then runs `core.deleteChannel` within a `RoomWork` that the whole module shares, so
 * the progress belongs to the room and not to one mounted component. Success is handed to
 * `onDeleted`; a failure is logged and shown as a toast.
 */
import { useRef } from "react";
import type { ConfirmationQuestion } from "../../common/controls/dialogs/confirmation-dialog.tsx";
import { useDialogLayer } from "../../common/controls/dialogs/use-dialog-layer.ts";
import { nameInSentence } from "../../common/controls/name-in-sentence.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import { ChannelDeletionError, type DeletionStep } from "../../common/core/channel-deletion-error.ts";
import type { Core } from "../../common/core/core.ts";
import { RoomWork } from "../../common/core/room-work.ts";
import { useStore } from "../../common/core/use-store.ts";
import { reasonOf } from "../../shared/core-error.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/room-settings/use-channel-deletion");

const STEP_WORDS: Readonly<Record<DeletionStep, string>> = {
  Members: "removing the members",
  Space: "removing it from its space",
  Addresses: "removing its addresses",
  JoinRule: "closing it",
  Leave: "leaving it",
};

const deletionQuestion = (name: string): ConfirmationQuestion => ({
  title: "Delete Channel",
  text: `Are you sure you want to delete #${nameInSentence(name)}? Everyone is removed from it, it leaves its space, and nobody can join it again. This cannot be undone.`,
  confirmLabel: "Delete Channel",
  danger: true,
});

function deletionFailureOf(error: unknown): string {
  // Only a `ChannelDeletionError` knows its step: with "Leave" the text runs "The channel was not
  // deleted: leaving it failed: " and then the reason. Any other error gives the reason alone.
  const failed = error instanceof ChannelDeletionError ? `${STEP_WORDS[error.step]} failed: ` : "";
  return `The channel was not deleted: ${failed}${reasonOf(error)}.`;
}

/** The deletion of a large channel takes long. */
const deletionsUnderWay = new RoomWork();

interface ChannelDeletion {
  /** Says that it is under way. */
  readonly progress: string | undefined;
  /** Asks the reader and then ends the channel for everybody. Only one end runs at a time. */
  readonly start: () => void;
}

export function useChannelDeletion(
  core: Pick<Core, "deleteChannel">,
  roomId: RoomId,
  name: string,
  onDeleted: (roomId: RoomId) => void,
): ChannelDeletion {
  const dialogs = useDialogLayer();
  const toast = useToast();
  // A ref and not state, so that a second call sees it at once, without waiting for a render.
  const isAsking = useRef(false);
  const progress = useStore(deletionsUnderWay).get(roomId);
  const ask = async (): Promise<boolean> => {
    if (isAsking.current) return false;
    isAsking.current = true;
    const isWanted = await dialogs.confirm(deletionQuestion(name));
    isAsking.current = false;
    return isWanted;
  };
  const start = async (): Promise<void> => {
    // A deletion already shown as running ends this before the question. A second start while the
    // question is open gets false from `ask`, so no second dialog is opened.
    if (progress !== undefined || !(await ask())) return;
    try {
      await deletionsUnderWay.during(roomId, "Deleting the channel", () => core.deleteChannel(roomId));
      onDeleted(roomId);
    } catch (error) {
      logger.warn("a channel could not be deleted", { roomId, error });
      toast({ kind: "Failure", text: deletionFailureOf(error) });
    }
  };
  return { progress, start: () => void start() };
}
