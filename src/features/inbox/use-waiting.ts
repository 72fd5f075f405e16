import { useMemo, useState } from "react";

type Keys = ReadonlySet<string>;

const NOTHING: Keys = new Set();

/** The keys of the entries whose action is under way or done: the reader is shown them no more. */
export function useWaiting() {
  const [keys, setKeys] = useState(NOTHING);
  const changes = useMemo(
    () => ({
      add: (added: readonly string[]) => setKeys((before) => new Set([...before, ...added])),
      remove: (removed: readonly string[]) =>
        setKeys((before) => new Set([...before].filter((key) => !removed.includes(key)))),
    }),
    [],
  );
  return { keys, ...changes };
}

/** The entries that are still to be shown: the very list where nothing waits. */
export const withoutWaiting = <Entry>(
  entries: readonly Entry[],
  keyOf: (entry: Entry) => string,
  waiting: Keys,
): readonly Entry[] => (waiting.size === 0 ? entries : entries.filter((entry) => !waiting.has(keyOf(entry))));
