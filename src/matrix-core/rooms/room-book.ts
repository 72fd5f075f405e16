import type { RoomPlace } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import type { RoomAttention } from "../attention/room-attention.ts";
import { CLOSED_CONVERSATION } from "../events/own-data.ts";
import type { SessionContext } from "../session/session-context.ts";
import { ArrangedRooms, type Rearranged } from "./arranged-rooms.ts";
import { openEntryMaker } from "./entry-maker.ts";
import { HeldRooms } from "./held-rooms.ts";
import { KnownNames } from "./known-names.ts";
import type { NewEntries, RoomEntry } from "./room-entry.ts";
import type { EntryChange } from "./sorted-list.ts";
import type { MappedSpace, SpaceNode } from "./space-map.ts";

const log = new Logger("matrix-core/rooms/room-book");

const OTHER_SPACES = "rooms/other-spaces";

type BookFollower = (changes: readonly EntryChange<RoomEntry>[], spacesChanged: boolean) => void;

export interface RoomBook {
  /** Every room that the reader is in or invited to, by its id. */
  readonly entries: ReadonlyMap<string, RoomEntry>;
  /** The spaces of the rail, in its order. */
  readonly spaces: readonly MappedSpace[];
  /** The space of the rail with that id; none for a category. */
  spaceOf(spaceId: string): MappedSpace | undefined;
  placeOf(roomId: string): RoomPlace | undefined;
  /** Takes in what the homeserver tells of spaces that the reader is not in, but a joined space lists. */
  learnSpaces(spaces: readonly SpaceNode[]): void;
  /** Hears of changed entries after each step that changed any, and whether the spaces are arranged otherwise. */
  follow(follower: BookFollower): () => void;
  /**
   * Lists a room again that went on in another one, or a conversation that was closed, until the next start: the reader
   * looks at what was said there. Closed once more, a conversation goes.
   */
  revisit(roomId: string): void;
  /** Takes the rooms that went on in this one off the lists again: the reader is back from them. */
  goOnIn(roomId: string): void;
  /**
   * Runs the making of a room. The homeserver tells of it event by event; nobody hears of it before it is whole, so that
   * it does not stand nameless, or in a wrong list, for a moment.
   */
  whileMaking<Result>(make: () => Promise<Result>): Promise<Result>;
  /**
   * Takes rooms off all lists while the reader leaves them, which may take a slow homeserver long, until the function is
   * called that this gives. Those that they are still in by then are back.
   */
  showLeft(roomIds: readonly string[]): () => void;
  /** Completes once `isThere` holds, which is asked after every step, or at the limit; fails when the session closes. */
  waitFor(isThere: () => boolean, limitMs: number): Promise<void>;
  /** Whom the reader has the room with as a direct conversation. */
  directWith(roomId: string): readonly string[];
  /** Keeps apart whom the reader knows and who only goes by such a name. */
  readonly names: KnownNames;
  close(): void;
}

/** Keeps the entry of every room up to date, and tells which changed. */
export function openRoomBook(context: SessionContext, attention: RoomAttention): RoomBook {
  const { rooms, changes, userId, closing } = context;
  const arranged = new ArrangedRooms(rooms.kept(OTHER_SPACES) ?? []);
  const isNewAndOwn = ({ membership, number, summary }: RoomEntry): boolean =>
    membership === "join" &&
    !arranged.entries.has(summary.roomId) &&
    rooms.state(number, "m.room.create")?.sender === userId;
  const held = new HeldRooms(isNewAndOwn);
  const known = (roomId: string): RoomEntry | undefined => arranged.asMade(roomId) ?? held.entryOf(roomId);
  const names = new KnownNames(rooms);
  const maker = openEntryMaker(context, attention, names, known);
  const followers = new Set<BookFollower>();

  const tell = (rearranged: Rearranged | undefined): void => {
    if (!rearranged) return;
    for (const follower of [...followers]) {
      try {
        follower(rearranged.changes, rearranged.spacesChanged);
      } catch (error) {
        log.error("a follower of the rooms failed", { error });
      }
    }
  };
  const list = (entries: NewEntries): void => tell(arranged.take(entries));
  const follow = (follower: BookFollower): (() => void) => {
    followers.add(follower);
    return () => void followers.delete(follower);
  };

  list(maker.load());
  const underive = changes.derive(maker.derive);
  const unfollow = changes.follow((step) => {
    for (const { roomId, accountData } of step.rooms.values()) {
      if (accountData.includes(CLOSED_CONVERSATION)) arranged.closeAgain(roomId);
    }
    const made = maker.committed();
    // Whoever waits for a room hears also of steps that the lists are not to have yet.
    if (made.size > 0) list(held.sift(made));
  });

  return {
    entries: arranged.entries,
    get spaces() {
      return arranged.map.spaces;
    },
    spaceOf: (spaceId) => arranged.map.spaces.find((space) => space.spaceId === spaceId),
    placeOf: (roomId) => arranged.map.places.get(roomId),
    learnSpaces(spaces) {
      const rearranged = arranged.learnSpaces(spaces);
      if (!rearranged) return;
      tell(rearranged);
      rooms.keep(OTHER_SPACES, arranged.otherSpaces);
    },
    revisit: (roomId) => tell(arranged.revisit(roomId)),
    goOnIn: (roomId) => tell(arranged.goOnIn(roomId)),
    directWith: maker.directWith,
    names,
    follow,
    async whileMaking(make) {
      held.beginMaking();
      try {
        return await make();
      } finally {
        list(held.endMaking());
      }
    },
    showLeft(roomIds) {
      const left = roomIds.flatMap((roomId) => arranged.entries.get(roomId) ?? []);
      held.beginLeaving(left);
      list(new Map(left.map(({ summary }) => [summary.roomId, undefined])));
      return () => list(held.endLeaving(left));
    },
    waitFor: (isThere, limitMs) => whenThere(isThere, limitMs, follow, closing),
    close() {
      underive();
      unfollow();
    },
  };
}

function whenThere(
  isThere: () => boolean,
  limitMs: number,
  follow: RoomBook["follow"],
  closing: AbortSignal,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const end = (): void => {
      clearTimeout(limit);
      unfollow();
      closing.removeEventListener("abort", fail);
    };
    const goOn = (): void => {
      end();
      resolve();
    };
    const look = (): void => {
      if (isThere()) goOn();
    };
    const fail = (): void => {
      end();
      reject(closing.reason);
    };
    if (closing.aborted) return reject(closing.reason);
    const limit = setTimeout(goOn, limitMs).unref();
    const unfollow = follow(look);
    closing.addEventListener("abort", fail);
    look();
  });
}
