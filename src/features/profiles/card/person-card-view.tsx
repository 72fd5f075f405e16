import { type ReactNode, useEffect, useRef } from "react";
import { ownStatusDot } from "../../../common/controls/people/own-status.ts";
import { presenceDot } from "../../../common/controls/people/presence-dots.ts";
import { ProfileCardTop } from "../../../common/controls/people/profile-card-top.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { ownBubbleOf, StatusBubble } from "../../../common/controls/people/status-bubble.tsx";
import { usePersonModeration } from "../../../common/controls/person-menus/use-person-moderation.ts";
import type { Core } from "../../../common/core/core.ts";
import type { PageStores } from "../../../common/core/page-stores.ts";
import { useStore, useStorePart } from "../../../common/core/use-store.ts";
import type { RoomId, UserId } from "../../../shared/core-port/identifiers.ts";
import { useSharedRoomCount } from "../full-profile/use-shared-rooms.ts";
import { SwordsButton } from "./band-button.tsx";
import { CardMenuButton } from "./card-menu-button.tsx";
import { CardRoleLine } from "./card-role-line.tsx";
import styles from "./person-card-view.module.css";
import type { ShownCard } from "./shown-card.ts";

interface PersonCardViewProps {
  readonly host: ProfileHost;
  readonly card: ShownCard;
  readonly place: "Popout" | "Column" | "FullProfile";
  /** The room in which the reader met the person; the full profile knows none. */
  readonly roomId?: RoomId | undefined;
  /** How many are in that room: whoever comes into it shares one more with the reader. */
  readonly memberCount?: number | undefined;
  /** The full profile's buttons, before the one of the menu. */
  readonly actions?: ReactNode;
  /** Runs before whatever leads away from the card. */
  readonly onLeave: () => void;
}

/** A person: who they are, what they say, what the reader shares with them and which role they have. */
export function PersonCardView({ host, card, place, roomId, memberCount, actions, onLeave }: PersonCardViewProps) {
  const { core, stores } = host;
  const { person, verification, isReader } = card;
  const { userId } = person;
  const presence = useStorePart(core.presence, (people) => people.get(userId));
  const own = useStore(core.ownStatus);
  const moderation = usePersonModeration(core, roomId, userId);
  useWatchedPresence(stores, userId);

  const { openModView, setStatus, editOwnProfile } = host.actions;
  const leaving = (run: () => void) => (): void => {
    onLeave();
    run();
  };
  // It stands beside the open room alone; the card of a conversation in a list may be that of another.
  const isRoomOpen = useStorePart(stores.chosenPlace, (chosen) => chosen?.roomId === roomId);
  const opensModView = isRoomOpen && moderation && moderation !== "Reading" && moderation.rights.moderates;
  const menu = <CardMenuButton {...{ host, person, onLeave }} stands={place === "FullProfile" ? "Actions" : "Band"} />;
  return (
    <ProfileCardTop
      size={place === "FullProfile" ? "Full" : "Normal"}
      {...{ person, verification }}
      dot={isReader ? ownStatusDot(own) : presence && presenceDot(presence.state)}
      bubble={
        <StatusBubble
          content={isReader ? ownBubbleOf(own, leaving(setStatus)) : { kind: "Theirs", custom: presence?.customStatus }}
        />
      }
      bandButtons={
        place !== "FullProfile" && (
          <>
            {opensModView && roomId !== undefined && (
              <SwordsButton onClick={leaving(() => openModView(person, roomId))} />
            )}
            {menu}
          </>
        )
      }
      avatarAction={
        place === "Popout" && isReader ? { label: "Edit Profile", run: leaving(editOwnProfile) } : undefined
      }
    >
      {place === "FullProfile" ? (
        <div className={styles.actions}>
          {actions}
          {menu}
        </div>
      ) : (
        <>
          <SharedRoomsLine {...{ core, userId, memberCount }} />
          {roomId !== undefined && <CardRoleLine {...{ host, person, roomId, moderation, onLeave }} />}
        </>
      )}
    </ProfileCardTop>
  );
}

/** Has the core follow the presence of whom a card shows, for as long as it does. */
function useWatchedPresence({ profileScope }: Pick<PageStores, "profileScope">, userId: UserId): void {
  const card = useRef(undefined);
  useEffect(() => {
    profileScope.show(card, userId);
    return () => profileScope.show(card, undefined);
  }, [profileScope, userId]);
}

function SharedRoomsLine({
  core,
  userId,
  memberCount,
}: Pick<PersonCardViewProps, "memberCount"> & { readonly core: Core; readonly userId: UserId }) {
  const count = useSharedRoomCount(core, userId, memberCount);
  const words = count === 1 ? "1 Shared Room" : `${count} Shared Rooms`;
  return (
    <div data-late={count === undefined} className={styles.shared}>
      {count !== undefined && words}
    </div>
  );
}
