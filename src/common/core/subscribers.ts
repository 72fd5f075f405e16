import type { Listener, Remover, Source } from "./readable-store.ts";

/**
 * The listeners of a store. A store with a source follows it exactly while something listens: the source opens with
 * the first listener and closes after the last.
 */
export class Subscribers<Item = never> {
  readonly #source: Source<Item> | undefined;
  readonly #receive: (item: Item) => void;
  readonly #closed: () => void;
  readonly #listeners = new Set<{ readonly call: Listener }>();
  #close: (() => void) | undefined;

  /** `closed` runs after the source was closed, for the store to let go of what it brought. */
  constructor(source?: Source<Item>, receive: (item: Item) => void = () => {}, closed: () => void = () => {}) {
    this.#source = source;
    this.#receive = receive;
    this.#closed = closed;
  }

  /** Adds a listener. One that is added twice is called twice, and each remover takes out its own entry only. */
  readonly add = (listener: Listener): Remover => {
    const entry = { call: listener };
    this.#listeners.add(entry);
    if (this.#listeners.size === 1) this.#close = this.#source?.(this.#receive);
    return () => {
      if (!this.#listeners.delete(entry) || this.#listeners.size > 0) return;
      const close = this.#close;
      if (!close) return;
      this.#close = undefined;
      close();
      this.#closed();
    };
  };

  /** Whether anybody listens. */
  get isRead(): boolean {
    return this.#listeners.size > 0;
  }

  /** Calls those that listen now. One removed meanwhile is still called, one added meanwhile is not. */
  notify(): void {
    for (const { call } of [...this.#listeners]) call();
  }
}
