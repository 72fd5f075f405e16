import type { ListDiff } from "../../shared/list-diff.ts";

/** What a list holds, and in which order. The order must tell any two entries apart. */
export interface ListRule<Entry> {
  readonly holds: (entry: Entry) => boolean;
  readonly compare: (a: Entry, b: Entry) => number;
}

/** An entry before and after a change; one of them is missing when it is new or gone. */
export interface EntryChange<Entry> {
  readonly before?: Entry | undefined;
  readonly after?: Entry | undefined;
}

/** Above this share of changed rows, one new list costs the receiver less than the changes. */
const RESET_SHARE = 0.25;
const RESET_LEAST = 8;

/**
 * A followed list that stays sorted. A changed entry costs two binary searches, and comes out as the changes that bring
 * a copy of the list up to date.
 */
export class SortedList<Entry, Row> {
  readonly #rule: ListRule<Entry>;
  readonly #rowOf: (entry: Entry) => Row;
  #entries: Entry[] = [];

  constructor(rule: ListRule<Entry>, rowOf: (entry: Entry) => Row) {
    this.#rule = rule;
    this.#rowOf = rowOf;
  }

  /** Fills the list anew. */
  fill(entries: Iterable<Entry>): ListDiff<Row> {
    this.#entries = [];
    for (const entry of entries) if (this.#rule.holds(entry)) this.#entries.push(entry);
    this.#entries.sort(this.#rule.compare);
    return { kind: "Reset", values: this.#entries.map(this.#rowOf) };
  }

  /** Takes the changes in; the batch is empty when none of them concerns this list. */
  change(changes: readonly EntryChange<Entry>[]): ListDiff<Row>[] {
    const batch: ListDiff<Row>[] = [];
    let touched = 0;
    for (const { before, after } of changes) {
      const from = before !== undefined && this.#rule.holds(before) ? this.#placeOf(before) : undefined;
      const isIn = after !== undefined && this.#rule.holds(after);
      if (from === undefined && !isIn) continue;
      if (isIn && from !== undefined && this.#staysAt(from, after)) {
        const shown = this.#rowOf(this.#entries[from] as Entry);
        this.#entries[from] = after;
        const row = this.#rowOf(after);
        if (row === shown) continue;
        touched += 1;
        batch.push({ kind: "Set", index: from, value: row });
        continue;
      }
      touched += 1;
      if (from !== undefined) {
        this.#entries.splice(from, 1);
        batch.push({ kind: "Remove", index: from });
      }
      if (isIn) {
        const index = this.#placeOf(after);
        this.#entries.splice(index, 0, after);
        batch.push({ kind: "Insert", index, value: this.#rowOf(after) });
      }
    }
    if (touched < RESET_LEAST || touched <= this.#entries.length * RESET_SHARE) return batch;
    return [{ kind: "Reset", values: this.#entries.map(this.#rowOf) }];
  }

  /** Where an entry stands, or would stand. */
  #placeOf(entry: Entry): number {
    let low = 0;
    let high = this.#entries.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.#rule.compare(this.#entries[middle] as Entry, entry) < 0) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  #staysAt(index: number, entry: Entry): boolean {
    const above = this.#entries[index - 1];
    const below = this.#entries[index + 1];
    return (
      (above === undefined || this.#rule.compare(above, entry) < 0) &&
      (below === undefined || this.#rule.compare(entry, below) < 0)
    );
  }
}
