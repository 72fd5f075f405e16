import { Listeners } from "../shared/listeners.ts";
import type { Follower } from "./interface.ts";

/** A value that followers hear of: the current one at once, when there is one, then each new one. */
export interface Told<Value> {
  readonly value: Value | undefined;
  tell(value: Value): void;
  follow(listener: (value: Value) => void): Follower;
}

export function told<Value>(first?: Value): Told<Value> {
  const listeners = new Listeners<[Value]>();
  let current = first;
  return {
    get value() {
      return current;
    },
    tell(value) {
      current = value;
      listeners.tell(value);
    },
    follow(listener) {
      const close = listeners.add(listener);
      if (current !== undefined) listener(current);
      return { close };
    },
  };
}
