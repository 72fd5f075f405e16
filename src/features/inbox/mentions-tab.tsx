/*
 * Shows what `useMentions` has read: a line while reading or after a failure, an empty state, or
 * the tiles with a button for the next page. A tile's wishes are turned here into a jump or a
 * removal. The shortcut for the top entry works on the same list.
 */
import { useState } from "react";
import { LoadMoreButton } from "../../common/controls/buttons/row-button.tsx";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import { GrowingRows } from "../../common/controls/growing-rows.tsx";
import { StateLine } from "../../common/controls/notices/state-line.tsx";
import { useWindowShortcut } from "../../common/controls/shortcuts/use-window-shortcut.ts";
import type { Core } from "../../common/core/core.ts";
import type { Jump } from "../../common/core/places/room-opener.ts";
import { useStore } from "../../common/core/use-store.ts";
import { timelineKeyOf } from "../../shared/timeline-key.ts";
import styles from "./inbox-card.module.css";
import { InboxEmptyState } from "./inbox-empty-state.tsx";
import { MentionTile } from "./mention-tile.tsx";
import { useMentions } from "./use-mentions.ts";

interface MentionsTabProps {
  readonly core: Core;
  readonly clock: () => number;
  readonly onJump: (message: Jump) => void;
}

/** The messages that mention the reader. */
export function MentionsTab({ core, clock, onJump }: MentionsTabProps) {
  const { state, loadMore, remove, markTop } = useMentions(core);
  // May still be undefined. Then, and for a mention without a place, no space is found and the
  // tile falls back to the room's picture.
  const spaces = useStore(core.rail)?.spaces;
  // The clock is read once, on mounting, so drawing again does not change the moment the times are
  // measured from.
  const [now] = useState(clock);
  useWindowShortcut("MarkTopInboxRead", () => void markTop());
  if (state.kind !== "Shown") {
    return state.kind === "Failed" ? (
      <StateLine kind="Problem" text="The mentions could not be loaded." />
    ) : (
      <StateLine kind="Loading" text="Loading..." />
    );
  }
  const { mentions, hasMore, more } = state;
  // With another page to read, an emptied list still shows the button that loads it, not the empty
  // state.
  if (mentions.length === 0 && !hasMore) return <InboxEmptyState kind="NoMentions" />;
  return (
    <ScrollArea bar="Thin" className={styles.list} contentClassName={styles.listContent}>
      <ul aria-label="Mentions" className={styles.tiles}>
        <GrowingRows rows={mentions}>
          {(mention) => (
            <MentionTile
              key={mention.eventId}
              {...{ mention, now }}
              space={spaces?.find(({ spaceId }) => spaceId === mention.place?.spaceId)}
              onJump={() => {
                const { room, message, eventId } = mention;
                // The key names the room, or the thread if the message has a root; the event ID
                // adds the message to land on.
                onJump({ ...timelineKeyOf(room.roomId, message.threadRootId), eventId });
              }}
              onRemove={() => void remove(mention)}
            />
          )}
        </GrowingRows>
      </ul>
      {hasMore && <LoadMoreButton inCard disabled={more === "Reading"} onClick={() => void loadMore()} />}
      {more === "Failed" && <StateLine kind="Problem" text="The next mentions could not be loaded." />}
    </ScrollArea>
  );
}
