/*
 * Draws the toggle for a room's pinned messages and leaves the card itself to a view that is
 * imported on demand. The room's pin record decides about the dot, while the toggle supplies the
 * opening that the card needs, which is why callers have to leave that prop out.
 */
import { CardToggle } from "../../common/controls/cards/card-toggle.tsx";
import { lateView } from "../../common/controls/late-view.tsx";
import { useStore } from "../../common/core/use-store.ts";
import { isShortcutPressed } from "../../shared/shortcuts/shortcut-catalogue.ts";
import styles from "./pin-button.module.css";
import type { PinnedCardProps } from "./pinned-card.tsx";
import { PINNED_MESSAGES } from "./pinned-lines.ts";

const PinnedCard = lateView(async () => (await import("./pinned-card.tsx")).PinnedCard);

const isPinsKey = (event: KeyboardEvent): boolean => isShortcutPressed(event, "TogglePins");

/** Opens the room's pinned messages, and shows whether there are some that the reader has not seen. */
export function PinButton(props: Omit<PinnedCardProps, "opening">) {
  // Without a record yet, the dot is simply not drawn.
  const pins = useStore(props.core.roomPins(props.room.roomId));
  return (
    <CardToggle
      glyph="PushPin"
      words={PINNED_MESSAGES}
      popup="dialog"
      shortcut={isPinsKey}
      mark={pins?.unseen && <span data-unseen-dot="" className={styles.dot} />}
      card={(opening) => <PinnedCard {...props} opening={opening} />}
    />
  );
}
