/*
 * Shows the unread rooms that the card's marking hands down, and passes each press back as an
 * opening or a marking. The list is not held here, so it outlasts a change of tabs.
 */
import { useState } from "react";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import { GrowingRows } from "../../common/controls/growing-rows.tsx";
import { StateLine } from "../../common/controls/notices/state-line.tsx";
import { useWindowShortcut } from "../../common/controls/shortcuts/use-window-shortcut.ts";
import type { EventId, RoomId } from "../../shared/core-port/identifiers.ts";
import styles from "./inbox-card.module.css";
import { InboxEmptyState } from "./inbox-empty-state.tsx";
import { UnreadTile } from "./unread-tile.tsx";
import type { UnreadMarking } from "./use-unread-marking.ts";

interface UnreadTabProps {
  readonly marking: UnreadMarking;
  readonly clock: () => number;
  /** Opens a room, with the thread in which something waits there. */
  readonly onOpen: (roomId: RoomId, threadRootId: EventId | undefined) => void;
}

/** The rooms with something unread. */
export function UnreadTab({ marking, clock, onOpen }: UnreadTabProps) {
  const { rooms, markRoom } = marking;
  // One moment for all the tiles, read from the clock when the tab is mounted.
  const [now] = useState(clock);
  // Stands before the early returns, since hooks have to run in every drawing. While the list is
  // missing or empty there is no top room, and the key does nothing.
  useWindowShortcut("MarkTopInboxRead", () => {
    const top = rooms?.[0];
    if (top) void markRoom(top.room.roomId);
  });
  // Undefined means that no list is there yet; an empty one means that nothing is unread.
  if (!rooms) return <StateLine kind="Loading" text="Loading..." />;
  if (rooms.length === 0) return <InboxEmptyState kind="CaughtUp" />;
  return (
    <ScrollArea bar="Thin" className={styles.list} contentClassName={styles.listContent}>
      <ul aria-label="Unread" className={styles.tiles}>
        <GrowingRows rows={rooms}>
          {(unread) => {
            // Without a latest line there is no thread root either, so the press opens the room
            // itself.
            const { roomId } = unread.room;
            return (
              <UnreadTile
                key={roomId}
                {...{ unread, now }}
                onOpen={() => onOpen(roomId, unread.latest?.threadRootId)}
                onMarkRead={() => void markRoom(roomId)}
              />
            );
          }}
        </GrowingRows>
      </ul>
    </ScrollArea>
  );
}
