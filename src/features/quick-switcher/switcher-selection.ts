import { entryKeyOf } from "./switcher-list.ts";
import type { SwitcherEntry } from "./switcher-search.ts";

/** The row that the reader has reached, and the rows among which they did. */
export interface SwitcherSelection {
  readonly keys: readonly string[];
  readonly index: number;
}

export const selectionAt = (entries: readonly SwitcherEntry[], index: number): SwitcherSelection => ({
  keys: entries.map(entryKeyOf),
  index,
});

/**
 * The selected row: the reader's while the rows that they saw stand there, also once people of the directory have come
 * under them; else the first choice, which is -1 where there is none.
 */
export function selectedIndexOf(
  selection: SwitcherSelection | undefined,
  entries: readonly SwitcherEntry[],
  firstChoice: number,
): number {
  const stands = selection?.keys.every((key, index) => {
    const entry = entries[index];
    return entry !== undefined && entryKeyOf(entry) === key;
  });
  return selection && selection.keys.length > 0 && stands ? selection.index : firstChoice;
}

/** A step up or down, which ends at the first and the last row. */
export const steppedSelection = (
  entries: readonly SwitcherEntry[],
  selected: number,
  step: 1 | -1,
): SwitcherSelection => selectionAt(entries, Math.max(0, Math.min(selected + step, entries.length - 1)));
