/*
 * Asks for confirmation where needed, has the core remove a message's link previews, and then
 * tells the caller. Failures end here in a log entry and a toast, so the returned promise does not
 * reject for them.
 */
import type { ConfirmationQuestion } from "../../../common/controls/dialogs/confirmation-dialog.tsx";
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import type { LinksHost } from "./links-host.ts";

const logger = new Logger("features/timeline/link-card/remove-embeds-question");

const REMOVE_EMBEDS: ConfirmationQuestion = {
  title: "Remove Embeds",
  text: "Are you sure you want to remove all embeds on this message? This will remove them for everyone.",
  confirmLabel: "Remove All Embeds",
  danger: true,
  protip: [
    { text: "You can hold down shift when clicking " },
    { text: "remove embeds", bold: true },
    { text: " to bypass this confirmation entirely." },
  ],
};

/** Takes the link cards off a message, for everybody. The reader is asked first, unless they hold Shift. */
export function useRemoveEmbeds(
  { core, timelineKey }: LinksHost,
  itemId: ItemId,
  onRemoved: () => void,
): (isShiftHeld: boolean) => Promise<void> {
  const dialogs = useDialogLayer();
  const toast = useToast();
  return async (isShiftHeld) => {
    // Holding Shift short-circuits the check, so the dialog is not opened at all. A declined
    // question ends here, with neither a request nor a toast.
    if (!isShiftHeld && !(await dialogs.confirm(REMOVE_EMBEDS))) return;
    try {
      await core.removeLinkPreview(timelineKey, itemId);
      // Runs only once the core's removal has resolved, so a failed removal leaves the caller's
      // state as it was.
      onRemoved();
    } catch (error) {
      logger.warn("the embeds of a message could not be removed", { ...timelineKey, itemId, error });
      toast({ kind: "Failure", text: `The embeds could not be removed: ${reasonOf(error)}.` });
    }
  };
}
