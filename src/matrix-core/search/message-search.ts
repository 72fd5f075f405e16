import type { SearchHit, SearchResults } from "../../shared/core-port/reading.ts";
import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import { folded } from "../../shared/folded.ts";
import { texts } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import { ignoredPeople } from "../people/ignored.ts";
import type { SessionContext } from "../session/session-context.ts";
import { isRedacted } from "../timeline/event-kinds.ts";
import type { EventSource } from "../timeline/event-source.ts";
import { type RoomView, viewRoom } from "../timeline/room-view.ts";
import { findMessages, type MessageQuery, MOST_HITS } from "./find-messages.ts";
import { type MessageSearch, roomsToAsk, searchOnHomeserver } from "./homeserver-search.ts";
import { hitOf } from "./search-hit.ts";
import type { SearchIndex } from "./search-index.ts";

/** How long results wait for the homeserver that would mislead without it. */
const SERVER_WAIT_MS = 2000;

export interface FoundMessages {
  readonly results: SearchResults;
  /** All results, once the homeserver has answered too; nothing if that brought nothing. */
  readonly more?: Promise<SearchResults | undefined>;
}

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
): Promise<FoundMessages> {
  const { rooms, events } = context;
  const words = folded(search.words).match(/\S+/g) ?? [];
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

  const resultsOf = (found: readonly number[]): SearchResults => {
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
  };

  const found = await findMessages(index, query, end);
  const results = resultsOf(found);
  const asked = words.length > 0 && found.length < MOST_HITS ? roomsToAsk(context, search.rooms) : [];
  if (asked.length === 0) return { results };

  const more = searchOnHomeserver(context, source, asked, search).then(async (broughtAny) =>
    broughtAny ? resultsOf(await findMessages(index, query, end)) : undefined,
  );
  // Its failure reaches whoever waits for it, if anybody does.
  more.catch(() => {});
  // "Nothing" would be wrong, and so would the oldest of what is here.
  if (found.length === 0 || search.sort === "Oldest") {
    const limit = new AbortController();
    const inTime = more.then((all) => all ?? results);
    const all = await Promise.race([inTime, pause(SERVER_WAIT_MS, AbortSignal.any([end, limit.signal]))]);
    limit.abort();
    if (all) return { results: all };
  }
  return { results: { ...results, mayGrow: true }, more };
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
