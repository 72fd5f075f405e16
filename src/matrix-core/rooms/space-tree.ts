import type { JoinableRoom, SpaceTree } from "../../shared/core-port/rooms.ts";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import { backgroundWork } from "../background-work.ts";
import type { Follower } from "../interface.ts";
import type { HierarchyRoom } from "../session/answers.ts";
import { HomeserverError, whereNotOffered } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { askAgain } from "../session/wait-after.ts";
import { givenName } from "../text/given-name.ts";
import { followValue, listedRooms, roomsOfSpace, spaceSummaryOf } from "./rail.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry, SpaceChild } from "./room-entry.ts";
import type { EntryChange } from "./sorted-list.ts";
import { nodeOf, type SpaceNode } from "./space-map.ts";
import { spaceChildrenOf } from "./summary.ts";

const log = new Logger("matrix-core/rooms/space-tree");

/** Kept, so that the rows stand where they stood as soon as a space opens. */
const JOINABLE = "rooms/joinable";
const PAGE = 200;
const MOST_PAGES = 5;
/** A large space takes a homeserver long the first time, and what stands before it may not wait so long. */
const TRIES = 5;
/** For so long a homeserver is asked again what a new room is: a busy one takes ten seconds to say so, or minutes. */
const UNTOLD_MS = 5 * 60_000;
const SHORTEST_WAIT_MS = 500;

type Asking = Pick<SessionContext["homeserver"], "hierarchy">;

export type SpaceDirectory = ReturnType<typeof openSpaceDirectory>;

/** What a space lists beyond the rooms that the reader is in. Only the homeserver knows it. */
export function openSpaceDirectory({ homeserver, rooms: store, closing }: SessionContext, book: RoomBook) {
  const joinable = new Map(store.kept<readonly (readonly [string, string])[]>(JOINABLE));
  const forMembers = new Set<string>();
  const isForMembers = (room: HierarchyRoom): boolean => {
    const isRestricted = room.join_rule === "restricted" || room.join_rule === "knock_restricted";
    // Most servers name no rooms there; they list only what the reader may see by being in one of them.
    const { allowed_room_ids: allowed } = room;
    return isRestricted && (!allowed || allowed.some(book.joined));
  };
  const mayJoin = (room: HierarchyRoom): boolean =>
    // The homeserver lists a channel also for those who are banned from it.
    store.room(room.room_id)?.membership !== "ban" &&
    (room.join_rule === "public" || book.entries.get(room.room_id)?.membership === "invite" || isForMembers(room));
  /** Where the homeserver describes no spaces, only the ids are known of what this one lists, and joining tells the rest. */
  const listedBy = (spaceId: string): { rooms: readonly HierarchyRoom[]; next_batch?: string } => ({
    rooms: (book.entries.get(spaceId)?.children ?? []).map(({ roomId }) => {
      return { room_id: roomId, join_rule: "public", num_joined_members: 0, children_state: [] };
    }),
  });
  const pageOf = (by: Asking, spaceId: string, from: string | undefined) =>
    askAgain(() => by.hierarchy(spaceId, { from, limit: PAGE }).catch(whereNotOffered(() => listedBy(spaceId))), {
      tries: TRIES,
      closing,
      after: ["Network", "Server"],
    });
  /** A busy homeserver lists a new room before it can say what it is called and who may join it. */
  const isUntold = (room: HierarchyRoom): boolean =>
    room.join_rule === undefined && room.name === undefined && !book.joined(room.room_id);
  /** Those rooms, each with since when. */
  const untold = new Map<string, number>();
  const learned = new Listeners<[]>();
  /** Takes in everything below the space. Gives since when the newest of its untold rooms is one. */
  const look = async (spaceId: string, by: Asking = homeserver): Promise<number> => {
    const rooms: HierarchyRoom[] = [];
    let from: string | undefined;
    for (let page = 0; page < MOST_PAGES; page++) {
      const answer = await pageOf(by, spaceId, from);
      rooms.push(...answer.rooms);
      from = answer.next_batch;
      if (from === undefined) break;
    }
    const told = new Set(rooms.map((room) => room.room_id));
    const spaces: SpaceNode[] = [];
    let hasLearned = false;
    for (const room of rooms) {
      if (!isUntold(room)) hasLearned = untold.delete(room.room_id) || hasLearned;
      else if (!untold.has(room.room_id)) untold.set(room.room_id, performance.now());
      if (isForMembers(room)) forMembers.add(room.room_id);
      else forMembers.delete(room.room_id);
      const name = givenName(room.name) ?? givenName(room.canonical_alias) ?? room.room_id;
      if (room.room_type === "m.space") {
        const children = spaceChildrenOf(room.children_state);
        // A channel that is closed by now is listed all the same, and the homeserver says nothing of it.
        if (from === undefined) for (const { roomId } of children) if (!told.has(roomId)) joinable.delete(roomId);
        if (room.room_id === spaceId) continue;
        spaces.push({ spaceId: room.room_id, displayName: name, children });
      } else if (mayJoin(room)) joinable.set(room.room_id, name);
      else joinable.delete(room.room_id);
    }
    store.keep(JOINABLE, [...joinable]);
    book.learnSpaces(spaces);
    if (hasLearned) learned.tell();
    return Math.max(...rooms.map((room) => untold.get(room.room_id) ?? Number.NEGATIVE_INFINITY));
  };
  const timers = new Map<string, NodeJS.Timeout>();
  /** Asks again what new rooms are, each time after twice as long. Of some that is never said. */
  const load = async (spaceId: string, by?: Asking): Promise<void> => {
    const untoldMs = performance.now() - (await look(spaceId, by));
    clearTimeout(timers.get(spaceId));
    if (untoldMs >= UNTOLD_MS || closing.aborted) return;
    const again = (): void =>
      void load(spaceId, homeserver.background).catch((error: unknown) => {
        log.debug("what a new room is could not be read", { spaceId, error });
      });
    timers.set(spaceId, setTimeout(again, Math.max(untoldMs, SHORTEST_WAIT_MS)).unref());
  };
  return {
    /** Rooms that the reader may join, by id, with their names. */
    joinable,
    /** The rooms and spaces among what was listed that open to the members of a space which the reader is in. */
    forMembers,
    /** Whether the homeserver has yet to say what a room is that it lists. */
    isUntold: (roomId: string): boolean => untold.has(roomId),
    /** Hears when it has said so. */
    follow: (listener: () => void): (() => void) => learned.add(listener),
    /** Asks the homeserver for everything below the space. */
    load: (spaceId: string): Promise<void> => load(spaceId),
  };
}

