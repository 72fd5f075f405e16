import { useSyncExternalStore } from "react";
import type { ReadableStore } from "./readable-store.ts";

/** The way in which a view reads a store of the page: it is drawn again whenever the store reports a change. */
export function useStore<Value>(store: ReadableStore<Value>): Value {
  return useSyncExternalStore(store.subscribe, store.snapshot);
}
