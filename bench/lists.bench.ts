import { apply, type ListDiff } from "../src/shared/list-diff.ts";
import { fastest } from "./fastest.ts";
import { atMost, type Figure } from "./figure.ts";

export function run(): Figure[] {
  const rows = Array.from({ length: 10_000 }, (_, id) => ({ id }));
  const sets = Array.from({ length: 1000 }, (_, at): ListDiff<{ id: number }> => {
    return { kind: "Set", index: at * 10, value: { id: -at } };
  });
  const one = fastest(() => apply(rows, sets.slice(0, 1)));
  const all = fastest(() => apply(rows, sets));
  return [atMost("a batch of 1,000 changes over one of a single change, on 10,000 rows", all / one, 5, "times")];
}
