export type Listener = () => void;
export type Remover = () => void;

/**
 * What every store of the page answers, in the form that React's `useSyncExternalStore` takes. Both members work
 * apart from their store.
 */
export interface ReadableStore<Value> {
  readonly subscribe: (listener: Listener) => Remover;
  /** The current value: the same object until the next change, and never altered afterwards. */
  readonly snapshot: () => Value;
}

/** Starts following something and hands each item to `receive`. It gives back what ends the following, if anything. */
export type Source<Item> = (receive: (item: Item) => void) => (() => void) | undefined;
