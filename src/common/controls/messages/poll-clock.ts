import type { ReadableStore } from "../../core/readable-store.ts";
import { Subscribers } from "../../core/subscribers.ts";

const POLL_CLOCK_STEP_MS = 60_000;

/** The time as poll cards count from it: read once a minute, and only while a card follows it. */
export class PollClock implements ReadableStore<number> {
  #nowMs: number;
  readonly #subscribers: Subscribers<number>;
  readonly subscribe: ReadableStore<number>["subscribe"];

  constructor(clock: () => number) {
    this.#nowMs = clock();
    this.#subscribers = new Subscribers<number>(
      (receive) => {
        receive(clock());
        const timer = setInterval(() => receive(clock()), POLL_CLOCK_STEP_MS);
        return () => clearInterval(timer);
      },
      (nowMs) => {
        if (nowMs === this.#nowMs) return;
        this.#nowMs = nowMs;
        this.#subscribers.notify();
      },
    );
    this.subscribe = this.#subscribers.add;
  }

  readonly snapshot = (): number => this.#nowMs;
}
