import { useMemo, useRef } from "react";

interface Askings {
  /** Begins an asking; gives what tells whether it is still the newest. */
  readonly next: () => () => boolean;
  /** No asking counts any more. */
  readonly end: () => void;
}

/**
 * Settles a race of answers: it numbers the askings of one kind, and an answer counts only while its asking is the
 * newest. The record stays the same.
 */
export function useNewest(): Askings {
  const newest = useRef(0);
  return useMemo(
    () => ({
      next: () => {
        newest.current += 1;
        const own = newest.current;
        return () => own === newest.current;
      },
      end: () => {
        newest.current += 1;
      },
    }),
    [],
  );
}
