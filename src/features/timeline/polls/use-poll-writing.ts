/*
 * Sends votes, takes them back and ends polls, with one shared sender that turns a refusal into a
 * log entry, a toast and the result false. A vote passes that result on, and usePollHost uses it
 * to put a refused ballot back. Removing and ending drop it, as the toast has told the reader by
 * then.
 */
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { PollAnswerId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { Logger } from "../../../shared/log.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";

const logger = new Logger("features/timeline/polls/use-poll-writing");

type PollItem = Pick<MessageItem, "itemId">;

/** What can be sent for the polls of a timeline. Each starts at once and tells the reader when it was refused. */
interface PollWriting {
  /** Gives whether the vote was taken. */
  readonly vote: (item: PollItem, answers: readonly PollAnswerId[]) => Promise<boolean>;
  readonly removeVote: (item: PollItem) => void;
  /** Ends the poll once the reader has confirmed it. */
  readonly end: (item: PollItem) => void;
}

export type PollCore = Pick<Core, "voteInPoll" | "removePollVote" | "endPoll">;

/**
 * The functions are made anew on each render. usePollHost passes them through useLatest before it
 * puts them in its memoized record.
 */
export function usePollWriting(core: PollCore, key: TimelineKey): PollWriting {
  const dialogs = useDialogLayer();
  const toast = useToast();
  const send = async (
    { itemId }: PollItem,
    request: () => Promise<void>,
    failure: { readonly log: string; readonly words: string },
  ): Promise<boolean> => {
    // The request is also started inside the try, so an error thrown before there is a promise is
    // handled like a refusal.
    try {
      await request();
      return true;
    } catch (error) {
      logger.warn(failure.log, { ...key, itemId, error });
      toast({ kind: "Failure", text: `${failure.words}: ${reasonOf(error)}.` });
      return false;
    }
  };
  const end = async (item: PollItem): Promise<void> => {
    const confirmed = await dialogs.confirm({
      title: "End poll",
      text: "The poll ends for everyone and takes no more votes. This cannot be undone.",
      confirmLabel: "End Poll",
      danger: true,
    });
    // Without a confirmation nothing is sent and no toast comes.
    if (!confirmed) return;
    await send(item, () => core.endPoll(key, item.itemId), {
      log: "a poll could not be ended",
      words: "The poll could not be ended",
    });
  };
  return {
    vote: (item, answers) =>
      send(item, () => core.voteInPoll(key, item.itemId, answers), {
        log: "a vote could not be sent",
        words: "The vote could not be sent",
      }),
    // The promise can be dropped because the sender catches the refusal itself.
    removeVote: (item) =>
      void send(item, () => core.removePollVote(key, item.itemId), {
        log: "a vote could not be removed",
        words: "The vote could not be removed",
      }),
    end: (item) => void end(item),
  };
}
