import { apply, type ListDiff } from "../src/shared/list-diff.ts";
import { atMost, type Figure } from "./figure.ts";

/** The fastest of many runs, in milliseconds: what else the machine does only ever adds to one. */
function fastest(work: () => void): number {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < 300; round += 1) {
    const start = performance.now();
    for (let call = 0; call < 10; call += 1) work();
    best = Math.min(best, performance.now() - start);
  }
  return best;
}

export function run(): Figure[] {
  const rows = Array.from({ length: 10_000 }, (_, id) => ({ id }));
  const sets = Array.from({ length: 1000 }, (_, at): ListDiff<{ id: number }> => {
    return { kind: "Set", index: at * 10, value: { id: -at } };
  });
  const one = fastest(() => apply(rows, sets.slice(0, 1)));
  const all = fastest(() => apply(rows, sets));
  return [atMost("a batch of 1,000 changes over one of a single change, on 10,000 rows", all / one, 5, "times")];
}
