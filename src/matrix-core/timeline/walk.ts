import type { EventSource } from "./event-source.ts";
import { FETCHED_EVENTS } from "./history.ts";

/** Pages of what the reader may not see are followed by another, this often. */
const MOST_PAGES = 10;

/**
 * A stretch of a room's history in the homeserver's own order, for whoever comes to an older message that lies in no run of
 * the store, or reads on over a gap. It lasts as long as they look at it. The runs have what came late where the sync told it:
 * nobody could say where a stretch like this one meets them.
 */
export class Walk {
  readonly #source: EventSource;
  readonly #roomId: string;
  /** All that was loaded, oldest first, and the part of it that is shown. */
  #eventIds: readonly string[];
  #start = 0;
  #end: number;
  /** Where the homeserver goes on at both ends; none once there is no more. */
  #before: string | undefined;
  #after: string | undefined;

  constructor(
    source: EventSource,
    roomId: string,
    eventIds: readonly string[],
    before: string | undefined,
    after: string | undefined,
  ) {
    this.#source = source;
    this.#roomId = roomId;
    this.#eventIds = eventIds;
    this.#end = eventIds.length;
    this.#before = before;
    this.#after = after;
  }

  /** What is shown, oldest first. */
  get eventIds(): readonly string[] {
    return this.#eventIds.slice(this.#start, this.#end);
  }

  /** Nothing older exists. */
  get isWhole(): boolean {
    return this.#start === 0 && this.#before === undefined;
  }

  /** It has come to the present. */
  get isThrough(): boolean {
    return this.#end === this.#eventIds.length && this.#after === undefined;
  }

  async older(count: number): Promise<void> {
    for (let page = 0; page < MOST_PAGES && this.#start === 0 && this.#before !== undefined; page += 1) {
      const { eventIds, next } = await this.#source.stretch(this.#roomId, "b", this.#before, FETCHED_EVENTS);
      this.#before = next;
      const added = this.#unknown(eventIds).toReversed();
      this.#eventIds = [...added, ...this.#eventIds];
      this.#start += added.length;
      this.#end += added.length;
    }
    this.#start = Math.max(0, this.#start - count);
  }

  async newer(count: number): Promise<void> {
    const isAtEnd = (): boolean => this.#end === this.#eventIds.length;
    for (let page = 0; page < MOST_PAGES && isAtEnd() && this.#after !== undefined; page += 1) {
      const { eventIds, next } = await this.#source.stretch(this.#roomId, "f", this.#after, FETCHED_EVENTS);
      this.#after = next;
      this.#eventIds = [...this.#eventIds, ...this.#unknown(eventIds)];
    }
    this.#end = Math.min(this.#eventIds.length, this.#end + count);
  }

  /** Takes in what the sync has told since the present was reached, and goes on behind that. */
  goOn(eventIds: readonly string[], after: string): void {
    this.#eventIds = [...this.#eventIds, ...this.#unknown(eventIds)];
    this.#end = this.#eventIds.length;
    this.#after = after;
  }

  /** Lets go of the events before one of them; gives whether it is there. */
  beginWith(eventId: string): boolean {
    const index = this.#eventIds.indexOf(eventId);
    if (index !== -1) this.#start = index;
    return index !== -1;
  }

  /** Lets go of the events after one of them; gives whether it is there. */
  endWith(eventId: string): boolean {
    const index = this.#eventIds.indexOf(eventId);
    if (index !== -1) this.#end = index + 1;
    return index !== -1;
  }

  #unknown(eventIds: readonly string[]): readonly string[] {
    const known = new Set(this.#eventIds);
    return eventIds.filter((eventId) => !known.has(eventId));
  }
}
