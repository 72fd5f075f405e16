/*
 * One index serves all searches of a session: keepIndexed looks after it until `close` is called.
 * Typed text goes through parseSearchWords first, and its words and filters then go to
 * searchMessages, which opens a search and gives the first results. moreSearchResults and
 * moreSearchHits go on with that same search, which is held in `last`. There is one current search
 * at a time, and a new one aborts the one before.
 */
import type {
  ParsedSearch,
  SearchFilters,
  SearchHit,
  SearchResults,
  SearchSort,
} from "../../shared/core-port/reading.ts";
import type { Place, RoomSummary } from "../../shared/core-port/rooms.ts";
import type { AppParts } from "../app/app-operations.ts";
import { isRedacted } from "../events/event-kinds.ts";
import type { Follower } from "../interface.ts";
import { knowMembers } from "../rooms/inviting.ts";
import { roomsOfSpace } from "../rooms/rail.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import type { RoomEntry } from "../rooms/room-entry.ts";
import { isOnItsOwn } from "../rooms/room-lists.ts";
import { withEarlierRooms } from "../rooms/upgrades.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventSource } from "../timeline/event-source.ts";
import { keepIndexed } from "./index-upkeep.ts";
import { memberNamed } from "./member-named.ts";
import { openSearch } from "./message-search.ts";
import { SearchIndex } from "./search-index.ts";
import { searchQueryOf } from "./search-words.ts";

const NAMES_PEOPLE = /(?:^|\s)(?:from|mentions):[^@]/i;

/** Searching messages, in one room or in the place around it as the reader's setting says. */
export function startSearch(
  context: SessionContext,
  source: EventSource,
  book: RoomBook,
  settings: AppParts["settings"],
) {
  const { rooms, closing } = context;
  const index = new SearchIndex(context);
  const endUpkeep = keepIndexed(context, index);
  let running = new AbortController();
  let last: ReturnType<typeof openSearch> | undefined;

  const roomsOf = (place: Place): readonly RoomSummary[] => {
    const entries = [...book.entries.values()];
    if (place.kind === "Space") {
      const space = book.spaceOf(place.spaceId);
      // A space that the book doesn't know gives no rooms, and searchMessages then falls back to
      // the open room.
      return space ? roomsOfSpace(book, space).map((room) => room.summary) : [];
    }
    const isDirect = (entry: RoomEntry): boolean => entry.membership === "join" && entry.summary.isDm;
    // The place "Rooms" lists the rooms on their own whatever the setting says. Home has them too
    // unless the setting is "Server"; then it holds joined direct chats alone.
    const listsOwn = place.kind === "Rooms" || settings.read("roomsPlacement") !== "Server";
    const isThere = (entry: RoomEntry): boolean =>
      (place.kind === "Home" && isDirect(entry)) || (listsOwn && isOnItsOwn(entry));
    return entries.filter(isThere).map((room) => room.summary);
  };

  const operations = {
    async searchMessages(
      place: Place,
      roomId: string,
      words: string,
      filters: SearchFilters,
      sort: SearchSort,
    ): Promise<SearchResults> {
      // Nobody waits any more for what was searched before.
      running.abort();
      // An aborted signal stays aborted, so each search needs a controller of its own.
      running = new AbortController();
      const open = book.entries.get(roomId)?.summary;
      const around = settings.read("searchScope") === "Place" ? roomsOf(place) : [];
      // An empty place leaves the open room, and an unknown open room leaves nothing to search.
      const searched = around.length > 0 ? around : open ? [open] : [];
      const ids = searched.map((room) => room.roomId);
      const found = withEarlierRooms(book.entries, ids).map((room) => room.summary);
      // Either a newer search or the closing of the session ends this one.
      const end = AbortSignal.any([running.signal, closing]);
      last = openSearch(context, source, index, { rooms: found, words, filters, sort }, end);
      return (await last.next()) ?? { rooms: [] };
    },

    moreSearchResults: async (): Promise<SearchResults | undefined> => last?.next(),
    moreSearchHits: async (roomId: string): Promise<readonly SearchHit[]> => last?.moreIn(roomId) ?? [],

    followDeletions(onDeletions: (eventIds: readonly string[]) => void): Follower {
      const close = context.changes.follow((step) => {
        const changed = [...step.rooms.values()].flatMap(({ changedEvents }) => changedEvents);
        // Changed events may have changed in other ways, so each is looked up, and those not in
        // the store are passed over.
        const deleted = changed.filter((eventId) => {
          const stored = context.events.byId(eventId);
          return stored !== undefined && isRedacted(stored);
        });
        if (deleted.length > 0) onDeletions(deleted);
      });
      return { close };
    },

    async parseSearchWords(roomId: string, text: string): Promise<ParsedSearch> {
      // memberNamed looks in the database, so the members must be known before the words are taken
      // apart. Text without names skips this wait.
      if (NAMES_PEOPLE.test(text)) await knowMembers(context, roomId);
      const room = rooms.numberOf(roomId);
      return searchQueryOf(text, (words) => {
        const [first = ""] = words;
        // A full id is taken as it stands, without asking whether that person is in the room.
        if (/^@[^:]+:.+/.test(first)) return { userId: first, words: 1 };
        return room === undefined ? undefined : memberNamed(context.database, room, words);
      });
    },
  };
  return { operations, close: endUpkeep };
}
