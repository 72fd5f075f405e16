import type { SearchHit, SearchResults } from "../../shared/core-port/reading.ts";
import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import { texts } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import { ignoredPeople } from "../people/ignored.ts";
import type { SessionContext } from "../session/session-context.ts";
import { isRedacted } from "../timeline/event-kinds.ts";
import type { EventSource } from "../timeline/event-source.ts";
import { type RoomView, viewRoom } from "../timeline/room-view.ts";
import { findMessages, type MessageQuery, MOST_HITS } from "./find-messages.ts";
import { type MessageSearch, searchOnHomeserver } from "./homeserver-search.ts";
import { hitOf } from "./search-hit.ts";
import type { SearchIndex } from "./search-index.ts";

/** How long the results wait for the homeserver. What it brings later is there for the next search. */
const SERVER_WAIT_MS = 2000;

/**
 * Searches the messages that this device has seen, encrypted ones too. Where that is not enough to fill the results, the
 * homeserver is asked for more out of those plain rooms whose history is not all here.
 */
export async function searchMessages(
  context: SessionContext,
  source: EventSource,
  index: SearchIndex,
  search: MessageSearch,
  end: AbortSignal,
): Promise<SearchResults> {
  const { rooms, events } = context;
  const words = search.words.toLowerCase().match(/\S+/g) ?? [];
  const places = new Map<number, { readonly summary: RoomSummary; readonly view: RoomView }>();
  for (const summary of search.rooms) {
    const room = rooms.numberOf(summary.roomId);
    if (room !== undefined) places.set(room, { summary, view: viewRoom(context, room, summary.roomId) });
  }
  const query: MessageQuery = {
    rooms: new Set(places.keys()),
    words,
    filters: search.filters,
    pinned: search.filters.pinned === undefined ? new Set() : pinnedIn(context, places.keys()),
    ignored: ignoredPeople(rooms),
    sort: search.sort,
  };

  let found = await findMessages(index, query, end);
  if (words.length > 0 && found.length < MOST_HITS) {
    const limit = new AbortController();
    const more = searchOnHomeserver(context, source, search);
    const cameInTime = await Promise.race([more, pause(SERVER_WAIT_MS, AbortSignal.any([end, limit.signal]))]);
    limit.abort();
    if (cameInTime) found = await findMessages(index, query, end);
  }

  const grouped = new Map<RoomSummary, SearchHit[]>();
  for (const number of found) {
    const stored = events.byId(index.eventId(number) ?? "");
    const place = stored && places.get(stored.room);
    // A message can be deleted while the search goes on.
    if (!place || isRedacted(stored)) continue;
    const hit = hitOf(stored, words, place.view, events);
    const hits = grouped.get(place.summary);
    if (hits) hits.push(hit);
    else grouped.set(place.summary, [hit]);
  }
  return { rooms: [...grouped].map(([room, hits]) => ({ room, hits })) };
}

/** The numbers of the messages that are pinned in these rooms. */
function pinnedIn({ database, rooms }: SessionContext, searched: Iterable<number>): ReadonlySet<number> {
  const ids = [...searched].flatMap((room) => texts(rooms.stateContent(room, "m.room.pinned_events").pinned));
  const rows = database.all<{ number: number }>(
    "SELECT number FROM event WHERE event_id IN (SELECT value FROM json_each(?))",
    JSON.stringify(ids),
  );
  return new Set(rows.map(({ number }) => number));
}
