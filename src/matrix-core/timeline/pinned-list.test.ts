/*
 * Runs a room's pin operations against an offline room, both the plain list of ids with its news
 * flag and the list of pinned messages as rows. Pins enter the room's state through one helper or
 * through the tests' own steps, and methods put on the context's homeserver answer for the
 * network. What the followers are told gathers in arrays, whose last entry is the current
 * standing. State keeps pins oldest first, while followers get them newest first, so the expected
 * lists run the other way round from the stored ones.
 */
import { expect, onTestFinished, test } from "vitest";
import type { PinnedList, RoomPins } from "../../shared/core-port/reading.ts";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { until } from "../../testing/plain-session.ts";
import { changesOf, roomChange } from "../session/changes.ts";
import { takeOwnAccountData, takeOwnState, takeOwnStep } from "../sync/own-step.ts";

/**
 * Replaces the whole list, as a state event does: a pin left out of the arguments is unpinned.
 */
function pin(room: ReturnType<typeof offlineRoom>, ...pinned: readonly string[]): void {
  room.context.rooms.setState(room.room, {
    event_id: "$pins",
    type: "m.room.pinned_events",
    sender: "@ada:test",
    state_key: "",
    origin_server_ts: 1,
    content: { pinned },
  });
}

test("pins that the reader has seen are no news once a newer one is taken away", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  // A new follower is told the present pins at once, so the first call settles the promise. Each
  // check therefore follows anew.
  const isNews = async (): Promise<boolean> => {
    const pins = await new Promise<RoomPins>((resolve) => room.followPins(room.roomId, resolve));
    return pins.unseen;
  };
  pin(room, "$1", "$2");
  expect(await isNews()).toBe(true);
  await room.seePins(room.roomId);
  // Seen is now $2 and $1. With $2 gone, $1 moves to the front and is still among the seen, which
  // a memory of the newest pin alone would miss.
  pin(room, "$1");
  expect(await isNews()).toBe(false);
  pin(room, "$1", "$3");
  expect(await isNews()).toBe(true);
});

test("what the reader pins or unpins shows at once, is no news to them, and is undone where it is refused", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const told: RoomPins[] = [];
  room.followPins(room.roomId, (pins) => told.push(pins));
  pin(room, "$1");
  await room.seePins(room.roomId);
  const answer = Promise.withResolvers<never>();
  Object.assign(room.context.homeserver, {
    stateContent: async () => ({ pinned: ["$1"] }),
    putState: () => answer.promise,
  });
  const writing = [room.pinMessage(room.roomId, "$2"), room.unpinMessage(room.roomId, "$1")];
  // Read before the homeserver has answered. Over the stored $1, the first change gives $1, $2 and
  // the second takes $1 away, which leaves $2.
  expect(told.at(-1)).toEqual({ pinned: ["$2"], unseen: false });
  answer.reject(new Error("no"));
  for (const one of writing) await expect(one).rejects.toThrow("no");
  // Both changes are dropped, so $1 is back. It was seen before it was unpinned, and so does not
  // return as news.
  expect(told.at(-1)).toEqual({ pinned: ["$1"], unseen: false });
});

test("a pin of the reader's own leaves somebody else's news", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const told: RoomPins[] = [];
  // Stands for the homeserver's own list, which each write replaces and the next write starts
  // from.
  let pinned: unknown = ["$theirs"];
  Object.assign(room.context.homeserver, {
    stateContent: async () => ({ pinned }),
    putState: async (_: string, __: string, ___: string, content: { pinned: unknown }) => {
      pinned = content.pinned;
      return { event_id: `$state ${content.pinned}` };
    },
    setRoomAccountData: async () => undefined,
  });
  pin(room, "$theirs");
  room.followPins(room.roomId, (pins) => told.push(pins));
  await room.pinMessage(room.roomId, "$own");
  // Pinning marks $own as seen but not $theirs, so the flag has to hold in every telling, also in
  // those between the steps of the write.
  expect(told.every(({ unseen }) => unseen)).toBe(true);
  expect(told.at(-1)).toEqual({ pinned: ["$own", "$theirs"], unseen: true });
  await room.seePins(room.roomId);
  await room.pinMessage(room.roomId, "$second");
  expect(told.at(-1)).toEqual({ pinned: ["$second", "$own", "$theirs"], unseen: false });
});

