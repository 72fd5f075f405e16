import { useSyncExternalStore } from "react";

const LOOK_MS = 5 * 60_000;

function lookNowAndThen(look: () => void): () => void {
  const timer = setInterval(look, LOOK_MS);
  return () => clearInterval(timer);
}

/** The start of the present day. It passes also in a window where nothing happens overnight. */
export const useToday = (clock: () => number): number =>
  useSyncExternalStore(lookNowAndThen, () => new Date(clock()).setHours(0, 0, 0, 0));
