import type { SearchFilters, SearchSort } from "../../shared/core-port/reading.ts";
import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventSource } from "../timeline/event-source.ts";
import { MOST_HITS } from "./find-messages.ts";

const log = new Logger("matrix-core/search/homeserver-search");

/** What the reader searches for, and where. */
export interface MessageSearch {
  readonly rooms: readonly RoomSummary[];
  readonly words: string;
  readonly filters: SearchFilters;
  readonly sort: SearchSort;
}

/** The plain rooms whose history is not all here: the homeserver may find more in them. */
export const roomsToAsk = ({ rooms, events }: SessionContext, searched: MessageSearch["rooms"]): readonly string[] =>
  searched.flatMap(({ roomId }) => {
    const room = rooms.room(roomId);
    return room && !room.encryption && events.live(room.number)?.before !== undefined ? [roomId] : [];
  });

/** Brings in what the homeserver finds in these rooms; gives whether that was anything. No answer is none. */
export async function searchOnHomeserver(
  { homeserver }: SessionContext,
  source: EventSource,
  asked: readonly string[],
  { words, filters, sort }: MessageSearch,
): Promise<boolean> {
  const filter = { rooms: asked, limit: MOST_HITS, ...(filters.from.length > 0 ? { senders: filters.from } : {}) };
  const order = sort === "MostRelevant" ? "rank" : "recent";
  try {
    const found = await homeserver.search({ search_term: words, keys: ["content.body"], order_by: order, filter });
    for (const roomId of new Set(found.map((one) => one.roomId))) {
      const events = found.filter((one) => one.roomId === roomId).map(({ event }) => event);
      if (asked.includes(roomId)) await source.take(roomId, events);
    }
    return found.length > 0;
  } catch (error) {
    log.debug("the homeserver did not search along", { error });
    return false;
  }
}