/** A space with its channels in categories; none while the reader is not in it. */
function treeOf(book: RoomBook, directory: SpaceDirectory, spaceId: string): SpaceTree | undefined {
  const entry = book.joined(spaceId);
  if (!entry?.summary.isSpace) return undefined;
  const mapped = book.spaceOf(spaceId) ?? { ...nodeOf(entry), categories: [] };
  const joinableOf = (children: readonly SpaceChild[]): JoinableRoom[] => {
    const successors = new Set(listedRooms(book, children).map((room) => room.successor));
    return children.flatMap(({ roomId, via }) => {
      const displayName = directory.joinable.get(roomId);
      // The reader is about to be in it, where its old room stands until then.
      const isNext = successors.has(roomId) && directory.forMembers.has(roomId);
      return displayName === undefined || isNext || book.joined(roomId) ? [] : [{ roomId, displayName, via }];
    });
  };
  const channelsOf = ({ children }: SpaceNode) => ({
    rooms: listedRooms(book, children).map((room) => room.summary),
    joinable: joinableOf(children),
  });
  return {
    space: spaceSummaryOf(book, mapped),
    ...channelsOf(mapped),
    categories: mapped.categories.map((category) => {
      const { spaceId, displayName } = category;
      return { spaceId, displayName, ...channelsOf(category) };
    }),
    editable: roomsOfSpace(book, mapped)
      .filter((room) => room.isEditable)
      .map((room) => room.summary.roomId),
  };
}

/**
 * Whether a change can show in a space's list. How many messages wait in a channel is told nowhere there, only whether some
 * do: another one in a busy channel changes nothing, and the list of a large space is long to make and to hand over.
 */
function isOnList({ before, after }: EntryChange<RoomEntry>): boolean {
  const shown = (entry: RoomEntry | undefined): string =>
    JSON.stringify(entry && { ...entry, lastActivity: 0, summary: { ...entry.summary, unreadMessages: 0 } }) ?? "";
  return shown(before) !== shown(after);
}

/** Follows a space's tree: what the store knows at once, then with the rooms that the reader may join. */
export function followSpace(
  { closing, changes }: Pick<SessionContext, "closing" | "changes">,
  book: RoomBook,
  directory: SpaceDirectory,
  spaceId: string,
  onTree: (tree: SpaceTree) => void,
): Follower {
  const follower = followValue(book, () => treeOf(book, directory, spaceId), onTree, isOnList);
  const end = new AbortController();
  let isStale = true;
  const load = backgroundWork("reading what a space lists", AbortSignal.any([closing, end.signal]), async () => {
    // Of many changes at once one run tells all.
    if (!isStale) return;
    isStale = false;
    try {
      await directory.load(spaceId);
      follower.look();
    } catch (error) {
      log.debug("what a space lists could not be read", { spaceId, error });
      if (!(error instanceof HomeserverError) || !error.mayPass) return;
      isStale = true;
      throw error;
    }
  });
  load();
  const loadAnew = (): void => {
    isStale = true;
    load();
  };
  const unfollowDirectory = directory.follow(follower.look);
  // A new channel has a name that only the homeserver knows.
  const unfollowBook = book.follow((_, spacesChanged) => spacesChanged && loadAnew());
  // A room that was left can be joined again, and so can one whose ban was lifted.
  const unfollowRooms = changes.follow(({ rooms }) => {
    if ([...rooms.values()].some(({ roomId, summary }) => summary && !book.joined(roomId))) loadAnew();
  });
  return {
    close() {
      end.abort();
      unfollowDirectory();
      unfollowBook();
      unfollowRooms();
      follower.close();
    },
  };
}
