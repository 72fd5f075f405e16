/*
 * Times the same batch of 1,000 replacements on 10,000 rows and on 100, and limits the ratio of
 * the two, which depends less on the machine than a time would.
 */
import { apply, type ListDiff } from "../src/shared/list-diff.ts";
import { fastest } from "./fastest.ts";
import { atMost, type Figure } from "./figure.ts";

/** A batch copies the list once, and not for each of its changes. */
export function run(): Figure[] {
  const rows = Array.from({ length: 10_000 }, (_, id) => ({ id }));
  // Indexes stay below 100, so that the batch fits the short list too: change 250 replaces row 50.
  const sets = Array.from({ length: 1000 }, (_, at): ListDiff<{ id: number }> => {
    return { kind: "Set", index: at % 100, value: { id: -at } };
  });
  const few = rows.slice(0, 100);
  const short = fastest(() => apply(few, sets));
  const long = fastest(() => apply(rows, sets));
  return [atMost("a batch of 1,000 changes on 10,000 rows, over the same on 100", long / short, 5, "times")];
}
