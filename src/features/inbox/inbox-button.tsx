import { useRef, useState } from "react";
import { closeOpenCards } from "../../common/controls/cards/floating-card.tsx";
import { columnToBarFoot, type TargetBox } from "../../common/controls/cards/placing.ts";
import { classNames } from "../../common/controls/class-names.ts";
import ring from "../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import { lateView } from "../../common/controls/late-view.tsx";
import { useWindowShortcut } from "../../common/controls/shortcuts/use-window-shortcut.ts";
import type { Core } from "../../common/core/core.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import styles from "./inbox-button.module.css";
import { INBOX, type InboxTab } from "./inbox-words.ts";

const InboxCard = lateView(async () => (await import("./inbox-card.tsx")).InboxCard);

interface InboxButtonProps {
  readonly core: Core;
  readonly clock: () => number;
  readonly avatars: AvatarImages;
  readonly opening: RoomOpener;
}

/** Opens the inbox under the window's band. It remembers which of its tabs was shown last. */
export function InboxButton({ core, clock, avatars, opening }: InboxButtonProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [tab, setTab] = useState<InboxTab>("Unread");
  const [under, setUnder] = useState<TargetBox>();
  const turn = (): void => setUnder(under ? undefined : columnToBarFoot(button.current));
  const close = (): void => setUnder(undefined);
  useWindowShortcut("ToggleInbox", () => {
    // Under a dialogue the button can't be pressed, and its card would lie over the dialogue.
    if (button.current?.closest("[inert]")) return;
    if (!under) closeOpenCards();
    turn();
  });
  return (
    <>
      <button
        ref={button}
        type="button"
        aria-label={INBOX}
        aria-haspopup="dialog"
        aria-expanded={under !== undefined}
        onClick={turn}
        className={classNames(ring.ring, styles.button)}
      >
        <Glyph name="Tray" />
      </button>
      {under && (
        <InboxCard
          {...{ core, clock, avatars, tab }}
          onShow={setTab}
          anchor={{ kind: "UnderLineRightEdge", target: under }}
          opener={button}
          onClose={close}
          onOpen={(roomId, eventId) => {
            close();
            void opening.open(roomId, eventId);
          }}
        />
      )}
    </>
  );
}
