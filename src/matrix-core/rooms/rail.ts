import type { MessageLine } from "../../shared/core-port/messages.ts";
import { present } from "../../shared/core-port/present.ts";
import type { Rail, SpaceSummary, UnreadRoom } from "../../shared/core-port/rooms.ts";
import type { RoomsPlacement } from "../../shared/core-port/settings.ts";
import type { SettingsStore } from "../app/settings-store.ts";
import { faceOf } from "../events/face.ts";
import type { Follower } from "../interface.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry, SpaceChild } from "./room-entry.ts";
import { byActivity, isOnItsOwn, isShown } from "./room-lists.ts";
import type { EntryChange } from "./sorted-list.ts";
import type { MappedSpace } from "./space-map.ts";

/** The newest message of a room on one line. */
export type LatestLine = (roomId: string) => MessageLine | undefined;

/** What the reader has closed waits nowhere: it is back with the next message. */
export const isHeard = ({ summary, isClosed }: RoomEntry): boolean => summary.isUnread && !summary.isMuted && !isClosed;

/** What waits in some rooms, taken together. */
function waitingIn(rooms: Iterable<RoomEntry>): { hasUnread: boolean; unreadMentions: number } {
  let hasUnread = false;
  let unreadMentions = 0;
  for (const room of rooms) {
    hasUnread ||= isHeard(room);
    unreadMentions += room.summary.unreadMentions;
  }
  return { hasUnread, unreadMentions };
}

/** The joined rooms that a space lists, itself and in its categories. */
export function roomsOfSpace(book: RoomBook, { children, categories }: MappedSpace): RoomEntry[] {
  return listedRooms(book, [children, ...categories.map((category) => category.children)].flat());
}

export function listedRooms(book: RoomBook, children: readonly SpaceChild[]): RoomEntry[] {
  const ids = new Set(children.map((child) => child.roomId));
  return [...ids].flatMap((id) => book.entries.get(id) ?? []).filter(isListed);
}

/** Whether a space may show the room; direct conversations stand on Home alone. */
export const isListed = (entry: RoomEntry): boolean => isShown(entry) && !entry.summary.isDm;

export function spaceSummaryOf(book: RoomBook, mapped: MappedSpace): SpaceSummary {
  const { spaceId, displayName } = mapped;
  const { avatarIndex, initials, avatarUrl } = book.entries.get(spaceId)?.summary ?? faceOf(spaceId, displayName);
  return present({
    spaceId,
    displayName,
    avatarIndex,
    initials,
    avatarUrl,
    ...waitingIn(roomsOfSpace(book, mapped)),
  });
}

export function unreadRoomOf({ summary }: RoomEntry, latest: LatestLine): UnreadRoom {
  return present({ room: summary, latest: latest(summary.roomId) });
}

/** The rail as it stands. Where rooms in no space are listed on Home, those that mention the reader wait there too. */
function railOf(book: RoomBook, placement: RoomsPlacement, latest: LatestLine): Rail {
  const own: RoomEntry[] = [];
  const waiting: RoomEntry[] = [];
  for (const entry of book.entries.values()) {
    if (isOnItsOwn(entry)) {
      own.push(entry);
      if (placement !== "Server" && entry.summary.unreadMentions > 0) waiting.push(entry);
    } else if (isShown(entry) && entry.summary.isDm && isHeard(entry)) waiting.push(entry);
  }
  return {
    spaces: book.spaces.map((mapped) => spaceSummaryOf(book, mapped)),
    directMessages: waiting
      .sort((a, b) => b.lastActivity - a.lastActivity || byActivity(a, b))
      .map((entry) => unreadRoomOf(entry, latest)),
    rooms: { roomCount: own.length, ...waitingIn(own) },
  };
}

/** Follows the rail. It is another one too when the reader chooses where the rooms in no space are listed. */
export function followRail(
  book: RoomBook,
  settings: Pick<SettingsStore, "read" | "follow">,
  latest: LatestLine,
  onRail: (rail: Rail) => void,
): Follower {
  const follower = followValue(book, () => railOf(book, settings.read("roomsPlacement"), latest), onRail, isOnRail);
  const unfollow = settings.follow(follower.look);
  return {
    close() {
      unfollow();
      follower.close();
    },
  };
}

/**
 * Whether a change can show on the rail: another message in a channel that is unread already can't, unless it waits there
 * by itself, with the number of its messages.
 */
function isOnRail({ before, after }: EntryChange<RoomEntry>): boolean {
  if (!before || !after || after.summary.isDm || after.summary.isSpace) return true;
  if (after.summary.unreadMentions > 0 && isOnItsOwn(after)) return true;
  const shown = ({ membership, isInSpace, isReplaced, summary }: RoomEntry): string =>
    [membership, isInSpace, isReplaced, summary.isDm, summary.isUnread, summary.isMuted, summary.unreadMentions].join();
  return shown(before) !== shown(after);
}

/** Follows something that is made from the rooms: the current one at once, then each that differs. */
export function followValue<Value>(
  book: Pick<RoomBook, "follow">,
  make: () => Value | undefined,
  onValue: (value: Value) => void,
  matters: (change: EntryChange<RoomEntry>) => boolean = () => true,
): Follower & { readonly look: () => void } {
  let told: string | undefined;
  let isOpen = true;
  const look = (): void => {
    if (!isOpen) return;
    const value = make();
    const text = JSON.stringify(value);
    if (value === undefined || text === told) return;
    told = text;
    onValue(value);
  };
  const unfollow = book.follow((changes, spacesChanged) => {
    if (spacesChanged || changes.some(matters)) look();
  });
  look();
  return {
    look,
    close() {
      isOpen = false;
      unfollow();
    },
  };
}
