/*
 * Checks how a pick changes the chosen keys for each kind of choice, and how the chosen labels are
 * joined.
 */
import { expect, it } from "vitest";
import { chosenLabels, pickedKeys } from "./picker-choice.ts";

const OPTIONS = ["a", "b", "c"].map((key) => ({ key, label: key.toUpperCase() }));

// "gone" matches no option. Picking "a" out of c, gone and a removes "a", and the walk over the
// options then drops "gone", which leaves only "c".
it.each([
  ["ExactlyOne", ["a"], "a", ["a"]],
  ["ExactlyOne", ["a"], "b", ["b"]],
  ["AtMostOne", ["a"], "a", []],
  ["AtMostOne", [], "b", ["b"]],
  ["Many", ["c", "a"], "b", ["a", "b", "c"]],
  ["Many", ["c", "gone", "a"], "a", ["c"]],
] as const)("gives the keys of %s after a pick, in the options' order", (kind, chosen, picked, keys) => {
  expect(pickedKeys(kind, OPTIONS, chosen, picked)).toEqual(keys);
});

it("names what is chosen in the options' order", () => {
  expect(chosenLabels(OPTIONS, ["c", "a", "gone"])).toBe("A, C");
});
