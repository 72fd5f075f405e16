/*
 * Gives a room's message menus two handlers, one to pin and one to unpin, which share a single
 * path. The choice of a menu entry settles whether there is a preview, the preview settles whether
 * the reader is asked, and only then is the change written to the core. All that sets the two
 * changes apart stands in one table, so the path itself has no branch for either.
 */
import type { ReactNode } from "react";
import { reasonOf } from "../../../shared/core-error.ts";
import type { EventId, RoomId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";
import type { ConfirmationQuestion } from "../dialogs/confirmation-dialog.tsx";
import { type DialogLayerHandle, useDialogLayer } from "../dialogs/use-dialog-layer.ts";
import type { MenuModifiers } from "../menus/menu-entries.ts";
import { type ShowToast, useToast } from "../toasts/use-toast.ts";
import type { PreviewOf, PreviewSize } from "./message-preview.tsx";

const logger = new Logger("common/controls/messages/use-pin-questions");

type PinChange = "Pin" | "Unpin";
type PinWriter = Pick<Core, "pinMessage" | "unpinMessage">;

const CHANGES: Readonly<
  Record<
    PinChange,
    {
      readonly question: ConfirmationQuestion;
      readonly preview: PreviewSize;
      readonly failure: string;
      readonly refused: string;
      /**
       * The name of the core's method for this change; both methods are called with the room and
       * then the event.
       */
      readonly write: keyof PinWriter;
    }
  >
> = {
  Pin: {
    question: {
      title: "Pin It. Pin It Good.",
      text: "Hey, just double-checking that you want to pin this message to the current channel for posterity and greatness?",
      confirmLabel: "Oh yeah. Pin it",
      danger: false,
    },
    preview: "Timeline",
    failure: "The message could not be pinned",
    refused: "a message could not be pinned",
    write: "pinMessage",
  },
  Unpin: {
    question: {
      title: "Unpin Message",
      text: "You sure you want to remove this pinned message?",
      confirmLabel: "Remove it please!",
      danger: true,
      protip: [
        { text: "You can hold down shift when clicking " },
        { text: "unpin message", bold: true },
        { text: " to bypass this confirmation entirely." },
      ],
    },
    preview: "Small",
    failure: "The message could not be unpinned",
    refused: "a message could not be unpinned",
    write: "unpinMessage",
  },
};

interface PinContext {
  readonly core: PinWriter;
  readonly roomId: RoomId;
  readonly dialogs: DialogLayerHandle;
  readonly toast: ShowToast;
}

/** Pins or unpins a message; with a preview the reader is asked first. Never fails. */
async function changePins(
  { core, roomId, dialogs, toast }: PinContext,
  change: PinChange,
  eventId: EventId,
  preview: ReactNode | undefined,
): Promise<void> {
  const { question, failure, refused, write } = CHANGES[change];
  // Only undefined skips the question: a preview of null would still ask. A refusal ends here,
  // with nothing written and nothing said.
  if (preview !== undefined && !(await dialogs.confirm({ ...question, preview }))) return;
  try {
    // Called on the core itself, so that the method keeps its `this`.
    await core[write](roomId, eventId);
  } catch (error) {
    // The log takes a fixed sentence with the ids and the error beside it; the reader gets the
    // reason alone, as "The message could not be pinned: <reason>."
    logger.warn(refused, { roomId, eventId, error });
    toast({ kind: "Failure", text: `${failure}: ${reasonOf(error)}.` });
  }
}

/** Pinning and unpinning the messages of a room. Shift held at the choice skips the question. */
export function usePinQuestions(core: PinWriter, roomId: RoomId, previewOf: PreviewOf) {
  const dialogs = useDialogLayer();
  const toast = useToast();
  const run =
    (change: PinChange) =>
    (item: MessageItem, { shift }: MenuModifiers): void => {
      // The core finds a message by its event id, so an item that has none yet is passed over
      // before any question appears.
      if (item.eventId === undefined) return;
      const preview = shift ? undefined : previewOf(item, CHANGES[change].preview);
      void changePins({ core, roomId, dialogs, toast }, change, item.eventId, preview);
    };
  return { pin: run("Pin"), unpin: run("Unpin") };
}
