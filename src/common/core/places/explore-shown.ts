import type { ReadableStore } from "../readable-store.ts";
import { Subscribers } from "../subscribers.ts";

/**
 * Whether Explore shows. It lies over the choice that stood when it was opened and ends with the next one, also with a
 * choice of the same place: each choice is another value.
 */
export class ExploreShown implements ReadableStore<boolean> {
  readonly #chosen: ReadableStore<unknown>;
  readonly #subscribers: Subscribers;
  readonly subscribe: ReadableStore<boolean>["subscribe"];
  #shownOver: { readonly choice: unknown } | undefined;

  constructor(chosen: ReadableStore<unknown>) {
    this.#chosen = chosen;
    this.#subscribers = new Subscribers(() => chosen.subscribe(() => this.#subscribers.notify()));
    this.subscribe = this.#subscribers.add;
  }

  readonly snapshot = (): boolean =>
    this.#shownOver !== undefined && this.#shownOver.choice === this.#chosen.snapshot();

  readonly show = (): void => {
    this.#shownOver = { choice: this.#chosen.snapshot() };
    this.#subscribers.notify();
  };
}
