/*
 * Puts together what a row shows below its text, in a fixed order from the poll down to the thread
 * line. Most pieces are switched on here by the item's fields and by the host's `parts`, while the
 * not-sent line and the thread line get the item and may draw nothing. A row that draws a mosaic
 * leaves out the upload bar and the reaction chips.
 */
import { uploadShare } from "../../../common/controls/messages/message-item.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { clickAnchor } from "../acting/click-anchor.ts";
import { LinkCard } from "../link-card/link-card.tsx";
import { MessageMedia } from "../media/message-media.tsx";
import { PollCard } from "../polls/poll-card.tsx";
import styles from "./message-row.module.css";
import { ReactionChips } from "./reaction-chips.tsx";
import type { RowHost } from "./row-host.ts";
import { NotSentLine, ThreadLine, UndecryptableLine, UploadBar } from "./row-lines.tsx";

export interface RowPartsProps {
  readonly item: MessageItem;
  readonly host: RowHost;
  /** The rows whose pictures this one draws with its own, itself first. */
  readonly mosaic: readonly MessageItem[] | undefined;
}

/**
 * Adds what changes while a row stands there to what it is given. Here `isLit` goes to the media
 * alone.
 */
export interface RowPartsState extends RowPartsProps {
  /** The row shows what can be done with its message. */
  readonly isLit: boolean;
}

/** What stands under a message's text. */
export function RowParts({ item, host, mosaic, isLit }: RowPartsState) {
  const { actions, acting } = host;
  const { itemId } = item;
  // Undefined means that there is no upload to show. The check below is against undefined, not for
  // truth, so that an upload at 0 percent still has its empty bar.
  const uploaded = uploadShare(item);
  // Governs only the chip that adds a reaction: an item of another kind still shows the reactions
  // it has, and they can be toggled.
  const canReact = item.kind === "Message";
  return (
    <>
      {item.poll && <PollCard item={item} poll={item.poll} polls={host.polls} />}
      {item.undecryptable && <UndecryptableLine reason={item.undecryptable} onVerifyDevice={host.exits.verifyDevice} />}
      {host.parts.linkCard !== "None" && item.link !== undefined && (
        <LinkCard item={item} host={host.links} showsPicture={host.parts.linkCard === "Full"} />
      )}
      <MessageMedia item={item} mosaic={mosaic} isLit={isLit} host={host} />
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
      <ThreadLine item={item} timeline={host.timeline} onOpen={host.exits.openThread} />
    </>
  );
}
