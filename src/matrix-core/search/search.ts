import type { SearchFilters, SearchQuery, SearchResults, SearchSort } from "../../shared/core-port/reading.ts";
import type { Place, RoomSummary } from "../../shared/core-port/rooms.ts";
import type { AppParts } from "../app/app-operations.ts";
import { roomsOfSpace } from "../rooms/rail.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import type { RoomEntry } from "../rooms/room-entry.ts";
import { isOnItsOwn } from "../rooms/room-lists.ts";
import { withEarlierRooms } from "../rooms/upgrades.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventSource } from "../timeline/event-source.ts";
import { viewRoom } from "../timeline/room-view.ts";
import { searchMessages } from "./message-search.ts";
import { searchQueryOf } from "./search-words.ts";

/** Searching messages, in one room or in the place around it as the reader's setting says. */
export function searchOperations(
  context: SessionContext,
  source: EventSource,
  book: RoomBook,
  settings: AppParts["settings"],
) {
  const { rooms } = context;

  const roomsOf = (place: Place): readonly RoomSummary[] => {
    const entries = [...book.entries.values()];
    if (place.kind === "Space") {
      const space = book.spaces.spaces.find(({ entry }) => entry.summary.roomId === place.spaceId);
      return space ? roomsOfSpace(book, space).map((room) => room.summary) : [];
    }
    const isDirect = (entry: RoomEntry): boolean => entry.membership === "join" && entry.summary.isDm;
    return entries.filter(place.kind === "Home" ? isDirect : isOnItsOwn).map((room) => room.summary);
  };

  return {
    async searchMessages(
      place: Place,
      roomId: string,
      words: string,
      filters: SearchFilters,
      sort: SearchSort,
    ): Promise<SearchResults> {
      const open = book.entries.get(roomId)?.summary;
      const around = settings.read("searchScope") === "Place" ? roomsOf(place) : [];
      const searched = around.length > 0 ? around : open ? [open] : [];
      const ids = searched.map((room) => room.roomId as string);
      const found = withEarlierRooms(book.entries, ids).map((room) => room.summary);
      return searchMessages(context, source, { rooms: found, words, filters, sort });
    },

    async parseSearchWords(roomId: string, text: string): Promise<SearchQuery> {
      const room = rooms.numberOf(roomId);
      const members = (): readonly { readonly userId: string; readonly names: readonly string[] }[] => {
        if (room === undefined) return [];
        const view = viewRoom(context, room, roomId);
        return rooms.memberIds(room, "join", "leave", "invite", "ban").map((userId) => ({
          userId,
          names: [view.face(userId).displayName, userId.slice(1).replace(/:.*/, "")].map((name) => name.toLowerCase()),
        }));
      };
      return searchQueryOf(text, (name) => {
        if (/^@[^:]+:.+/.test(name)) return name;
        const wanted = name.replace(/^@/, "").toLowerCase();
        return wanted === "" ? undefined : members().find(({ names }) => names.includes(wanted))?.userId;
      });
    },
  };
}
