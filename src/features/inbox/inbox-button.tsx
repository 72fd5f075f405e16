/*
 * Draws the button that opens and closes the inbox card. A press and the shortcut both go through
 * `useCardOpening`, which gives the card its place, its opener and the way to close it. What the
 * reader picks in the card comes back here as a room, a thread or a message; the card is closed,
 * and the room opener is then told where to go.
 */
import { useState } from "react";
import { useCardOpening } from "../../common/controls/cards/use-card-opening.ts";
import { classNames } from "../../common/controls/class-names.ts";
import ring from "../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import { lateView } from "../../common/controls/late-view.tsx";
import type { Core } from "../../common/core/core.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import { isShortcutPressed } from "../../shared/shortcuts/shortcut-catalogue.ts";
import styles from "./inbox-button.module.css";
import { INBOX, type InboxTab } from "./inbox-words.ts";

/**
 * Imported when it is needed, so the card's code does not load together with the button.
 */
const InboxCard = lateView(async () => (await import("./inbox-card.tsx")).InboxCard);

const isInboxKey = (event: KeyboardEvent): boolean => isShortcutPressed(event, "ToggleInbox");

interface InboxButtonProps {
  readonly core: Core;
  readonly clock: () => number;
  readonly opening: RoomOpener;
}

/** Opens the inbox under the window's band. It remembers which of its tabs was shown last. */
export function InboxButton({ core, clock, opening }: InboxButtonProps) {
  // Kept here because the card is unmounted when it closes: a reader who left it on Mentions finds
  // Mentions at the next opening.
  const [tab, setTab] = useState<InboxTab>("Unread");
  const { button, turn, opening: card } = useCardOpening(isInboxKey);
  return (
    <>
      <button
        ref={button}
        type="button"
        aria-label={INBOX}
        aria-haspopup="dialog"
        aria-expanded={card !== undefined}
        onClick={turn}
        className={classNames(ring.ring, styles.button)}
      >
        <Glyph name="Tray" />
      </button>
      {card && (
        <InboxCard
          {...{ core, clock, tab }}
          onShow={setTab}
          anchor={{ kind: "UnderLineRightEdge", target: card.under }}
          opener={card.opener}
          onClose={card.close}
          onOpen={(roomId, threadRootId) => {
            card.close();
            // With a thread root the thread is opened, without one the room itself.
            void (threadRootId ? opening.openThread({ roomId, threadRootId }) : opening.open(roomId));
          }}
          onJump={(message) => {
            card.close();
            void opening.openMessage(message);
          }}
        />
      )}
    </>
  );
}
