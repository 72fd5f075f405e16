import type { EventSource } from "./event-source.ts";
import { FETCHED_EVENTS } from "./history.ts";

/** Pages of what the reader may not see are followed by another, this often. */
const MOST_PAGES = 10;

/**
 * A stretch of a room's history in the homeserver's own order, for whoever comes to an older message that lies in no run of
 * the store, or reads on over a gap. It lasts as long as they look at it. The runs have what came late where the sync told it:
 * nobody could say where a stretch like this one meets them. `before` and `after` are where the homeserver goes on.
 */
export function beginWalk(
  source: EventSource,
  roomId: string,
  firstIds: readonly string[],
  ends: { readonly before: string | undefined; readonly after: string | undefined },
) {
  /** Both are none once there is no more. */
  let { before, after } = ends;
  /** All that was loaded, oldest first, and the part of it that is shown. */
  let loaded = firstIds;
  let start = 0;
  let end = firstIds.length;

  const unknown = (eventIds: readonly string[]): readonly string[] => {
    const known = new Set(loaded);
    return eventIds.filter((eventId) => !known.has(eventId));
  };

  return {
    /** What is shown, oldest first. */
    get eventIds() {
      return loaded.slice(start, end);
    },
    /** Nothing older exists. */
    get isWhole() {
      return start === 0 && before === undefined;
    },
    /** It has come to the present. */
    get isThrough() {
      return end === loaded.length && after === undefined;
    },

    async older(count: number): Promise<void> {
      for (let page = 0; page < MOST_PAGES && start === 0 && before !== undefined; page += 1) {
        const { eventIds, next } = await source.stretch(roomId, "b", before, FETCHED_EVENTS);
        before = next;
        const added = unknown(eventIds).toReversed();
        loaded = [...added, ...loaded];
        start += added.length;
        end += added.length;
      }
      start = Math.max(0, start - count);
    },

    async newer(count: number): Promise<void> {
      for (let page = 0; page < MOST_PAGES && end === loaded.length && after !== undefined; page += 1) {
        const { eventIds, next } = await source.stretch(roomId, "f", after, FETCHED_EVENTS);
        after = next;
        loaded = [...loaded, ...unknown(eventIds)];
      }
      end = Math.min(loaded.length, end + count);
    },

    /** Takes in what the sync has told since the present was reached, and goes on behind that. */
    goOn(eventIds: readonly string[], behind: string): void {
      loaded = [...loaded, ...unknown(eventIds)];
      end = loaded.length;
      after = behind;
    },

    /** Lets go of the events before one of them; gives whether it is there. */
    beginWith(eventId: string): boolean {
      const index = loaded.indexOf(eventId);
      if (index !== -1) start = index;
      return index !== -1;
    },

    /** Lets go of the events after one of them, if it is there. */
    endWith(eventId: string): void {
      const index = loaded.indexOf(eventId);
      if (index !== -1) end = index + 1;
    },
  };
}

export type Walk = ReturnType<typeof beginWalk>;
