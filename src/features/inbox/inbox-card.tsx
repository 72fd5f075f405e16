/*
 * Lays out the inbox as a floating dialog: a head, the two tabs and the panel of the tab that is
 * shown. The tab is held by the caller, so a choice goes out through `onShow` and comes back as
 * `tab`. The marking of unread rooms is held here and lent to the unread tab, whereas the mentions
 * tab reads for itself each time it is mounted. Picking something goes out through `onOpen` or
 * `onJump`, and closing is left to the caller too.
 */
import { type KeyboardEvent, type RefObject, useId } from "react";
import { SecondaryIconButton } from "../../common/controls/buttons/icon-button.tsx";
import { CardHead } from "../../common/controls/cards/card-head.tsx";
import { FloatingCard } from "../../common/controls/cards/floating-card.tsx";
import type { CardAnchor } from "../../common/controls/cards/placing.ts";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { useTileFocus } from "../../common/controls/cards/use-tile-focus.ts";
import { keepTabInside } from "../../common/controls/dialogs/tab-stops.ts";
import { TabList } from "../../common/controls/tabs/tab-list.tsx";
import type { Core } from "../../common/core/core.ts";
import type { Jump } from "../../common/core/places/room-opener.ts";
import type { EventId, RoomId } from "../../shared/core-port/identifiers.ts";
import styles from "./inbox-card.module.css";
import { INBOX, type InboxTab, TABS } from "./inbox-words.ts";
import { MentionsTab } from "./mentions-tab.tsx";
import { UnreadTab } from "./unread-tab.tsx";
import { useUnreadMarking } from "./use-unread-marking.ts";

const WIDTH = 480;
const MARK_ALL = "Mark All as Read";

interface InboxCardProps {
  readonly core: Core;
  readonly clock: () => number;
  readonly anchor: CardAnchor;
  readonly opener: RefObject<HTMLButtonElement | null>;
  readonly tab: InboxTab;
  readonly onShow: (tab: InboxTab) => void;
  readonly onClose: () => void;
  readonly onOpen: (roomId: RoomId, threadRootId: EventId | undefined) => void;
  readonly onJump: (message: Jump) => void;
}

/** What waits for the reader: rooms with something unread, and messages that mention them. */
export function InboxCard({ core, clock, anchor, opener, tab, onShow, onClose, onOpen, onJump }: InboxCardProps) {
  // The tab list and the panel get the same id, which ties the tabs to the element they switch.
  const panel = useId();
  const tileFocus = useTileFocus();
  // Kept while the tabs change, so that what was marked as read stays away.
  const marking = useUnreadMarking(core);
  // Each key is first offered to the keeping of Tab inside the card; past that, Escape alone does
  // something here.
  const keyPressed = (event: KeyboardEvent): void => {
    keepTabInside(event);
    // While an input method is composing, Escape belongs to the composition and must not close the
    // card.
    if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // Without this, handlers further out would get the same Escape and could act on it after the
    // card has closed.
    event.stopPropagation();
    onClose();
  };
  return (
    <FloatingCard
      anchor={anchor}
      role="dialog"
      label={INBOX}
      width={WIDTH}
      opener={opener}
      onClose={onClose}
      onKeyDown={keyPressed}
      className={styles.card}
    >
      <CardHead glyph="Tray" title={INBOX}>
        {tab === "Unread" && (
          <Tooltip text={MARK_ALL} placement="Above">
            <SecondaryIconButton label={MARK_ALL} icon="Checks" onClick={() => void marking.markAll()} />
          </Tooltip>
        )}
      </CardHead>
      <TabList label={INBOX} tabs={TABS} shown={tab} onShow={onShow} panel={panel} className={styles.tabs} />
      <div ref={tileFocus} id={panel} role="tabpanel" aria-label={tab} className={styles.panel}>
        {tab === "Unread" ? (
          <UnreadTab marking={marking} clock={clock} onOpen={onOpen} />
        ) : (
          <MentionsTab core={core} clock={clock} onJump={onJump} />
        )}
      </div>
    </FloatingCard>
  );
}
