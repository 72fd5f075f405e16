/** One change of a followed list. */
export type ListDiff<Row> =
  | { readonly kind: "Append" | "Reset"; readonly values: readonly Row[] }
  | { readonly kind: "Clear" | "PopFront" | "PopBack" }
  | { readonly kind: "PushFront" | "PushBack"; readonly value: Row }
  | { readonly kind: "Insert" | "Set"; readonly index: number; readonly value: Row }
  | { readonly kind: "Remove"; readonly index: number }
  | { readonly kind: "Truncate"; readonly length: number };

/** What one sync answer, or one act of the reader, changes of a list. It is applied in order, all of it or nothing. */
export type Batch<Row> = readonly ListDiff<Row>[];

/**
 * The rows after a batch. The rows given are copied once and never changed, so a batch that does not fit leaves them
 * as they were; an empty batch gives the very same list back.
 */
export function apply<Row>(rows: readonly Row[], batch: Batch<Row>): readonly Row[] {
  if (batch.length === 0) return rows;
  const next = rows.slice();
  for (const diff of batch) applyOne(next, diff);
  return next;
}

/**
 * Gives what makes each list into the next one that it gets, beginning with an empty list. A row that is another one now, or
 * stands elsewhere, is taken out and put in anew.
 */
export function listDiffer<Row>(): (rows: readonly Row[]) => Batch<Row> {
  let before: readonly string[] = [];
  return (rows) => {
    const texts = rows.map((row) => JSON.stringify(row));
    const wanted = new Set(texts);
    const left = [...before];
    const batch: ListDiff<Row>[] = [];
    const remove = (index: number): void => {
      left.splice(index, 1);
      batch.push({ kind: "Remove", index });
    };
    for (let index = left.length - 1; index >= 0; index -= 1) if (!wanted.has(left[index] ?? "")) remove(index);
    for (const [index, value] of rows.entries()) {
      const text = texts[index] ?? "";
      if (left[index] === text) continue;
      // Where everything has moved the whole list is less to tell.
      if (batch.length >= rows.length) break;
      const place = left.indexOf(text, index);
      if (place !== -1) remove(place);
      left.splice(index, 0, text);
      batch.push({ kind: "Insert", index, value });
    }
    before = texts;
    return batch.length < rows.length ? batch : [{ kind: "Reset", values: rows }];
  };
}

/** A batch with each of its rows turned into another. */
export function withRows<From, To>(batch: Batch<From>, turn: (row: From) => To): Batch<To> {
  return batch.map((diff) => {
    if ("values" in diff) return { ...diff, values: diff.values.map(turn) };
    return "value" in diff ? { ...diff, value: turn(diff.value) } : diff;
  });
}

/** Applies one change to `rows` in place. A change that does not fit them fails with a `RangeError`. */
function applyOne<Row>(rows: Row[], diff: ListDiff<Row>): void {
  const { length } = rows;
  switch (diff.kind) {
    case "Clear":
      rows.length = 0;
      break;
    case "Reset":
      rows.length = 0;
      addAll(rows, diff.values);
      break;
    case "Append":
      addAll(rows, diff.values);
      break;
    case "PushFront":
      rows.unshift(diff.value);
      break;
    case "PushBack":
      rows.push(diff.value);
      break;
    case "PopFront":
      checkIndex(diff, 0, length, length);
      rows.shift();
      break;
    case "PopBack":
      checkIndex(diff, 0, length, length);
      rows.pop();
      break;
    case "Insert":
      checkIndex(diff, diff.index, length + 1, length);
      rows.splice(diff.index, 0, diff.value);
      break;
    case "Set":
      checkIndex(diff, diff.index, length, length);
      rows[diff.index] = diff.value;
      break;
    case "Remove":
      checkIndex(diff, diff.index, length, length);
      rows.splice(diff.index, 1);
      break;
    case "Truncate":
      checkIndex(diff, diff.length, Number.POSITIVE_INFINITY, length);
      rows.length = Math.min(length, diff.length);
      break;
  }
}

function checkIndex({ kind }: ListDiff<unknown>, index: number, bound: number, length: number): void {
  if (Number.isInteger(index) && index >= 0 && index < bound) return;
  throw new RangeError(`${kind} at ${index} is off a list of ${length}`);
}

/** Adds one by one: spread into one call, a very long list would overflow the stack. */
function addAll<Row>(rows: Row[], values: readonly Row[]): void {
  for (const value of values) rows.push(value);
}
