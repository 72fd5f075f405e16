import { useCallback, useEffect, useRef } from "react";

/** Gives what tells whether the view that asks still stands, for what ends after it has gone. It stays the same function. */
export function useIsShown(): () => boolean {
  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  return useCallback(() => isShown.current, []);
}
