import { useSyncExternalStore } from "react";
import type { ReadableStore } from "./readable-store.ts";

/** The one way in which a view reads a store: it gets the current value and is drawn again at each change. */
export function useStore<Value>(store: ReadableStore<Value>): Value {
  return useSyncExternalStore(store.subscribe, store.snapshot);
}
