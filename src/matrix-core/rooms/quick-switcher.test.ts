/*
 * Runs the quick switcher on an offline context and a hand-made book of rooms, and checks which
 * entries come back, in what order and under which name. Conversations and rooms come from the
 * summaries given to `switcherOf`; people who merely share a room with the reader come from the
 * member events that `member` writes to the database. A switcher's first search waits until those
 * are read, so members written before it are found at once, and later ones need a step of changes.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import type { PersonFace } from "../../shared/core-port/people.ts";
import type { RoomSummary, SwitchEntry } from "../../shared/core-port/rooms.ts";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { conversation, person, room } from "../../testing/records.ts";
import { changesOf, roomChange } from "../session/changes.ts";
import { takeOwnStep } from "../sync/own-step.ts";
import { openPeopleOfRooms } from "./people-of-rooms.ts";
import { quickSwitcherOperations } from "./quick-switcher.ts";

type Book = Parameters<typeof quickSwitcherOperations>[1];

/**
 * The empty object just lends the types: `context` may be used from `beforeEach` on, not while the
 * tests are collected.
 */
let { context, close } = {} as ReturnType<typeof offlineRoom>;
beforeEach(() => {
  ({ context, close } = offlineRoom());
});
afterEach(() => close());

function switcherOf(summaries: readonly RoomSummary[]) {
  // The place in the list serves as `lastActivity`: of three summaries the first has 0 and the
  // last 2, so later ones count as more recent.
  const entries = new Map(
    summaries.map((summary, lastActivity) => {
      const number = context.rooms.ensure(summary.roomId);
      return [summary.roomId, { membership: "join", number, summary, lastActivity }];
    }),
  );
  const book = { entries, spaces: [], placeOf: () => undefined };
  return quickSwitcherOperations(context, book as unknown as Book, openPeopleOfRooms(context), () => [
    ...entries.keys(),
  ]);
}

/** Puts somebody into a room under a name; `before` is the one that they had there. */
function member(userId: string, roomId: string, displayname: string, before?: string): void {
  const number = context.rooms.ensure(roomId);
  // People are read from joined rooms alone; without this the event would be stored and nobody
  // found.
  context.database.run("UPDATE room SET membership = 'join' WHERE number = ?", number);
  const content = { membership: "join", displayname };
  // A previous "join" marks a name that was changed in this room: it then counts by the time of
  // its event, and a plain join as 0.
  const unsigned = before === undefined ? {} : { prev_content: { membership: "join", displayname: before } };
  context.rooms.setState(number, said("", { type: "m.room.member", state_key: userId, content, unsigned }));
}

const personIn = (entry: SwitchEntry): PersonFace | undefined => (entry.kind === "Person" ? entry.person : undefined);

test("somebody with several conversations is offered once, and nobody for a pasted article", async () => {
  const switcher = switcherOf([
    conversation(person("Ada"), { roomId: "!older:x" }),
    conversation(person("Ada"), { roomId: "!newer:x" }),
    room("adages"),
  ]);
  const found = await switcher.switchResults("ada");
  // Were Ada offered twice, the second entry would be a person too.
  expect(found.entries.slice(0, 2).map(({ kind }) => kind)).toEqual(["Person", "Room"]);
  expect((await switcher.switchResults("ada ".repeat(10_000))).entries).toEqual([]);
  expect((await switcher.previousChannels()).map(({ kind }) => kind)).toEqual(["Person", "Room"]);
});

test("a name that is typed whole comes first, however much is said in rooms whose names go on", async () => {
  // By activity "Group 1" would come last, with 0 against 2 for "Group 12"; distance is compared
  // first.
  const found = await switcherOf([room("Group 1"), room("Group 11"), room("Group 12")]).switchResults("group 1");
  expect(found.entries[0]).toMatchObject({ room: { displayName: "Group 1" } });
});

test("whoever comes into a room is found soon after", async () => {
  const switcher = switcherOf([]);
  const found = async () => (await switcher.switchResults("lea")).entries.length;
  expect(await found()).toBe(0);
  takeOwnStep(context, () => {
    member("@leander:x", "!a:x", "Leander");
    const state = [{ type: "m.room.member", state_key: "@leander:x" }];
    return changesOf(roomChange({ room: context.rooms.ensure("!a:x"), roomId: "!a:x", state }));
  });
  // The list read by the first search stands for three seconds, and the search that starts the
  // next reading still answers from the old one, so it takes more than one try.
  await expect.poll(found).toBe(1);
});

test("a conversation with a name of its own is found by that name and by the person's", async () => {
  const lea = person("Léa");
  member(lea.userId, "!a:x", "Léa");
  member("@leander:x", "!a:x", "Leander");
  const switcher = switcherOf([conversation(lea, { displayName: "Weekend plans" })]);
  const found = async (text: string) =>
    (await switcher.switchResults(text)).entries.map(personIn).map((found) => [found?.userId, found?.displayName]);
  expect(await found("weekend")).toEqual([[lea.userId, "Weekend plans"]]);
  expect((await found("lea"))[0]).toEqual([lea.userId, "Léa"]);
  expect(await found("le")).toHaveLength(2);
  const strangers = (await switcher.switchResults("le")).entries.filter((entry) => "isStranger" in entry);
  expect(strangers).toMatchObject([{ person: { displayName: "Leander" } }]);
});

test("people are found without what few type of their names", async () => {
  const names = ["Siobhán O’Neill", "田中 太郎", "ג׳ורג׳ לוי"];
  for (const [at, name] of names.entries()) member(`@u${at}:x`, "!a:x", name);
  const { switchResults } = switcherOf([]);
  const found = async (text: string) =>
    (await switchResults(text)).entries.map((entry) => personIn(entry)?.displayName);
  // The searches start together and wait for one and the same reading.
  expect(await Promise.all(["oneill", "田中太郎", "ג'ורג'"].map(found))).toEqual(names.map((name) => [name]));
});

test("people are found by each of their names and shown by their own, and by their homeserver once a colon is typed", async () => {
  // Both names have one room each and no profile decides, so the one set earliest wins: "Tilda
  // Holm" counts as 0, the renamed one by its time.
  member("@tilda:talvero.test", "!a:x", "Zora the Baker", "Tilda Holm");
  member("@tilda:talvero.test", "!b:x", "Tilda Holm");
  member("@nils:talvero.test", "!a:x", "Captain");
  member("@nils:talvero.test", "!b:x", "Nils", "Nils Öberg");
  // By time alone "Captain" would win here, as it was never changed in its room; the profile's
  // name goes before that.
  context.database.run(
    "INSERT INTO profile VALUES ('@nils:talvero.test', ?, 0)",
    JSON.stringify({ displayname: "Nils" }),
  );
  const { switchResults } = switcherOf([]);
  const found = async (text: string) =>
    (await switchResults(text)).entries.map((entry) => personIn(entry)?.displayName).join();
  expect(await Promise.all(["zora", "tilda", "@bak", "captain"].map(found))).toEqual([
    ...["Tilda Holm", "Tilda Holm", "Tilda Holm", "Nils"],
  ]);
  expect(await Promise.all(["tal", "test", "tilda:tal", "@nils:talvero.test"].map(found))).toEqual([
    ...["", "", "Tilda Holm", "Nils"],
  ]);
});
