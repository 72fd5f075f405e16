import { useSyncExternalStore } from "react";
import type { ReadableStore } from "./readable-store.ts";

/** The one way in which a view reads a store: it gets the current value and is drawn again at each change. */
export function useStore<Value>(store: ReadableStore<Value>): Value {
  return useSyncExternalStore(store.subscribe, store.snapshot);
}

/** Reads one part of a store's value: the view is drawn again only when that part is another one. */
export function useStorePart<Value, Part>(store: ReadableStore<Value>, partOf: (value: Value) => Part): Part {
  return useSyncExternalStore(store.subscribe, () => partOf(store.snapshot()));
}
