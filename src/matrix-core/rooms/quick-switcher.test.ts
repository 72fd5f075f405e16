import { expect, test } from "vitest";
import { conversation, person, room } from "../../testing/records.ts";
import { quickSwitcherOperations } from "./quick-switcher.ts";

type Inputs = Parameters<typeof quickSwitcherOperations>;

test("somebody with several conversations is offered once, and nobody for a pasted article", async () => {
  const summaries = [
    conversation(person("Ada"), { roomId: "!older:x" }),
    conversation(person("Ada"), { roomId: "!newer:x" }),
    room("adages"),
  ];
  const entries = new Map(
    summaries.map((summary, lastActivity) => [summary.roomId, { membership: "join", summary, lastActivity }]),
  );
  const book = { entries, spaces: [], placeOf: () => undefined };
  const context = { userId: "@kim:x", database: { all: () => [] } };
  const switcher = quickSwitcherOperations(context as unknown as Inputs[0], book as unknown as Inputs[1], () => [
    ...entries.keys(),
  ]);
  const found = await switcher.switchResults("ada");
  expect(found.entries.map(({ kind }) => kind)).toEqual(["Room", "Person"]);
  expect((await switcher.switchResults("ada ".repeat(10_000))).entries).toEqual([]);
  expect((await switcher.previousChannels()).map(({ kind }) => kind)).toEqual(["Person", "Room"]);
});
