import { type ListedRoom, listedRoom } from "../../shared/core-port/listed-room.ts";
import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import type { RoomListStream } from "../../shared/core-port/streams.ts";
import type { Batch } from "../../shared/list-diff.ts";
import type { Follower } from "../interface.ts";
import { compareNames, compareTexts } from "../text/name-order.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry } from "./room-entry.ts";
import { type ListRule, SortedList } from "./sorted-list.ts";

/** Whether the reader is in a room that is no space, and not in one in which it goes on. */
export const isShown = (entry: RoomEntry): boolean =>
  entry.membership === "join" && !entry.isReplaced && !entry.summary.isSpace;
const isConversation = (entry: RoomEntry): boolean => isShown(entry) && entry.summary.isDm && !entry.isClosed;
/** The rooms that the lists show outside of every space. */
export const isOnItsOwn = (entry: RoomEntry): boolean => isShown(entry) && !entry.summary.isDm && !entry.isInSpace;

const pinnedFirst = (a: RoomEntry, b: RoomEntry): number => Number(b.summary.isPinned) - Number(a.summary.isPinned);

export const byActivity = (a: RoomEntry, b: RoomEntry): number =>
  pinnedFirst(a, b) || b.lastActivity - a.lastActivity || byId(a, b);
const byName = (a: RoomEntry, b: RoomEntry): number =>
  pinnedFirst(a, b) || compareNames(a.summary.displayName, b.summary.displayName) || byId(a, b);
const newestFirst = (a: RoomEntry, b: RoomEntry): number => b.since - a.since || byId(a, b);

function byId(a: RoomEntry, b: RoomEntry): number {
  return compareTexts(a.summary.roomId, b.summary.roomId);
}

const LISTS: Readonly<Record<RoomListStream, ListRule<RoomEntry>>> = {
  roomsByName: { holds: isOnItsOwn, compare: byName },
  roomsByActivity: { holds: isOnItsOwn, compare: byActivity },
  directMessages: { holds: isConversation, compare: byActivity },
  conversations: { holds: (entry) => isConversation(entry) || isOnItsOwn(entry), compare: byActivity },
  invitations: { holds: (entry) => entry.membership === "invite", compare: newestFirst },
};

const rows = new WeakMap<RoomSummary, ListedRoom>();

/** A room's row, which is made once for all lists and stays the same as long as the room's summary does. */
function rowOf({ summary }: RoomEntry): ListedRoom {
  const row = rows.get(summary) ?? listedRoom(summary);
  rows.set(summary, row);
  return row;
}

/** Follows one of the reader's room lists: whole at first, then by its changes. */
export function followRoomList(
  book: Pick<RoomBook, "entries" | "follow">,
  name: RoomListStream,
  onChanges: (changes: Batch<ListedRoom>) => void,
): Follower {
  const list = new SortedList(LISTS[name], rowOf);
  let isOpen = true;
  onChanges([list.fill(book.entries.values())]);
  const unfollow = book.follow((changes) => {
    if (!isOpen) return;
    const batch = list.change(changes);
    if (batch.length > 0) onChanges(batch);
  });
  return {
    close() {
      isOpen = false;
      unfollow();
    },
  };
}
