/*
 * Gives a function that asks the reader to confirm and then has the core end the poll by its
 * itemId. A refused request is logged and shown as a toast instead of being thrown, so the promise
 * resolves after a success, a cancel and a refusal alike and doesn't tell them apart.
 */
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { Logger } from "../../../shared/log.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";

const logger = new Logger("features/timeline/polls/use-poll-ending");

/** Ends a poll of the timeline, once the reader has confirmed it. */
export function usePollEnding(core: Pick<Core, "endPoll">, key: TimelineKey): (item: MessageItem) => Promise<void> {
  const dialogs = useDialogLayer();
  const toast = useToast();
  return async ({ itemId }) => {
    const confirmed = await dialogs.confirm({
      title: "End poll",
      text: "The poll ends for everyone and takes no more votes. This cannot be undone.",
      confirmLabel: "End Poll",
      danger: true,
    });
    if (!confirmed) return;
    try {
      await core.endPoll(key, itemId);
    } catch (error) {
      // The log gets the error itself with the timeline and the item, the reader just the reason
      // in words.
      logger.warn("a poll could not be ended", { ...key, itemId, error });
      toast({ kind: "Failure", text: `The poll could not be ended: ${reasonOf(error)}.` });
    }
  };
}
