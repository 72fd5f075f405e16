/*
 * Reads what the reader shares with a person once, as one list, and splits it by `isSpace` into
 * two tabs. Switching tabs only filters that list again and reads nothing. A press on a row first
 * tells the caller that the reader leaves, then goes to the space or opens the room.
 */
import { useId, useState } from "react";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import { GrowingRows } from "../../../common/controls/growing-rows.tsx";
import { EmptyState } from "../../../common/controls/notices/empty-state.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { TabList } from "../../../common/controls/tabs/tab-list.tsx";
import type { SpaceId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { SharedRoom } from "../../../shared/core-port/people.ts";
import { SharedRoomRow } from "./shared-room-row.tsx";
import styles from "./shared-tabs.module.css";
import { useSharedRooms } from "./use-shared-rooms.ts";

const FULL_PROFILE_TABS = ["Shared Spaces", "Shared Rooms"] as const;
type ProfileTab = (typeof FULL_PROFILE_TABS)[number];

/**
 * Keyed by the tab names, so a tab added above without its own sentence does not compile.
 */
const EMPTY_SENTENCES: Readonly<Record<ProfileTab, string>> = {
  "Shared Spaces": "You share no spaces.",
  "Shared Rooms": "You share no rooms.",
};

interface SharedTabsProps {
  readonly host: ProfileHost;
  readonly userId: UserId;
  /** Runs before a room or space opens. */
  readonly onLeave: () => void;
}

/** The spaces and rooms that the reader shares with a person. */
export function SharedTabs({ host, userId, onLeave }: SharedTabsProps) {
  // Absent while the read runs and also after it failed. Neither case may claim that nothing is
  // shared, so the panel then holds an empty list and no sentence.
  const shared = useSharedRooms(host.core, userId);
  const [shown, setShown] = useState<ProfileTab>("Shared Spaces");
  const panel = useId();
  // Both sides are booleans: with "Shared Rooms" shown the right side is false, so just the
  // entries whose `isSpace` is false stay.
  const rows = shared?.filter(({ isSpace }) => isSpace === (shown === "Shared Spaces"));
  const open = ({ roomId, isSpace }: SharedRoom): void => {
    onLeave();
    // A space's id arrives typed as a room's id, so the cast is sound only behind this check.
    if (isSpace) host.actions.chooseSpace(roomId as SpaceId);
    else void host.opening.open(roomId);
  };
  // The `key` on the rows changes with the tab, so `GrowingRows` starts afresh there and carries
  // no state over from the other list.
  return (
    <div className={styles.shared}>
      <TabList label="Shared with the person" tabs={FULL_PROFILE_TABS} shown={shown} onShow={setShown} panel={panel} />
      <div id={panel} role="tabpanel" aria-label={shown} className={styles.panel}>
        {rows?.length === 0 ? (
          <EmptyState icon="ChatTeardropText" text={EMPTY_SENTENCES[shown]} />
        ) : (
          <ScrollArea bar="Thin">
            <ul className={styles.rows}>
              {rows && (
                <GrowingRows key={shown} rows={rows}>
                  {(room) => <SharedRoomRow key={room.roomId} room={room} onOpen={open} />}
                </GrowingRows>
              )}
            </ul>
          </ScrollArea>
        )}
      </div>
    </div>
  );
}
