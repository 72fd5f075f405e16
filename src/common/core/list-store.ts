import { apply, type ListDiff } from "../../shared/list-diff.ts";
import type { ReadableStore, Source } from "./readable-store.ts";
import { Subscribers } from "./subscribers.ts";

/** The rows of a followed list, kept up by batches of changes. It is empty while nobody reads it. */
export class ListStore<Row> implements ReadableStore<readonly Row[]> {
  #rows: readonly Row[] = [];
  readonly #subscribers: Subscribers<readonly ListDiff<Row>[]>;
  readonly subscribe: ReadableStore<readonly Row[]>["subscribe"];

  constructor(source: Source<readonly ListDiff<Row>[]>) {
    this.#subscribers = new Subscribers(source, this.receive, () => {
      this.#rows = [];
    });
    this.subscribe = this.#subscribers.add;
  }

  readonly snapshot = (): readonly Row[] => this.#rows;

  /** Applies a batch. One that does not fit fails, and the rows stay as they were. */
  readonly receive = (batch: readonly ListDiff<Row>[]): void => {
    this.#rows = apply(this.#rows, batch);
    this.#subscribers.notify();
  };
}
