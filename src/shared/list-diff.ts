/** One change of a followed list. A batch of them is applied in order. */
export type ListDiff<Row> =
  | { readonly kind: "Append" | "Reset"; readonly values: readonly Row[] }
  | { readonly kind: "Clear" | "PopFront" | "PopBack" }
  | { readonly kind: "PushFront" | "PushBack"; readonly value: Row }
  | { readonly kind: "Insert" | "Set"; readonly index: number; readonly value: Row }
  | { readonly kind: "Remove"; readonly index: number }
  | { readonly kind: "Truncate"; readonly length: number };

/**
 * The rows after a batch. The rows given are copied once and never changed, so a batch that does not fit leaves them
 * as they were; an empty batch gives the very same list back.
 */
export function apply<Row>(rows: readonly Row[], batch: readonly ListDiff<Row>[]): readonly Row[] {
  if (batch.length === 0) return rows;
  const next = rows.slice();
  for (const diff of batch) applyOne(next, diff);
  return next;
}

/** Applies one change to `rows` in place. A change that does not fit them fails with a `RangeError`. */
export function applyOne<Row>(rows: Row[], diff: ListDiff<Row>): void {
  switch (diff.kind) {
    case "Append":
      return addAll(rows, diff.values);
    case "Clear":
      rows.length = 0;
      return;
    case "PushFront":
      rows.unshift(diff.value);
      return;
    case "PushBack":
      rows.push(diff.value);
      return;
    case "PopFront":
      checkIndex(diff.kind, 0, rows.length, rows.length);
      rows.shift();
      return;
    case "PopBack":
      checkIndex(diff.kind, 0, rows.length, rows.length);
      rows.pop();
      return;
    case "Insert":
      checkIndex(diff.kind, diff.index, rows.length + 1, rows.length);
      rows.splice(diff.index, 0, diff.value);
      return;
    case "Set":
      checkIndex(diff.kind, diff.index, rows.length, rows.length);
      rows[diff.index] = diff.value;
      return;
    case "Remove":
      checkIndex(diff.kind, diff.index, rows.length, rows.length);
      rows.splice(diff.index, 1);
      return;
    case "Truncate":
      checkIndex(diff.kind, diff.length, Number.POSITIVE_INFINITY, rows.length);
      if (diff.length < rows.length) rows.length = diff.length;
      return;
    case "Reset":
      rows.length = 0;
      return addAll(rows, diff.values);
  }
}

/** Adds one by one: a spread call would overflow the stack on a very long list. */
function addAll<Row>(rows: Row[], values: readonly Row[]): void {
  for (const value of values) rows.push(value);
}

function checkIndex(kind: string, index: number, bound: number, length: number): void {
  if (Number.isInteger(index) && index >= 0 && index < bound) return;
  throw new RangeError(`${kind} at ${index} is off a list of ${length}`);
}
