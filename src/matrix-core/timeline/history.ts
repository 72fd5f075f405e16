/** The part of a history that an open timeline shows. It reads ids only; whoever shows them looks the events up. */
export interface History {
  /** The loaded events, oldest first. */
  ids(): readonly string[];
  /** Nothing older exists. */
  readonly isComplete: boolean;
  /** Whether new events join on at the end. */
  readonly isLive: boolean;
  /** The room goes on beyond events that are not loaded: a gap came between, or they were let go of. */
  readonly isBehind: boolean;
  /** Of a history that opened before its first events had come: completes once they are there. */
  readonly arrives?: Promise<void> | undefined;
  /** Reaches further back, as far as the store goes; tells whether it did. */
  reachBack(count: number): boolean;
  /** Reaches further back. */
  older(count: number): Promise<void>;
  /** Reaches further on; once it meets the newest event, the history is live. */
  newer(count: number): Promise<void>;
  /** Loads what lies in the gap, if that is little; then new events join on again. */
  closeGap(): Promise<void>;
  /** Leaves what lies behind the present and goes on from the newest event. */
  toPresent(): void;
  /** Lets go of the events before one of them. They come back by `older`. */
  beginWith(eventId: string): void;
  /** Lets go of the events after one of them. They come back by `newer`. */
  endWith(eventId: string): void;
}

/** How many events a timeline opens with. */
export const FIRST_EVENTS = 50;

/** How many the homeserver is asked for at once: that takes hardly longer than a few. */
export const FETCHED_EVENTS = 100;

/** A gap of up to this many pages is closed without being asked for. */
export const SMALL_GAP_PAGES = 3;
