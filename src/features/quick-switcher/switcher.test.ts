import { expect, it } from "vitest";
import { conversation, person, room, space } from "../../testing/records.ts";
import { entryNameOf, switcherListOf } from "./switcher-list.ts";
import { peopleArrived, resultsArrived, SWITCHER_START, type SwitcherEntry, typed } from "./switcher-search.ts";
import { selectedIndexOf, selectionAt, steppedSelection } from "./switcher-selection.ts";

const [ada, ben, cleo] = [person("Ada"), person("Ben"), person("Cleo")];
const personEntry = (who: typeof ada): SwitcherEntry => ({ kind: "Person", person: who });
const roomEntry: SwitcherEntry = { kind: "Room", room: room("general") };
const spaceEntry: SwitcherEntry = { kind: "Space", space: space("Garden") };
const names = (entries: readonly SwitcherEntry[]) => entries.map(entryNameOf).join(" ");

const search = { ...SWITCHER_START, previous: [roomEntry, personEntry(ada), spaceEntry] };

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
  const found = peopleArrived(resultsArrived(asked, 1, results), 1, [ada, ben, cleo, ada]);
  expect(names(switcherListOf(found, undefined).entries)).toBe("Ben general Ada Cleo");
  const none = resultsArrived(typed(found, "@ax", 2), 2, { ...results, entries: [] });
  expect(switcherListOf(none, undefined)).toEqual({ heading: "Searching People", entries: [], noResults: true });
  expect(typed(none, "", 3)).toEqual({ ...search, round: 3 });
});

it("keeps the reader's row while the rows that they saw stand, and ends at the first and the last", () => {
  const rows = [personEntry(ada), personEntry(ben)];
  const second = steppedSelection(steppedSelection(undefined, rows, 1), rows, 1);
  expect(second.index).toBe(1);
  expect(steppedSelection(undefined, rows, -1).index).toBe(0);
  expect(steppedSelection(undefined, [], 1).index).toBe(0);
  expect(selectedIndexOf(second, [...rows, personEntry(cleo)])).toBe(1);
  expect(selectedIndexOf(second, [personEntry(cleo), ...rows])).toBe(0);
  expect(selectedIndexOf(selectionAt(rows, 1), rows.slice(0, 1))).toBe(0);
});
