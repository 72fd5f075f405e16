import type { SearchFilters, SearchSort } from "../../shared/core-port/reading.ts";
import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import { within } from "../../shared/within.ts";
import { MESSAGES, texts } from "../matrix-event.ts";
import { whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventSource } from "../timeline/event-source.ts";

const HITS_A_PAGE = 100;
const EVENTS_A_PAGE = 250;
const PINS_AT_ONCE = 8;

/** What the reader searches for, and where. */
export interface MessageSearch {
  readonly rooms: readonly RoomSummary[];
  readonly words: string;
  readonly filters: SearchFilters;
  readonly sort: SearchSort;
}

/** Brings in one answer of the homeserver's; gives whether there is more to ask for. */
type Ask = () => Promise<boolean>;

/**
 * What only the homeserver has of a search: it is asked step by step for rooms whose history is not all here. Where there are
 * no words to look for, or it can't read them, it gives the history itself.
 */
export function searchOnHomeserver(
  { homeserver, rooms, events }: SessionContext,
  source: EventSource,
  { rooms: searched, words, filters, sort }: MessageSearch,
  end: AbortSignal,
) {
  const roomIds = (kind: "Plain" | "Encrypted"): readonly string[] =>
    searched.flatMap(({ roomId }) => {
      const room = rooms.room(roomId);
      if (!room || (room.encryption === undefined) !== (kind === "Plain")) return [];
      return events.live(room.number)?.before === undefined ? [] : [roomId];
    });

  /** Whether messages of that time, and so all older ones, are too old for the search. */
  const isPast = (time: number): boolean => time < (filters.fromMs ?? 0);

  /** The messages that hold the words, as the homeserver finds them. */
  const wordsAsked = (plain: readonly string[]): Ask => {
    const isRanked = sort === "MostRelevant";
    const senders = filters.from.length > 0 ? { senders: filters.from } : {};
    const criteria = {
      search_term: words,
      keys: ["content.body"],
      order_by: isRanked ? "rank" : "recent",
      filter: { rooms: plain, limit: HITS_A_PAGE, ...senders },
    };
    let from: string | undefined;
    return async () => {
      const asked = from;
      const page = await homeserver.search(criteria, asked, end).catch(whereRefusedForGood(() => undefined));
      // Not every homeserver searches.
      if (!page) {
        asks = [...asks, ...histories(plain)];
        return false;
      }
      const byRoom = Map.groupBy(page.found, ({ roomId }) => roomId);
      for (const [roomId, found] of byRoom) {
        if (!plain.includes(roomId)) continue;
        await source.keep(
          roomId,
          found.map(({ event }) => event),
        );
      }
      from = page.next_batch;
      const oldest = Math.min(...page.found.map(({ event }) => event.origin_server_ts));
      return from !== undefined && from !== asked && (isRanked || !isPast(oldest));
    };
  };

  /** The next older part of a room's history. It stays: the next search begins behind it. */
  const history = async (roomId: string): Promise<boolean> => {
    const room = rooms.ensure(roomId);
    const run = events.live(room);
    if (run?.before === undefined) return false;
    await source.page(roomId, run, EVENTS_A_PAGE);
    const oldest = events.stepFrom(room, run.segment, 1, { after: Number.MIN_SAFE_INTEGER }) ?? "";
    return events.live(room)?.before !== undefined && !isPast(events.byId(oldest)?.event.origin_server_ts ?? 0);
  };

  /** The part of a room's history that a filter of the homeserver's lets through. */
  const filtered = (roomId: string, filter: object): Ask => {
    let from = events.live(rooms.ensure(roomId))?.before;
    return async () => {
      const asked = from;
      const page = await source.matching(roomId, filter, asked, HITS_A_PAGE);
      from = page.next;
      return from !== undefined && from !== asked && !isPast(page.since);
    };
  };

  const histories = (plain: readonly string[]): readonly Ask[] => {
    const { from, has } = filters;
    const isOfFiles = has.length > 0 && !has.includes("Link");
    if (from.length === 0 && !isOfFiles) return plain.map((roomId) => () => history(roomId));
    const filter = {
      types: [...MESSAGES],
      ...(from.length > 0 ? { senders: from } : {}),
      ...(isOfFiles ? { contains_url: true } : {}),
    };
    return plain.map((roomId) => filtered(roomId, filter));
  };

  const missingPins = (): readonly Ask[] => {
    const missing = searched.flatMap(({ roomId }) => {
      const pinned = texts(rooms.stateContent(rooms.ensure(roomId), "m.room.pinned_events").pinned);
      return pinned.filter((eventId) => !events.placeOf(eventId)).map((eventId) => ({ roomId, eventId }));
    });
    return Array.from({ length: Math.ceil(missing.length / PINS_AT_ONCE) }, (_, part) => async () => {
      const some = missing.slice(part * PINS_AT_ONCE, (part + 1) * PINS_AT_ONCE);
      await Promise.all(some.map(({ roomId, eventId }) => source.single(roomId, eventId)));
      return false;
    });
  };

  const firstAsks = (): readonly Ask[] => {
    if (filters.pinned) return missingPins();
    const plain = roomIds("Plain");
    const sealed = roomIds("Encrypted").map((roomId) => () => history(roomId));
    if (words === "") return [...histories(plain), ...sealed];
    return [...(plain.length > 0 ? [wordsAsked(plain)] : []), ...sealed];
  };
  let asks = firstAsks();
  /** An answer came when nobody waited for it any more: what it brought is still to be looked through. */
  let cameLate = false;

  const next = async (): Promise<void> => {
    const [ask] = asks;
    if (!ask) return;
    const hasMore = await ask().catch(whereRefusedForGood(() => false));
    asks = [...asks.filter((one) => one !== ask), ...(hasMore ? [ask] : [])];
  };

  return {
    get hasMore() {
      return asks.length > 0 || cameLate;
    },

    /**
     * Brings in the next answer, of each room in turn; gives whether it came in time. After a failure that may pass, and a
     * silence, the same is asked again.
     */
    async step(limitMs: number): Promise<boolean> {
      if (cameLate) {
        cameLate = false;
        return true;
      }
      let isWaitedFor = true;
      const answer = next().then(() => {
        cameLate ||= !isWaitedFor;
      });
      isWaitedFor = await within(limitMs, answer);
      return isWaitedFor;
    },
  };
}
