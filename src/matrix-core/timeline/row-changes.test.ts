/*
 * Checks the changes between two lists of rows by applying them to the old list, first over many
 * shuffled rounds and then for a few exact cases where rows that stay must be left alone.
 */
import { expect, test } from "vitest";
import { apply } from "../../shared/list-diff.ts";
import { rowChanges } from "./row-changes.ts";

interface Row {
  readonly itemId: string;
  readonly text: string;
}

test("a list that follows the changes always equals the new rows, whatever moved", () => {
  let seed = 11;
  const random = (below: number): number => {
    // The fixed seed makes each run the same, so a failing round can be repeated.
    seed = (Math.imul(seed, 1103515245) + 12345) >>> 0;
    return (seed >>> 8) % below;
  };
  let rows: readonly Row[] = [];
  for (let round = 0; round < 5000; round += 1) {
    // About one row in ten goes, and one in eight of the rest becomes a new record under its old
    // id, which calls for a Set.
    const next = rows.filter(() => random(10) > 0).map((row) => (random(8) === 0 ? { ...row, text: `${round}` } : row));
    for (let moves = random(3); moves > 0 && next.length > 1; moves -= 1) {
      next.splice(random(next.length), 0, ...next.splice(random(next.length), 1));
    }
    for (let count = random(4); count > 0; count -= 1) {
      next.splice(random(next.length + 1), 0, { itemId: `${round}-${count}`, text: "new" });
    }
    expect(apply(rows, rowChanges(rows, next))).toEqual(next);
    rows = next;
  }
});

test("what stays is not touched", () => {
  const rows = ["a", "b", "c", "marker", "d"].map((itemId) => ({ itemId, text: "" }));
  const [a, b, c, marker, d] = rows as [Row, Row, Row, Row, Row];
  const e = { itemId: "e", text: "" };
  expect(rowChanges(rows, [...rows, e])).toEqual([{ kind: "Insert", index: 5, value: e }]);
  expect(rowChanges(rows, rows)).toEqual([]);
  // Here b and c are removed and put in again after the marker: four changes.
  expect(rowChanges(rows, [a, marker, b, c, d]).length).toBeLessThanOrEqual(4);
  expect(rowChanges(rows, [a, b, c, d, marker])).toEqual([
    { kind: "Remove", index: 3 },
    { kind: "Insert", index: 4, value: marker },
  ]);
});
