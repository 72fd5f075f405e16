import type { ListChange, ListChanges } from "../../../matrix-core/interface.ts";
import type { ListDiff } from "../../../shared/list-diff.ts";

/** A whole batch for the page. One bad change fails all of it, since the rows after it would not fit. */
export function fromBindingDiffs<Row>(changes: ListChanges<Row>): ListDiff<Row>[] {
  return changes.map(fromBindingDiff);
}

/** One change of a list, with exactly the fields of its kind. */
function fromBindingDiff<Row>(change: ListChange<Row>): ListDiff<Row> {
  const { kind, values = [], index, length } = change;
  switch (kind) {
    case "Append":
    case "Reset":
      return { kind, values };
    case "Clear":
    case "PopFront":
    case "PopBack":
      return { kind };
    case "PushFront":
    case "PushBack":
      return { kind, value: onlyRow(kind, values) };
    case "Insert":
    case "Set":
      return { kind, index: place(kind, index), value: onlyRow(kind, values) };
    case "Remove":
      return { kind, index: place(kind, index) };
    case "Truncate":
      return { kind, length: place(kind, length) };
  }
}

function place(kind: string, number: number | undefined): number {
  if (number === undefined) throw new Error(`a ${kind} change carries no index or length`);
  return number;
}

function onlyRow<Row>(kind: string, values: readonly Row[]): Row {
  const [row] = values;
  if (values.length !== 1 || row === undefined) {
    throw new Error(`a ${kind} change carries ${values.length} values, not one`);
  }
  return row;
}
