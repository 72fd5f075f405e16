import { useEffect } from "react";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../common/core/core.ts";
import type { StartedReply } from "../../common/core/page-stores.ts";
import { useSetting } from "../../common/core/settings/use-setting.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { ValueStore } from "../../common/core/value-store.ts";
import type { ReplyTarget } from "../../shared/core-port/composing.ts";
import { Logger } from "../../shared/log.ts";
import { sameTimeline, type TimelineKey, timelineKeyOf } from "../../shared/timeline-key.ts";

const logger = new Logger("features/composer/use-reply");

/** A reply on its way with a message. */
export interface TakenReply {
  readonly to: ReplyTarget;
  /** Shows the reply on the box again, unless another one was started since. */
  readonly giveBack: () => void;
}

export interface Replying {
  /** The reply that was started in the box's timeline. */
  readonly reply: StartedReply | undefined;
  /** Whether replies mention the answered message's author. */
  readonly mention: boolean;
  readonly toggleMention: () => void;
  readonly leave: () => void;
  /** Takes the reply off the box, for a message to carry it. */
  readonly take: () => TakenReply | undefined;
}

type Replies = ValueStore<StartedReply | undefined>;

/** The reply that a timeline's box carries. It goes with the box. */
export function useReply(
  core: Pick<Core, "setting" | "setSetting">,
  { roomId, threadRootId }: TimelineKey,
  replies: Replies,
): Replying {
  const toast = useToast();
  const key = timelineKeyOf(roomId, threadRootId);
  const started = useStore(replies);
  const mention = useSetting(core, "replyMention");
  const replyIn = (shown: StartedReply | undefined) => (shown && sameTimeline(shown, key) ? shown : undefined);
  const leave = (): void => replies.set(undefined);

  useEffect(
    () => () => {
      const left = replies.snapshot();
      if (left && sameTimeline(left, timelineKeyOf(roomId, threadRootId))) replies.set(undefined);
    },
    [replies, roomId, threadRootId],
  );

  return {
    reply: replyIn(started),
    mention,
    leave,
    toggleMention: () => {
      core.setSetting("replyMention", !mention).catch((error: unknown) => {
        logger.warn("the reply mention setting could not be kept", { error });
        toast({ kind: "Failure", text: "The setting could not be kept." });
      });
    },
    take: () => {
      const reply = replyIn(replies.snapshot());
      if (!reply) return undefined;
      leave();
      return {
        to: { itemId: reply.itemId, mentionsAuthor: mention && !reply.own },
        giveBack: () => {
          if (!replies.snapshot()) replies.set(reply);
        },
      };
    },
  };
}
