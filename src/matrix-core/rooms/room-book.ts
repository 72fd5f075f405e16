import type { RoomPlace } from "../../shared/core-port/rooms.ts";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import type { RoomAttention } from "../attention/room-attention.ts";
import { CLOSED_CONVERSATION } from "../events/own-data.ts";
import { pause } from "../pause.ts";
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

export type RoomBook = ReturnType<typeof openRoomBook>;
type BookNews = [changes: readonly EntryChange<RoomEntry>[], spacesChanged: boolean];

/** Keeps the entry of every room up to date, and tells which changed. */
export function openRoomBook(context: SessionContext, attention: RoomAttention) {
  const { rooms, changes, userId, closing } = context;
  const arranged = new ArrangedRooms(rooms.kept(OTHER_SPACES) ?? []);
  const entries: ReadonlyMap<string, RoomEntry> = arranged.entries;
  const isNewAndOwn = ({ membership, number, summary }: RoomEntry): boolean =>
    membership === "join" && !entries.has(summary.roomId) && rooms.state(number, "m.room.create")?.sender === userId;
  const held = new HeldRooms(isNewAndOwn);
  const known = (roomId: string): RoomEntry | undefined => arranged.asMade(roomId) ?? held.entryOf(roomId);
  const names = new KnownNames(rooms);
  const maker = openEntryMaker(context, attention, names, known);
  const followers = new Listeners<BookNews>();
  const noteFailure = (error: unknown): void => log.error("a follower of the rooms failed", { error });
  const tell = (rearranged: Rearranged | undefined): void => {
    if (rearranged) followers.tellEach(noteFailure, rearranged.changes, rearranged.spacesChanged);
  };
  const list = (made: NewEntries): void => tell(arranged.take(made));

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
    /** Every room that the reader is in or invited to, by its id. */
    entries,
    /** The entry of a room that they are in. */
    joined(roomId: string): RoomEntry | undefined {
      const entry = entries.get(roomId);
      return entry?.membership === "join" ? entry : undefined;
    },
    /** The spaces of the rail, in its order. */
    get spaces(): readonly MappedSpace[] {
      return arranged.map.spaces;
    },
    /** The space of the rail with that id; none for a category. */
    spaceOf: (spaceId: string): MappedSpace | undefined =>
      arranged.map.spaces.find((space) => space.spaceId === spaceId),
    placeOf: (roomId: string): RoomPlace | undefined => arranged.map.places.get(roomId),
    /** Takes in what the homeserver tells of spaces that the reader is not in, but a joined space lists. */
    learnSpaces(spaces: readonly SpaceNode[]): void {
      const rearranged = arranged.learnSpaces(spaces);
      if (!rearranged) return;
      tell(rearranged);
      rooms.keep(OTHER_SPACES, arranged.otherSpaces);
    },
    /**
     * Lists a room again that went on in another one, or a conversation that was closed, until the next start: the reader
     * looks at what was said there. Closed once more, a conversation goes.
     */
    revisit: (roomId: string): void => tell(arranged.revisit(roomId)),
    /** Takes the rooms that went on in this one off the lists again: the reader is back from them. */
    goOnIn: (roomId: string): void => tell(arranged.goOnIn(roomId)),
    /** Whom the reader has the room with as a direct conversation. */
    directWith: maker.directWith,
    /** Keeps apart whom the reader knows and who only goes by such a name. */
    names,
    /** Hears of changed entries after each step that changed any, and whether the spaces are arranged otherwise. */
    follow: (follower: (...news: BookNews) => void): (() => void) => followers.add(follower),
    /**
     * Runs the making of a room. The homeserver tells of it event by event; nobody hears of it before it is whole, so that
     * it does not stand nameless, or in a wrong list, for a moment.
     */
    async whileMaking<Result>(make: () => Promise<Result>): Promise<Result> {
      held.beginMaking();
      try {
        return await make();
      } finally {
        list(held.endMaking());
      }
    },
    /**
     * Takes rooms off all lists while the reader leaves them, which may take a slow homeserver long, until the function is
     * called that this gives. Those that they are still in by then are back.
     */
    showLeft(roomIds: readonly string[]): () => void {
      const left = roomIds.flatMap((roomId) => entries.get(roomId) ?? []);
      held.beginLeaving(left);
      list(new Map(left.map(({ summary }) => [summary.roomId, undefined])));
      return () => list(held.endLeaving(left));
    },
    /** Completes once `isThere` holds, which is asked after every step, or at the limit; fails when the session closes. */
    async waitFor(isThere: () => boolean, limitMs: number): Promise<void> {
      const found = new AbortController();
      const unfollow = followers.add(() => {
        if (isThere()) found.abort();
      });
      if (!isThere()) await pause(limitMs, AbortSignal.any([found.signal, closing]));
      unfollow();
      closing.throwIfAborted();
    },
    close() {
      underive();
      unfollow();
    },
  };
}
