/*
 * Checks the pure functions behind the quick switcher without rendering: what the list shows, how
 * answers change the search, which row stays selected and which one Enter would take. The search
 * cases go through the order of a real round, `typed`, then `resultsArrived`, then
 * `peopleArrived`, and compare names, indexes or whole states.
 */
import { expect, it } from "vitest";
import { conversation, person, room, space } from "../../testing/records.ts";
import { entryNameOf, firstChoiceOf, switcherListOf } from "./switcher-list.ts";
import { peopleArrived, resultsArrived, SWITCHER_START, type SwitcherEntry, typed } from "./switcher-search.ts";
import { selectedIndexOf, selectionAt, steppedSelection } from "./switcher-selection.ts";

const [ada, ben, cleo] = [person("Ada"), person("Ben"), person("Cleo")];
const personEntry = (who: typeof ada): SwitcherEntry => ({ kind: "Person", person: who });
const roomEntry: SwitcherEntry = { kind: "Room", room: room("general") };
const spaceEntry: SwitcherEntry = { kind: "Space", space: space("Garden") };
const names = (entries: readonly SwitcherEntry[]) => entries.map(entryNameOf).join(" ");

const search = { ...SWITCHER_START, previous: [roomEntry, personEntry(ada), spaceEntry] };

// The last case needs the partner's id: Ada stands in the list as a person, so the id of the open
// room alone would not take her out.
it.each([
  ["no room is open", undefined, "general Ada Garden"],
  ["a channel is open", { roomId: room("general").roomId }, "Ada Garden"],
  ["a conversation is open", conversation(ada), "general Garden"],
])("lists where the reader was before when %s", (_, open, shown) => {
  expect(names(switcherListOf(search, open).entries)).toBe(shown);
});

it("puts the directory's people under the core's entries, each once, and forgets them with the text", () => {
  const results = { scope: "People" as const, term: "a", entries: [personEntry(ben), roomEntry] };
  const asked = typed(search, "@a", 1);
  expect(switcherListOf(asked, undefined), "blank until the first answer").toMatchObject({
    entries: [],
    noResults: false,
  });
  // Four people add only two rows: Ben is among the core's entries already, and the second Ada is
  // a repeat.
  const found = peopleArrived(resultsArrived(asked, 1, results), 1, [ada, ben, cleo, ada]);
  expect(names(switcherListOf(found, undefined).entries)).toBe("Ben general Ada Cleo");
  // The new results set `people` back to undefined, because their term is still to be looked up in
  // the directory. An empty list must not count as no results before that answer.
  const here = resultsArrived(typed(found, "@ax", 2), 2, { ...results, entries: [] });
  expect(switcherListOf(here, undefined).noResults, "while the directory is asked").toBe(false);
  const none = peopleArrived(here, 2, []);
  expect(switcherListOf(none, undefined)).toEqual({ heading: "Searching People", entries: [], noResults: true });
  // An emptied text keeps only `previous` and the new round; results and people are gone.
  expect(typed(none, "", 3)).toEqual({ ...search, round: 3 });
});

it("keeps the reader's row while the rows that they saw stand, and ends at the first and the last", () => {
  const rows = [personEntry(ada), personEntry(ben)];
  const second = steppedSelection(rows, 0, 1);
  expect([second.index, steppedSelection(rows, 1, 1).index, steppedSelection(rows, 0, -1).index]).toEqual([1, 1, 0]);
  // A row added below leaves the seen keys in their places, so index 1 holds. A row put on top, or
  // a seen row that is missing, breaks the match and the first choice 0 applies.
  expect(selectedIndexOf(second, [...rows, personEntry(cleo)], 0)).toBe(1);
  expect(selectedIndexOf(second, [personEntry(cleo), ...rows], 0)).toBe(0);
  expect(selectedIndexOf(selectionAt(rows, 1), rows.slice(0, 1), 0)).toBe(0);
  // Stepping through no rows gives index 0 with no keys. `every` is true for an empty list, so
  // only the check on the length of `keys` keeps that 0 from selecting a row.
  expect(selectedIndexOf(steppedSelection([], -1, 1), rows, -1), "a key pressed before there was a row").toBe(-1);
});

const stranger = (who: typeof ada): SwitcherEntry => ({ kind: "Person", person: who, isStranger: true });
/**
 * Shares Cleo's display name under another address, so the name "cleo" means two people and takes
 * neither, while the full address still takes one.
 */
const otherCleo = { ...cleo, userId: "@cleo2:talvero.test" };

it.each([
  ["cle", [stranger(cleo)], -1],
  ["cle", [stranger(cleo), roomEntry], 1],
  ["cle", [personEntry(cleo), stranger(ada)], 0],
  ["Cléo", [stranger(ada), stranger(cleo)], 1],
  ["cleo", [stranger(otherCleo), stranger(cleo)], -1],
  [cleo.userId, [stranger(otherCleo), stranger(cleo)], 1],
  ["", [], -1],
])("for %j and Enter a stranger is taken only where the whole name or address is theirs", (typed, rows, taken) => {
  expect(firstChoiceOf(rows, typed)).toBe(taken);
});
