import { useCallback, useMemo, useState } from "react";

/** Which spoilers of a view's messages are revealed. The keys are those of `spoilerKey`. */
export interface SpoilerReveals {
  readonly isRevealed: (key: string) => boolean;
  readonly reveal: (key: string) => void;
}

/** For messages in which there is nothing to reveal, or nobody to do it. */
export const NO_REVEALS: SpoilerReveals = { isRevealed: () => false, reveal: () => {} };

/** Names one spoiler of one message. */
export function spoilerKey(itemId: string, block: number, run: number): string {
  return `${itemId} ${block} ${run}`;
}

/** The spoilers that the reader has revealed, kept as long as the view that asks. `revealsAll` reveals every one. */
export function useSpoilerReveals(revealsAll: boolean): SpoilerReveals {
  const [revealed, setRevealed] = useState<ReadonlySet<string>>(new Set());
  const reveal = useCallback((key: string) => setRevealed((keys) => new Set(keys).add(key)), []);
  return useMemo(
    () => ({ isRevealed: (key) => revealsAll || revealed.has(key), reveal }),
    [revealsAll, revealed, reveal],
  );
}
