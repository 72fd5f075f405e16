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
 * under them; else the first.
 */
export function selectedIndexOf(selection: SwitcherSelection | undefined, entries: readonly SwitcherEntry[]): number {
  const stands = selection?.keys.every((key, index) => {
    const entry = entries[index];
    return entry !== undefined && entryKeyOf(entry) === key;
  });
  return selection && stands ? selection.index : 0;
}

/** A step up or down, which ends at the first and the last row. */
export function steppedSelection(
  selection: SwitcherSelection | undefined,
  entries: readonly SwitcherEntry[],
  step: 1 | -1,
): SwitcherSelection {
  const index = selectedIndexOf(selection, entries) + step;
  return selectionAt(entries, Math.max(0, Math.min(index, entries.length - 1)));
}