test("what others pin while the reader's own pin waits for the homeserver is news", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const told: RoomPins[] = [];
  room.followPins(room.roomId, (pins) => told.push(pins));
  const answer = Promise.withResolvers<{ event_id: string }>();
  // Settles once the write has reached the homeserver, so that the other person's pin surely
  // arrives while the answer is still out.
  const asked = Promise.withResolvers<void>();
  Object.assign(room.context.homeserver, {
    stateContent: async () => ({ pinned: ["$theirs"] }),
    putState: () => {
      asked.resolve();
      return answer.promise;
    },
    setRoomAccountData: async () => undefined,
  });
  const pinning = room.pinMessage(room.roomId, "$own");
  expect(told.at(-1)).toEqual({ pinned: ["$own"], unseen: false });
  await asked.promise;
  // This state lacks $own, as the homeserver has not taken it yet. The waiting change is laid over
  // it again, which gives $theirs, $own, told in reverse.
  takeOwnState(room.context, room.roomId, "m.room.pinned_events", "", { pinned: ["$theirs"] }, "$pins");
  expect(told.at(-1)).toEqual({ pinned: ["$own", "$theirs"], unseen: true });
  answer.resolve({ event_id: "$state" });
  await pinning;
  expect(told.at(-1)).toEqual({ pinned: ["$own", "$theirs"], unseen: true });
});

test("thousands of pins, half of which can't be had, are told a few times only", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const known = Array.from({ length: 1000 }, (_, index) => said(`rule ${index}`));
  room.take(...known.map((event) => ({ event })));
  const asked: string[] = [];
  const lookUp = async (_: string, eventId: string) => {
    asked.push(eventId);
    throw new Error("gone");
  };
  Object.assign(room.context.homeserver, { event: lookUp });
  const lost = Array.from({ length: 1000 }, (_, index) => `$lost ${index}`);
  pin(room, ...known.map((event) => event.event_id), ...lost);

  const told: PinnedList[] = [];
  room.followPinned(room.roomId, (list) => told.push(list));
  await until(
    () => told.at(-1),
    (list) => list?.loading === 0,
  );
  // Of 2000 pins, 1000 have rows and none is awaited any more, so the remaining 1000 count as
  // failed.
  expect(told.at(-1)).toMatchObject({ failed: 1000, messages: { length: 1000 } });
  expect(asked).toHaveLength(1000);
  // Telling after each message that failed to load would make at least 1000 calls. Gathering them
  // for a moment keeps the number small.
  expect(told.length).toBeLessThan(50);

  // An encrypted edit says in the clear what it changes.
  const content = { body: "* rule", "m.new_content": { body: "the rule", msgtype: "m.text" } };
  // The edit is not pinned itself. The list finds the pinned message through this relation and
  // reads its row again.
  const relation = { rel_type: "m.replace", event_id: known[7]?.event_id };
  const event = said("", { type: "m.room.encrypted", content: { "m.relates_to": relation } });
  room.take({ event, clear: { type: "m.room.message", content } });
  await until(
    () => told.at(-1)?.messages.map((message) => message.body),
    (texts) => texts?.includes("the rule") === true,
  );
});

test("a pinned message that somebody looks at follows its writer's name, its edits and whom the reader ignores", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const { context, roomId } = room;
  const rule = said("the rule");
  const relation = { rel_type: "m.replace", event_id: rule.event_id };
  const edit = said("* no rule", { content: { "m.relates_to": relation, "m.new_content": { body: "no rule" } } });
  room.take({ event: rule }, { event: edit });
  pin(room, rule.event_id);
  // Pairs of name and text. Turned into a string they are joined by commas, as in "ada,no rule".
  let shown: readonly (readonly [string, string])[] = [];
  room.followPinned(roomId, ({ messages }) => {
    shown = messages.map(({ senderName, body }) => [senderName, body]);
  });
  await until(
    () => String(shown),
    (text) => text === "ada,no rule",
  );

  takeOwnState(context, roomId, "m.room.member", rule.sender, { membership: "join", displayname: "Ada L." });
  // The change names the edit, not the pinned message, so the row falls back to its first text
  // only if the list follows the edit to its target.
  takeOwnStep(context, () => {
    context.events.redact(room.room, said("", { type: "m.room.redaction", redacts: edit.event_id }));
    return changesOf(roomChange({ room: room.room, roomId, changedEvents: [edit.event_id] }));
  });
  await until(
    () => String(shown),
    (text) => text === "Ada L.,the rule",
  );
  // The pin stays in the room's state. Its message is left out of the list because its sender is
  // now ignored.
  takeOwnAccountData(context, "m.ignored_user_list", { ignored_users: { [rule.sender]: {} } });
  await until(
    () => shown.length,
    (count) => count === 0,
  );
});
