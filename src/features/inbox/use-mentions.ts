/*
 * Reads the mentions page by page and keeps the pages joined in one list. Taking a mention off
 * does not change that list: its event ID goes into a set of waiting keys, and what is shown is
 * the list without them. A refusal therefore only has to drop the key. The first page and the
 * later ones have separate states, so a failure further down leaves the mentions already read in
 * view.
 */
import { useEffect, useState } from "react";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import { useReturns } from "../../common/controls/use-returns.ts";
import type { Core } from "../../common/core/core.ts";
import type { OnPage } from "../../common/core/page-records.ts";
import type { InboxMention } from "../../shared/core-port/reading.ts";
import { Logger } from "../../shared/log.ts";
import { type PageOfMentions, withPage } from "./mention-pages.ts";
import { ROOM_NOT_MARKED } from "./use-unread-marking.ts";
import { useWaiting, withoutWaiting } from "./use-waiting.ts";

const logger = new Logger("features/inbox/use-mentions");

const MENTION_NOT_REMOVED = "The mention could not be removed.";

export type ShownMention = OnPage<InboxMention>;

type Reading = "Reading" | "Done" | "Failed";

/** What the tab of mentions shows. `more` is how the next page stands. */
type MentionsState =
  | { readonly kind: "Reading" | "Failed" }
  | {
      readonly kind: "Shown";
      readonly mentions: readonly ShownMention[];
      readonly hasMore: boolean;
      readonly more: Reading;
    };

/** The messages that mention the reader, page by page. One that is taken off goes at once, until the core refuses. */
export function useMentions(core: Pick<Core, "account" | "inboxMentions" | "removeMention" | "markRead">): {
  readonly state: MentionsState;
  readonly loadMore: () => Promise<void>;
  readonly remove: (mention: ShownMention) => Promise<void>;
  /** Marks the room of the first mention as read. */
  readonly markTop: () => Promise<void>;
} {
  const toast = useToast();
  const waiting = useWaiting();
  const [shown, setShown] = useState<PageOfMentions>();
  const [first, setFirst] = useState<Reading>("Reading");
  const [more, setMore] = useState<Reading>("Done");
  // Filtered in each drawing, so a mention whose key is dropped comes back in its old place.
  const mentions = shown ? withoutWaiting(shown.mentions, ({ eventId }) => eventId, waiting.keys) : [];
  // Told whether the first reading failed; when its value changes, the effect below reads the
  // first page again.
  const returns = useReturns(core.account, first === "Failed");

  // biome-ignore lint/correctness/useExhaustiveDependencies(returns): what failed is read anew.
  useEffect(() => {
    core.inboxMentions().then(
      (page) => {
        setShown(withPage(undefined, page));
        setFirst("Done");
      },
      (error) => {
        logger.warn("the mentions could not be read", { error });
        setFirst("Failed");
      },
    );
  }, [core, returns]);

  // `action` is already under way when it is passed in. On success the key stays, because the list
  // still holds the mention and would show it again.
  const takeOff = async ({ eventId }: ShownMention, action: Promise<void>, refused: string): Promise<void> => {
    waiting.add([eventId]);
    try {
      await action;
    } catch (error) {
      logger.warn("a mention could not be taken off", { eventId, error });
      waiting.remove([eventId]);
      toast({ kind: "Failure", text: refused });
    }
  };
  return {
    state:
      first === "Done" ? { kind: "Shown", mentions, hasMore: shown?.nextFrom !== undefined, more } : { kind: first },
    loadMore: async () => {
      // After a failure `nextFrom` is unchanged, so another press asks for the same page; during a
      // reading a press is ignored.
      if (shown?.nextFrom === undefined || more === "Reading") return;
      setMore("Reading");
      try {
        const page = await core.inboxMentions(shown.nextFrom);
        // Joined to the newest list, not to the one this call began with, which may be outdated
        // after the wait.
        setShown((newest) => withPage(newest, page));
        setMore("Done");
      } catch (error) {
        logger.warn("the next page of mentions could not be read", { error });
        setMore("Failed");
      }
    },
    remove: (mention) => takeOff(mention, core.removeMention(mention.eventId), MENTION_NOT_REMOVED),
    markTop: async () => {
      const [top] = mentions;
      // Marks the whole room as read but hides this one mention; others from the same room stay.
      if (top) await takeOff(top, core.markRead(top.room.roomId), ROOM_NOT_MARKED);
    },
  };
}
