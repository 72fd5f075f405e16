/*
 * Defines the entries of the rail as thin memoised wrappers around `RailEntry`. Each takes its own
 * props out, chooses label, pill, count and tile from them, and spreads the rest, which is the
 * roving state, into `RailEntry`. None holds state: a choice leaves through the callback that the
 * caller gave. As `memo` compares props by identity, an entry is spared a new drawing only while
 * its callbacks and records stay the same objects.
 */
import { memo } from "react";
import { classNames } from "../../common/controls/class-names.ts";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import { AppIcon } from "../../common/controls/marks/app-icon.tsx";
import { AVATAR_SIZES } from "../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../common/controls/people/face-picture.tsx";
import type { WindowPoint } from "../../common/controls/people/profile-host.ts";
import { RoomPicture } from "../../common/controls/people/room-picture.tsx";
import type { RoomSummary } from "../../common/core/page-records.ts";
import { ROOMS_SERVER_NAME } from "../../common/core/places/places.ts";
import type { EventId, RoomId } from "../../shared/core-port/identifiers.ts";
import type { Place, Rail, SpaceSummary } from "../../shared/core-port/rooms.ts";
import styles from "./rail-entries.module.css";
import { pillOf, RailEntry, type RailRoving } from "./rail-entry.tsx";

/** The share of Home's tile that the product's mark fills. */
const HOME_MARK_SHARE = 0.8;

/**
 * Each entry that leads to a place builds its own `Place` for `onPlace`, so one handler can serve
 * them all.
 */
interface PlaceEntryProps extends RailRoving {
  readonly selected: boolean;
  readonly onPlace: (place: Place) => void;
}

/**
 * Unread is fixed to false, so the pill is either "Selected" or "None" here. Conversations with
 * unread messages have entries of their own, `DirectMessageEntry`.
 */
export const HomeEntry = memo(function HomeEntry({ selected, onPlace, ...roving }: PlaceEntryProps) {
  return (
    <RailEntry
      {...roving}
      label="Direct Messages"
      pill={pillOf(selected, false)}
      onChoose={() => onPlace({ kind: "Home" })}
    >
      <AppIcon size={AVATAR_SIZES.RailIcon} shape="Tile" markShare={HOME_MARK_SHARE} />
    </RailEntry>
  );
});

interface InvitationsEntryProps extends RailRoving {
  readonly count: number;
  readonly onInvitations: () => void;
}

/** Leads Home, where the invitations wait for an answer. */
export const InvitationsEntry = memo(function InvitationsEntry({
  count,
  onInvitations,
  ...roving
}: InvitationsEntryProps) {
  // The pill is "Unread" whatever the count, so the caller decides whether the entry is there at
  // all. `String` gives the bare number, as in "Unread, 3"; without it the count would be told as
  // mentions.
  return (
    <RailEntry {...roving} label="Invitations" pill="Unread" count={count} countText={String} onChoose={onInvitations}>
      <span className={styles.tile}>
        <Glyph name="UserPlus" />
      </span>
    </RailEntry>
  );
});

interface DirectMessageEntryProps extends RailRoving {
  readonly room: RoomSummary;
  /** The thread in which its last message stands. */
  readonly threadRootId: EventId | undefined;
  /**
   * Gets `threadRootId` as it came, so the receiver has to handle undefined, a conversation to
   * open without a thread.
   */
  readonly onConversation: (roomId: RoomId, threadRootId: EventId | undefined) => void;
}

/** A conversation that waits with unread messages. */
export const DirectMessageEntry = memo(function DirectMessageEntry(props: DirectMessageEntryProps) {
  const { room, threadRootId, onConversation, ...roving } = props;
  // Counts messages and not mentions, hence its own wording: a count of 1 is told as "Unread, 1
  // message" and 4 as "Unread, 4 messages". The pill does not depend on whether the conversation
  // is open.
  return (
    <RailEntry
      {...roving}
      label={room.displayName}
      pill="Unread"
      count={room.unreadMessages}
      countText={(count) => (count === 1 ? "1 message" : `${count} messages`)}
      onChoose={() => onConversation(room.roomId, threadRootId)}
    >
      <RoomPicture room={room} size={AVATAR_SIZES.RailIcon} />
    </RailEntry>
  );
});

interface RoomsEntryProps extends PlaceEntryProps {
  readonly rooms: Rail["rooms"];
}

/**
 * Selection hides the unread pill but not the count: with unread rooms and two mentions, the
 * selected entry shows the "Selected" pill and still passes on its 2. The lit tile goes by
 * `selected` alone.
 */
export const RoomsEntry = memo(function RoomsEntry({ rooms, selected, onPlace, ...roving }: RoomsEntryProps) {
  return (
    <RailEntry
      {...roving}
      label={ROOMS_SERVER_NAME}
      pill={pillOf(selected, rooms.hasUnread)}
      count={rooms.unreadMentions}
      onChoose={() => onPlace({ kind: "Rooms" })}
    >
      <span className={classNames(styles.tile, selected && styles.lit)}>#</span>
    </RailEntry>
  );
});

interface SpaceEntryProps extends PlaceEntryProps {
  readonly space: SpaceSummary;
  /**
   * Gets the whole space with the point, so the menu's owner need not look the space up by its id.
   */
  readonly onMenu: (space: SpaceSummary, point: WindowPoint) => void;
}

/**
 * `space` is kept whole beside the fields taken from it, because the picture and the menu need the
 * record. A new record with equal contents is still another prop to `memo` and draws the entry
 * again.
 */
export const SpaceEntry = memo(function SpaceEntry(props: SpaceEntryProps) {
  const { space, selected, onPlace, onMenu, ...roving } = props;
  const { spaceId, displayName, hasUnread, unreadMentions } = space;
  return (
    <RailEntry
      {...roving}
      label={displayName}
      pill={pillOf(selected, hasUnread)}
      count={unreadMentions}
      onChoose={() => onPlace({ kind: "Space", spaceId })}
      onMenu={(point) => onMenu(space, point)}
    >
      <FacePicture face={space} size={AVATAR_SIZES.RailIcon} shape="Rail" />
    </RailEntry>
  );
});

interface ActionEntryProps extends RailRoving {
  readonly onChoose: () => void;
}

/**
 * Starts an action and is no place to be in, so its pill stays "None" and it is not marked as the
 * current page.
 */
export const AddEntry = memo(function AddEntry({ onChoose, ...roving }: ActionEntryProps) {
  return (
    <RailEntry {...roving} label="Join or create a space" pill="None" onChoose={onChoose}>
      <span className={styles.tile}>
        <Glyph name="PlusCircle" />
      </span>
    </RailEntry>
  );
});

interface ExploreEntryProps extends ActionEntryProps {
  readonly shown: boolean;
}

/**
 * `shown` does here what `selected` does for a place: it sets the "Selected" pill, and with it
 * `aria-current`, and lights the tile. There is no `Place` for it, so it opens through a plain
 * `onChoose`.
 */
export const ExploreEntry = memo(function ExploreEntry({ shown, onChoose, ...roving }: ExploreEntryProps) {
  return (
    <RailEntry {...roving} label="Explore Discoverable Servers" pill={pillOf(shown, false)} onChoose={onChoose}>
      <span className={classNames(styles.tile, shown && styles.lit)}>
        <Glyph name="Compass" />
      </span>
    </RailEntry>
  );
});
