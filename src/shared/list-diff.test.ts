/*
 * Pins how batches change a list, and how they are made from two successive lists. Rows are single
 * letters, so a whole list compares as a short word. The last table joins both halves: what
 * `listDiffer` gives must turn the earlier list into the later one through `apply`.
 */
import { expect, test } from "vitest";
import { apply, type ListDiff, listDiffer } from "./list-diff.ts";

const rows = ["a", "b", "c"] as const;

test.each<[ListDiff<string>, string]>([
  [{ kind: "Append", values: ["d", "e"] }, "abcde"],
  [{ kind: "Clear" }, ""],
  [{ kind: "PushFront", value: "d" }, "dabc"],
  [{ kind: "PushBack", value: "d" }, "abcd"],
  [{ kind: "PopFront" }, "bc"],
  [{ kind: "PopBack" }, "ab"],
  [{ kind: "Insert", index: 3, value: "d" }, "abcd"],
  [{ kind: "Insert", index: 1, value: "d" }, "adbc"],
  [{ kind: "Set", index: 2, value: "d" }, "abd"],
  [{ kind: "Remove", index: 1 }, "ac"],
  [{ kind: "Truncate", length: 1 }, "a"],
  [{ kind: "Truncate", length: 9 }, "abc"],
  [{ kind: "Reset", values: ["d"] }, "d"],
])("%o", (diff, expected) => {
  expect(apply(rows, [diff]).join("")).toBe(expected);
});

// An insert may stand right after the last row, so it first fails at 4, where a removal or a set
// fails at 3 already.
test.each<[readonly string[], ListDiff<string>, string]>([
  [rows, { kind: "Remove", index: 3 }, "Remove at 3 is off a list of 3"],
  [rows, { kind: "Set", index: 3, value: "d" }, "Set at 3 is off a list of 3"],
  [rows, { kind: "Insert", index: 4, value: "d" }, "Insert at 4 is off a list of 3"],
  [rows, { kind: "Insert", index: 0.5, value: "d" }, "Insert at 0.5 is off a list of 3"],
  [rows, { kind: "Truncate", length: -1 }, "Truncate at -1 is off a list of 3"],
  [[], { kind: "PopFront" }, "PopFront at 0 is off a list of 0"],
  [[], { kind: "PopBack" }, "PopBack at 0 is off a list of 0"],
])("off the list: %o %o", (before, diff, message) => {
  expect(() => apply(before, [diff])).toThrow(new RangeError(message));
});

test("a batch leaves the rows given as they were, whole or failing, and an empty one gives them back", () => {
  const before = [...rows];
  expect(apply(before, [{ kind: "PopFront" }, { kind: "PushBack", value: "d" }])).toEqual(["b", "c", "d"]);
  // The clearing has already emptied the copy when the pop fails; `before` must show nothing of
  // it.
  expect(() => apply(before, [{ kind: "Clear" }, { kind: "PopBack" }])).toThrow(RangeError);
  expect(before).toEqual(rows);
  expect(apply(before, [])).toBe(before);
});

// Moving e to the front costs a removal at 4 and an insertion at 0. Reversing six rows reaches six
// changes after f, e and d, so a single Reset replaces them.
test.each([
  ["abcdef", "", 1],
  ["abcdef", "abcdef", 0],
  ["abcdef", "eabcdf", 2],
  ["abcdef", "Dabcef", 2],
  ["abcdef", "acdf", 2],
  ["abcdef", "fedcba", 1],
  ["", "abc", 1],
])("a followed list goes from %s to %s by few changes", (from, to, changes) => {
  const differ = listDiffer<string>();
  // The differ starts from an empty list and remembers what it got, so this first batch has to
  // build `from` before the second can be counted.
  const before = apply([], differ([...from]));
  const batch = differ([...to]);
  expect([apply(before, batch).join(""), batch.length]).toEqual([to, changes]);
});
