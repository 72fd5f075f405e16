import type { ReadableStore, Source } from "./readable-store.ts";
import { Subscribers } from "./subscribers.ts";

/** One value, set by its owner or by its source. It keeps the last one when nobody reads it any more. */
export class ValueStore<Value> implements ReadableStore<Value> {
  #value: Value;
  readonly #subscribers: Subscribers<Value>;
  readonly subscribe: ReadableStore<Value>["subscribe"];

  constructor(initial: Value, source?: Source<Value>) {
    this.#value = initial;
    this.#subscribers = new Subscribers(source, this.set);
    this.subscribe = this.#subscribers.add;
  }

  readonly snapshot = (): Value => this.#value;

  /** Takes a value and tells the readers, unless it is the very one that the store holds. */
  readonly set = (value: Value): void => {
    if (Object.is(value, this.#value)) return;
    this.#value = value;
    this.#subscribers.notify();
  };
}
