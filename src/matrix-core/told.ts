import type { Follower } from "./interface.ts";

/** A value that followers hear of: the current one at once, when there is one, then each new one. */
export interface Told<Value> {
  readonly value: Value | undefined;
  tell(value: Value): void;
  follow(listener: (value: Value) => void): Follower;
}

export function told<Value>(first?: Value): Told<Value> {
  const listeners = new Set<(value: Value) => void>();
  let current = first;
  return {
    get value() {
      return current;
    },
    tell(value) {
      current = value;
      for (const listener of [...listeners]) listener(value);
    },
    follow(listener) {
      // An entry of its own, so that one function can follow twice.
      const entry = (value: Value): void => listener(value);
      listeners.add(entry);
      if (current !== undefined) entry(current);
      return { close: () => void listeners.delete(entry) };
    },
  };
}
