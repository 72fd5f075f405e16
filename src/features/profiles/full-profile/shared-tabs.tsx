import { useId, useState } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import { EmptyState } from "../../../common/controls/notices/empty-state.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import type { SpaceId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { SharedRoom } from "../../../shared/core-port/people.ts";
import { SharedRoomRow } from "./shared-room-row.tsx";
import styles from "./shared-tabs.module.css";
import { useSharedRooms } from "./use-shared-rooms.ts";

interface ProfileTab {
  readonly name: string;
  readonly holdsSpaces: boolean;
  readonly emptySentence: string;
}

const FULL_PROFILE_TABS: readonly [ProfileTab, ProfileTab] = [
  { name: "Shared Spaces", holdsSpaces: true, emptySentence: "You share no spaces." },
  { name: "Shared Rooms", holdsSpaces: false, emptySentence: "You share no rooms." },
];

interface SharedTabsProps {
  readonly host: ProfileHost;
  readonly userId: UserId;
  /** Runs before a room or space opens. */
  readonly onLeave: () => void;
}

/** The spaces and rooms that the reader shares with a person. */
export function SharedTabs({ host, userId, onLeave }: SharedTabsProps) {
  const shared = useSharedRooms(host.core, userId);
  const [shown, setShown] = useState(FULL_PROFILE_TABS[0]);
  const panel = useId();
  const rows = shared?.filter(({ isSpace }) => isSpace === shown.holdsSpaces);
  const open = ({ roomId, isSpace }: SharedRoom): void => {
    onLeave();
    if (isSpace) host.actions.chooseSpace(roomId as SpaceId);
    else void host.opening.open(roomId);
  };
  return (
    <div className={styles.shared}>
      <div role="tablist" aria-label="Shared with the person" className={styles.tabs}>
        {FULL_PROFILE_TABS.map((tab) => (
          <button
            key={tab.name}
            type="button"
            role="tab"
            aria-selected={tab === shown}
            aria-controls={panel}
            onClick={() => setShown(tab)}
            className={classNames(styles.tab, ring.ring)}
          >
            {tab.name}
          </button>
        ))}
      </div>
      <div id={panel} role="tabpanel" aria-label={shown.name} className={styles.panel}>
        {rows?.length === 0 ? (
          <EmptyState icon="ChatTeardropText" text={shown.emptySentence} />
        ) : (
          <ScrollArea bar="Thin">
            <ul className={styles.rows}>
              {rows?.map((room) => (
                <SharedRoomRow key={room.roomId} room={room} avatars={host.avatars} onOpen={open} />
              ))}
            </ul>
          </ScrollArea>
        )}
      </div>
    </div>
  );
}
