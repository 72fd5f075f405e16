import { expect, test } from "vitest";
import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import { conversation, person, room } from "../../testing/records.ts";
import { quickSwitcherOperations } from "./quick-switcher.ts";

type Inputs = Parameters<typeof quickSwitcherOperations>;

function switcherOf(summaries: readonly RoomSummary[], members: readonly object[] = []) {
  const entries = new Map(
    summaries.map((summary, lastActivity) => [summary.roomId, { membership: "join", summary, lastActivity }]),
  );
  const book = { entries, spaces: [], placeOf: () => undefined };
  const context = { userId: "@kim:x", database: { all: () => members } };
  return quickSwitcherOperations(context as unknown as Inputs[0], book as unknown as Inputs[1], () => [
    ...entries.keys(),
  ]);
}

test("somebody with several conversations is offered once, and nobody for a pasted article", async () => {
  const switcher = switcherOf([
    conversation(person("Ada"), { roomId: "!older:x" }),
    conversation(person("Ada"), { roomId: "!newer:x" }),
    room("adages"),
  ]);
  const found = await switcher.switchResults("ada");
  expect(found.entries.map(({ kind }) => kind)).toEqual(["Room", "Person"]);
  expect((await switcher.switchResults("ada ".repeat(10_000))).entries).toEqual([]);
  expect((await switcher.previousChannels()).map(({ kind }) => kind)).toEqual(["Person", "Room"]);
});

test("a conversation with a name of its own is found by that name and by the person's", async () => {
  const lea = person("Léa");
  const member = ({ userId, displayName }: typeof lea) => ({ state_key: userId, name: displayName, picture: null });
  const switcher = switcherOf(
    [conversation(lea, { displayName: "Weekend plans" })],
    [person("Leander"), lea].map(member),
  );
  const found = async (text: string) =>
    (await switcher.switchResults(text)).entries.map((entry) => [entry.person?.userId, entry.person?.displayName]);
  expect(await found("weekend")).toEqual([[lea.userId, "Weekend plans"]]);
  expect((await found("lea"))[0]).toEqual([lea.userId, "Léa"]);
  expect(await found("le")).toHaveLength(2);
});
