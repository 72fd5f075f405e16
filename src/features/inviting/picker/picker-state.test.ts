/*
 * Checks the picker's pure state steps and the order of its rows. Each test nests calls outwards
 * from an opened picker, since every step takes a state and gives one back. The results are then
 * flattened to plain names, so that a failure reads as a short list.
 */
import { expect, test } from "vitest";
import type { InviteCandidate } from "../../../shared/core-port/rooms.ts";
import { person } from "../../../testing/records.ts";
import {
  backspaced,
  openedPicker,
  type PickerState,
  pickedPeople,
  pickerChips,
  pickerRows,
  toggled,
  unticked,
  withTerm,
} from "./picker-state.ts";

const [ada, ben, cleo] = [person("Ada"), person("Ben"), person("Cleo")] as const;
const offered: readonly InviteCandidate[] = [
  { kind: "Person", ...ada },
  { kind: "GroupDirectMessage", roomId: "!hike", displayName: "Adas hike", avatarIndex: 0, initials: "H" },
  { kind: "Person", ...ben },
  { kind: "Person", ...ada },
];
const namesOf = (people: readonly { readonly displayName: string }[]) => people.map(({ displayName }) => displayName);
/**
 * Puts the words first and the ticked names after them: "x" with Ada and Ben ticked gives ["x",
 * "Ada", "Ben"]. Whoever is fixed is left out, as they are kept apart from the ticked.
 */
const shown = ({ term, ticked }: PickerState) => [term, ...namesOf(ticked)];

test("ticking somebody empties the words, unticking keeps them", () => {
  const ticked = toggled(withTerm(openedPicker(), "be"), ben);
  expect(shown(ticked)).toEqual(["", "Ben"]);
  // The second press finds Ben ticked and goes the way of unticked, which leaves the words "be"
  // standing.
  expect(shown(toggled(withTerm(ticked, "be"), ben))).toEqual(["be"]);
  expect(shown(unticked(withTerm(ticked, "be"), ben.userId))).toEqual(["be"]);
});

test("Backspace takes off whoever was ticked last, in empty words only, and never who is fixed", () => {
  const two = toggled(toggled(openedPicker(cleo), ada), ben);
  expect(shown(backspaced(withTerm(two, "x")))).toEqual(["x", "Ada", "Ben"]);
  expect(shown(backspaced(two))).toEqual(["", "Ada"]);
  // The third Backspace meets an empty list and changes nothing; Cleo stays because she is not in
  // that list.
  expect(namesOf(pickedPeople(backspaced(backspaced(backspaced(two)))))).toEqual(["Cleo"]);
  // The very same object comes back, not an equal copy.
  expect(toggled(two, cleo)).toBe(two);
  expect(pickerChips(two).map(({ removable }) => removable)).toEqual([false, true, true]);
});

test("lists people only, each once, whoever is fixed first and whom the directory found last", () => {
  const rows = (term: string, found = [cleo, ada, person("Zoe")]) =>
    namesOf(pickerRows(offered, found, { term, fixed: ben }));
  expect(rows("", [])).toEqual(["Ben", "Ada"]);
  // Ada is both offered and found, yet comes once, ahead of the others that were found.
  expect(rows(" AD ")).toEqual(["Ada", "Cleo", "Zoe"]);
  expect(rows("@ben:")).toEqual(["Ben", "Cleo", "Ada", "Zoe"]);
});

test("lists the nearest first, whom Enter takes", () => {
  const people = ["Joanna", "Ann Berg", "Ann"].map((name) => ({ kind: "Person" as const, ...person(name) }));
  // The whole name comes before a beginning, and that before a match inside "Joanna".
  expect(namesOf(pickerRows(people, [], { term: "ann" }))).toEqual(["Ann", "Ann Berg", "Joanna"]);
});
