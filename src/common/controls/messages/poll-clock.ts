import { ValueStore } from "../../core/value-store.ts";

const POLL_CLOCK_STEP_MS = 60_000;

/** The time as poll cards count from it: read once a minute, and only while a card follows it. */
export class PollClock extends ValueStore<number> {
  constructor(clock: () => number) {
    super(clock(), (receive) => {
      receive(clock());
      const timer = setInterval(() => receive(clock()), POLL_CLOCK_STEP_MS);
      return () => clearInterval(timer);
    });
  }
}
