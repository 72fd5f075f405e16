/*
 * Shows a room's pinned messages in a card and, while it is mounted, reports them to the core as
 * seen. The followed list becomes up to three lines of text plus the rows, so a loading or problem
 * line can stand above messages that have already come. The tiles share one set of handlers and
 * one record of revealed spoilers. A jump closes the card before it leads away, as does unpinning
 * without Shift; following a link leaves the card as it is.
 */
import { HeaderCard } from "../../common/controls/cards/header-card.tsx";
import type { CardOpening } from "../../common/controls/cards/use-card-opening.ts";
import { PROTIP_CAPITALS } from "../../common/controls/dialogs/dialog-words.ts";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import { GrowingRows } from "../../common/controls/growing-rows.tsx";
import { openLink } from "../../common/controls/links/open-link.ts";
import { previewsOf } from "../../common/controls/messages/message-preview.tsx";
import { useSpoilerReveals } from "../../common/controls/messages/spoiler-reveals.ts";
import { usePinQuestions } from "../../common/controls/messages/use-pin-questions.ts";
import { StateLine } from "../../common/controls/notices/state-line.tsx";
import { isConversation } from "../../common/controls/room-drawing.ts";
import type { FollowLink } from "../../common/controls/room-menus/room-requests.ts";
import { mayChangePins, useRoomCapabilities } from "../../common/controls/room-menus/room-rights.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import { useEscapeCloses } from "../../common/controls/use-escape-closes.ts";
import { useLatest } from "../../common/controls/use-latest.ts";
import type { Core } from "../../common/core/core.ts";
import type { RoomSummary } from "../../common/core/page-records.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import type { System } from "../../common/core/system.ts";
import type { MessageItem } from "../../shared/core-port/messages.ts";
import { timelineKeyOf } from "../../shared/timeline-key.ts";
import { NoPinsPicture } from "./no-pins-picture.tsx";
import styles from "./pinned-card.module.css";
import { PINNED_MESSAGES, pinnedLinesOf } from "./pinned-lines.ts";
import { PinnedTile } from "./pinned-tile.tsx";
import { usePinnedList } from "./use-pinned-list.ts";
import { useSeenPins } from "./use-seen-pins.ts";

const WIDTH = 420;

export interface PinnedCardProps {
  readonly core: Core;
  readonly room: RoomSummary;
  readonly clock: () => number;
  readonly opener: Pick<RoomOpener, "openMessage">;
  readonly followLink: FollowLink;
  readonly system: System;
  readonly opening: CardOpening;
}

/** The room's pinned messages, hanging from the header. Opening it counts as having seen them. */
export function PinnedCard({ core, room, opening, clock, opener, followLink, system }: PinnedCardProps) {
  const { roomId } = room;
  const { close } = opening;
  useEscapeCloses(close);
  const toast = useToast();
  const status = usePinnedList(core, roomId);
  useSeenPins(core, roomId);
  const reveals = useSpoilerReveals(false);
  const canUnpin = mayChangePins(useRoomCapabilities(core, roomId));
  // Midnight of the present day in local time. Renders at 14:35 and 14:36 thus give the tiles the
  // same number, whereas the raw clock would change a prop of each memoised tile every time.
  const today = new Date(clock()).setHours(0, 0, 0, 0);
  // The message shown in the unpin question is drawn with the same day and the same spoiler
  // reveals as the tiles.
  const pinning = usePinQuestions(core, roomId, previewsOf({ nowMs: today, reveals, system }));

  const follow = useLatest((address: string) => void openLink(system, toast, followLink, roomId, address));
  // The card closes first, even for an item without an event id, which then leads nowhere. The
  // thread root goes into the timeline key together with the room, because the event id alone does
  // not say in which timeline to look.
  const jump = useLatest(({ eventId, threadRootId }: MessageItem) => {
    close();
    if (eventId !== undefined) void opener.openMessage({ ...timelineKeyOf(roomId, threadRootId), eventId });
  });
  // With Shift the card stays open, so several messages can be unpinned in a row. Without it the
  // card closes before the question comes up. The modifiers are handed on because the asking
  // depends on them too.
  const unpin = useLatest((item: MessageItem, modifiers: { readonly shift: boolean }) => {
    if (!modifiers.shift) close();
    pinning.unpin(item, modifiers);
  });

  const { loading, problem, empty } = pinnedLinesOf(status, isConversation(room));
  // Waiting and Refused carry no list and count as no rows here. That alone does not bring up the
  // picture: it hangs on `empty`, which needs a list that has come with nothing in it, nothing
  // loading and nothing failed.
  const messages = status.kind === "Listed" ? status.list.messages : [];
  return (
    <HeaderCard glyph="PushPin" title={PINNED_MESSAGES} width={WIDTH} opening={opening}>
      {loading && <StateLine kind="Loading" text={loading} />}
      {problem && <StateLine kind="Problem" text={problem} />}
      {empty && (
        <ScrollArea bar="Thin" className={styles.scroller} contentClassName={styles.empty}>
          <NoPinsPicture />
          <p className={styles.emptyText}>{empty}</p>
        </ScrollArea>
      )}
      {messages.length > 0 && (
        <ScrollArea bar="Thin" className={styles.scroller}>
          <ul className={styles.list}>
            <GrowingRows rows={messages}>
              {(item) => (
                <PinnedTile
                  key={item.itemId}
                  item={item}
                  today={today}
                  reveals={reveals}
                  onOpenLink={follow}
                  onJump={jump}
                  onUnpin={canUnpin ? unpin : undefined}
                />
              )}
            </GrowingRows>
          </ul>
        </ScrollArea>
      )}
      {empty && (
        <div className={styles.tip}>
          <strong className={styles.protip}>{PROTIP_CAPITALS}</strong>
          <p className={styles.tipText}>You can pin a message from its context menu.</p>
        </div>
      )}
    </HeaderCard>
  );
}
