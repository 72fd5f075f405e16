import { uploadShare } from "../../../common/controls/messages/message-item.ts";
import { clickAnchor } from "../acting/click-anchor.ts";
import { LinkCard } from "../link-card/link-card.tsx";
import { MessageMedia } from "../media/message-media.tsx";
import { PollCard } from "../polls/poll-card.tsx";
import styles from "./message-row.module.css";
import type { MessageRowProps } from "./message-row.tsx";
import { ReactionChips } from "./reaction-chips.tsx";
import { NotSentLine, ThreadLine, UndecryptableLine, UploadBar } from "./row-lines.tsx";

/** What stands under a message's text. */
export function RowParts({ item, host, mosaic }: Pick<MessageRowProps, "item" | "host" | "mosaic">) {
  const { actions, acting } = host;
  const { itemId } = item;
  const uploaded = uploadShare(item);
  const canReact = item.kind === "Message";
  return (
    <>
      {item.poll && <PollCard item={item} poll={item.poll} polls={host.polls} />}
      {item.undecryptable && <UndecryptableLine reason={item.undecryptable} onVerifyDevice={host.verifyDevice} />}
      {host.parts.linkCard !== "None" && item.link !== undefined && (
        <LinkCard item={item} host={host.links} showsPicture={host.parts.linkCard === "Full"} />
      )}
      <MessageMedia item={item} mosaic={mosaic} host={host} />
      {uploaded !== undefined && !mosaic && <UploadBar percent={uploaded} />}
      <NotSentLine item={item} onRetry={() => actions.retrySend(itemId)} onCancel={() => actions.cancelSend(itemId)} />
      {host.parts.reactionChips && !mosaic && item.reactions.length > 0 && (
        <ReactionChips
          reactions={item.reactions}
          onToggle={(reaction) => acting.toggle(item, reaction)}
          add={
            canReact
              ? { className: styles.addChip, onAdd: (event) => acting.openCard("Picker", item, clickAnchor(event)) }
              : undefined
          }
        />
      )}
      <ThreadLine item={item} timeline={host.timeline} avatars={host.avatars} onOpen={host.openThread} />
    </>
  );
}
