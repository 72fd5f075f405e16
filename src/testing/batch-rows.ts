import type { Batch } from "../shared/list-diff.ts";

/** The rows that a batch brings, wherever they go. */
export function rowsIn<Row>(batch: Batch<Row>): readonly Row[] {
  return batch.flatMap((diff) => {
    if ("values" in diff) return diff.values;
    return "value" in diff ? [diff.value] : [];
  });
}
