import { CardToggle } from "../../common/controls/cards/card-toggle.tsx";
import type { Core } from "../../common/core/core.ts";
import type { RoomSummary } from "../../common/core/page-records.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import type { System } from "../../common/core/system.ts";
import { useStore } from "../../common/core/use-store.ts";
import { isShortcutPressed } from "../../shared/shortcuts/shortcut-catalogue.ts";
import styles from "./pin-button.module.css";
import { PinnedCard } from "./pinned-card.tsx";
import { PINNED_MESSAGES } from "./pinned-lines.ts";

export interface PinButtonProps {
  readonly core: Core;
  readonly room: RoomSummary;
  readonly avatars: AvatarImages;
  readonly clock: () => number;
  readonly opener: Pick<RoomOpener, "open">;
  readonly system: System;
}

const isPinsKey = (event: KeyboardEvent): boolean => isShortcutPressed(event, "TogglePins");

/** Opens the room's pinned messages, and shows whether there are some that the reader has not seen. */
export function PinButton(props: PinButtonProps) {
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
