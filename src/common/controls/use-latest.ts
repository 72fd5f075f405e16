import { useCallback, useLayoutEffect, useRef } from "react";

/**
 * A function that stays the same as long as the component lives, and runs what was given at its last drawing. For
 * events and effects only: views that take it are not drawn again when what it does changes.
 */
export function useLatest<Args extends readonly unknown[], Result>(
  run: (...args: Args) => Result,
): (...args: Args) => Result {
  const latest = useRef(run);
  useLayoutEffect(() => {
    latest.current = run;
  });
  return useCallback((...args: Args) => latest.current(...args), []);
}
