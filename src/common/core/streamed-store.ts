import { withKeptParts } from "./kept-parts.ts";
import type { ReadableStore, Source } from "./readable-store.ts";
import { Subscribers } from "./subscribers.ts";

/**
 * The latest value of a stream, each item a whole new one. Its parts stay the same records as long as they are equal.
 * The store holds none while nobody reads it.
 */
export class StreamedStore<Value> implements ReadableStore<Value | undefined> {
  #value: Value | undefined;
  readonly #subscribers: Subscribers<Value>;
  readonly subscribe: ReadableStore<Value | undefined>["subscribe"];

  constructor(source: Source<Value>) {
    this.#subscribers = new Subscribers(source, this.receive, () => {
      this.#value = undefined;
    });
    this.subscribe = this.#subscribers.add;
  }

  readonly snapshot = (): Value | undefined => this.#value;

  readonly receive = (value: Value): void => {
    this.#value = withKeptParts(this.#value, value);
    this.#subscribers.notify();
  };
}
