import type { Batch, ListDiff } from "../../shared/list-diff.ts";

interface Row {
  readonly itemId: string;
}

/**
 * The changes that turn one list of rows into another. Rows are the same by their id; one whose record is another is set
 * anew, and rows that stay are not touched, so that the page keeps what it drew of them.
 */
export function rowChanges<Item extends Row>(before: readonly Item[], after: readonly Item[]): Batch<Item> {
  if (before.length === 0) return after.length === 0 ? [] : [{ kind: "Reset", values: after }];
  const changes: ListDiff<Item>[] = [];
  const wanted = new Set(after.map((row) => row.itemId));
  const rows = before.filter(({ itemId }) => wanted.has(itemId));
  if (rows.length === 0) return [{ kind: "Reset", values: after }];
  for (let index = before.length - 1; index >= 0; index -= 1) {
    const row = before[index];
    if (row && !wanted.has(row.itemId)) changes.push({ kind: "Remove", index });
  }
  const known = new Set(rows.map((row) => row.itemId));
  after.forEach((row, index) => {
    while (rows[index] !== undefined && rows[index]?.itemId !== row.itemId) {
      if (!known.has(row.itemId)) break;
      // The row that stands here belongs further on: it is put in again when its place comes.
      const [moved] = rows.splice(index, 1);
      if (moved) known.delete(moved.itemId);
      changes.push({ kind: "Remove", index });
    }
    const here = rows[index];
    if (here?.itemId !== row.itemId) {
      rows.splice(index, 0, row);
      changes.push({ kind: "Insert", index, value: row });
    } else if (here !== row) {
      rows[index] = row;
      changes.push({ kind: "Set", index, value: row });
    }
  });
  return changes;
}
