/*
 * Checks how `applySync` turns sync answers into stored rooms, events and positions, and in what
 * order others hear of it. Each case starts with an empty database in memory and hands in answers
 * one by one; `take` goes on from the position that the stores hold, as a running sync would. The
 * outcome is read from the stores, from the steps that the change feed told, or from the recorded
 * order of calls. Event ids come from a counter that isn't reset between cases.
 */
import { beforeEach, expect, test } from "vitest";
import type { MatrixEvent } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import type { JoinedRoomSync, SyncAnswer } from "../session/answers.ts";
import { ChangeFeed, type Changes } from "../session/changes.ts";
import { Database } from "../storage/database.ts";
import { EventStore } from "../storage/event-store.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { applySync, type SyncEncryption, type SyncStores, syncPosition } from "./sync-apply.ts";

const ROOM = "!room:x";
const KIM = "@kim:x";

let stores: SyncStores;
let steps: Changes[];
let order: string[];

beforeEach(() => {
  const database = new Database(":memory:", SESSION_TABLES);
  stores = {
    userId: KIM,
    database,
    rooms: new RoomStore(database),
    events: new EventStore(database, new Vault(new Uint8Array(32))),
    changes: new ChangeFeed(),
  };
  steps = [];
  order = [];
  // What derives runs inside the step, and an error there undoes the step; what follows runs once
  // the step is written. The cases below rely on this difference.
  stores.changes.derive(() => order.push("derive"));
  stores.changes.follow((step) => {
    order.push("follow");
    steps.push(step);
  });
});

const encryption: SyncEncryption = {
  // It lets the event loop go round once before it notes itself, so "keys" would come too late in
  // the order if nobody waited for it.
  takeKeys: async () => {
    await new Promise(setImmediate);
    order.push("keys");
  },
  decrypt: async (_, event) => {
    order.push("decrypt");
    return { type: "m.room.message", content: { body: `clear ${event.event_id}` } };
  },
  afterSync: () => void order.push("after"),
};

let number = 0;
/**
 * An empty key is a key: only without one does the event lack `state_key` and count as a message.
 */
const event = (type: string, content: object, key?: string): MatrixEvent => {
  number += 1;
  return {
    event_id: `$${number}`,
    type,
    sender: "@ada:x",
    origin_server_ts: number,
    content: content as MatrixEvent["content"],
    ...(key === undefined ? {} : { state_key: key }),
  };
};
const member = (who: string, membership: string) => event("m.room.member", { membership }, who);

const take = (position: string, rooms: SyncAnswer["rooms"]): Promise<void> =>
  applySync({ next_batch: position, ...(rooms ? { rooms } : {}) }, syncPosition(stores.rooms), stores, encryption);
const joined = (room: JoinedRoomSync): SyncAnswer["rooms"] => ({ join: { [ROOM]: room } });

test("the keys are taken before anything is written, and the encryption goes on before others hear of it", async () => {
  await take("1", joined({ timeline: { events: [event("m.room.encrypted", {})] } }));
  expect(order).toEqual(["keys", "decrypt", "derive", "after", "follow"]);
  // There was no earlier position, so what the answer brings is history and isn't expected to
  // count as live.
  expect(steps[0]?.rooms.get(ROOM)?.events[0]).toMatchObject({ clear: { type: "m.room.message" }, live: false });
});

test("a large account tells its rules and lists before its rooms, which are judged by them", async () => {
  const join = Object.fromEntries(Array.from({ length: 150 }, (_, index) => [`!${index}:x`, {}]));
  const account_data = { events: [{ type: "m.push_rules", content: {} }] };
  // 150 rooms come in steps of 100 and 50. The push rules must be in the first, since the rooms of
  // both are judged by them.
  await applySync({ next_batch: "1", rooms: { join }, account_data }, undefined, stores, encryption);
  expect(steps.map((step) => [step.accountData, step.rooms.size])).toEqual([
    [["m.push_rules"], 100],
    [[], 50],
  ]);
});

test("an answer is taken whole or not at all", async () => {
  await take("1", joined({}));
  // Fails within the step, after the answer's events have been handed to the stores, so events and
  // position have to be undone together.
  const stop = stores.changes.derive(() => {
    throw new Error("no room on the disk");
  });
  const answer = joined({ timeline: { events: [event("m.room.message", { body: "once" })] } });
  await expect(take("2", answer)).rejects.toThrow("no room on the disk");
  expect(syncPosition(stores.rooms)).toBe("1");
  stop();
  await take("2", answer);
  expect(syncPosition(stores.rooms)).toBe("2");
  const live = stores.events.live(1);
  // The same answer is taken a second time. Two ids here would mean that the failed attempt had
  // left its event behind.
  expect(stores.events.idsBetween(1, live?.segment ?? 0, undefined, undefined)).toHaveLength(1);
});

test("while nothing happens nothing is written", async () => {
  await take("1", joined({}));
  // SQLite counts the rows changed since the connection was opened, so even a write that alters no
  // value would show.
  const written = () => stores.database.get("SELECT total_changes() AS changes");
  const before = written();
  // These 98 answers name no room, so even their positions are not stored. Going on from "1" later
  // would miss nothing.
  for (let number = 2; number < 100; number += 1) await take(`${number}`, { join: {} });
  expect([written(), syncPosition(stores.rooms)]).toEqual([before, "1"]);
  // A room that is named, even with nothing to tell, is enough to have the position written.
  await take("100", joined({}));
  expect(syncPosition(stores.rooms)).toBe("100");
});

test("the first answer of a large account comes in parts, the position with the last of them", async () => {
  const rooms = Object.fromEntries(Array.from({ length: 250 }, (_, index) => [`!${index}:x`, {}]));
  const positions: (string | undefined)[] = [];
  stores.changes.follow(() => positions.push(syncPosition(stores.rooms)));
  await take("1", { join: rooms });
  // The 250 rooms come as 100, 100 and 50. Were the position stored earlier, a stop halfway would
  // lose the remaining rooms, as the next sync would go on behind them.
  expect(positions).toEqual([undefined, undefined, "1"]);
  expect(stores.rooms.rooms("join")).toHaveLength(250);
});

test("what an invitation told, and what an earlier stay left, is forgotten when the room is joined", async () => {
  const name = (text: string) => event("m.room.name", { name: text }, "") as MatrixEvent & { state_key: string };
  await take("1", { invite: { [ROOM]: { invite_state: { events: [name("from the invitation")] } } } });
  expect(stores.rooms.room(ROOM)?.membership).toBe("invite");
  await take("2", joined({ state: { events: [member(KIM, "join"), member("@ada:x", "join")] } }));
  // The name came only with the invitation. The joined room's state doesn't repeat it, so it must
  // not outlive the invitation.
  expect(stores.rooms.stateContent(1, "m.room.name")).toEqual({});

  // A ban arrives in the same part of the answer as a leave, so the membership has to come from
  // the reader's own member event.
  await take("3", { leave: { [ROOM]: { timeline: { events: [member(KIM, "ban")] } } } });
  expect(stores.rooms.room(ROOM)?.membership).toBe("ban");
  await take("4", joined({ state: { events: [member(KIM, "join")] } }));
  // Ada was a member during the earlier stay and isn't named in the new one, so she must not be
  // listed.
  expect(stores.rooms.members(1, "join").map(({ userId }) => userId)).toEqual([KIM]);
  await take("5", { leave: { [ROOM]: { timeline: { events: [member(KIM, "leave")] } } } });
  expect(stores.rooms.room(ROOM)?.membership).toBe("leave");
});

test("of changes made at the same time none brings back what another has replaced", async () => {
  // `replaces_state` links each topic to the one before it: third to second, second to first.
  const topic = (text: string, replaced?: MatrixEvent): MatrixEvent => ({
    ...event("m.room.topic", { topic: text }, ""),
    ...(replaced ? { unsigned: { replaces_state: replaced.event_id } } : {}),
  });
  const first = topic("first");
  const second = topic("second", first);
  const third = topic("third", second);
  await take("1", joined({ timeline: { events: [first] } }));
  await take("2", joined({ timeline: { events: [second, third] } }));
  const name = event("m.room.name", { name: "harbour" }, "");
  const now = () => stores.rooms.stateContent(stores.rooms.ensure(ROOM), "m.room.topic").topic;
  // The state block names a topic that has already been replaced. For `second` one link back from
  // the present one tells so, for `first` it takes two.
  for (const before of [second, first]) {
    await take("3", joined({ state: { events: [before] }, timeline: { events: [name] } }));
    expect(now()).toBe("third");
  }
  // After a gap the links may be missing, so what the state block says holds, though it names
  // nothing that it replaced.
  await take("4", joined({ state: { events: [topic("behind a gap")] }, timeline: { events: [name], limited: true } }));
  expect(now()).toBe("behind a gap");
});

test("after a gap the member list is no longer taken for whole", async () => {
  await take("1", joined({ state: { events: [member(KIM, "join")] } }));
  // Marks the list as whole directly, which spares the case from loading all members.
  stores.database.run("UPDATE room SET whole_members = 1");
  await take("2", joined({ timeline: { events: [event("m.room.message", {})] } }));
  expect(stores.rooms.room(ROOM)?.wholeMembers).toBe(true);
  await take("3", joined({ timeline: { events: [event("m.room.message", {})], limited: true, prev_batch: "p" } }));
  expect(stores.rooms.room(ROOM)?.wholeMembers).toBe(false);
  expect(steps.at(-1)?.rooms.get(ROOM)).toMatchObject({ gap: true });
});

// Though the timeline is limited, it begins with the room's creation. Whoever made the room and
// never left has seen everybody come; after a time away, or in a room that somebody else made,
// others may have come unseen.
test.each<[whose: string, maker: string, memberships: readonly string[], isWhole: boolean]>([
  ["their own, where they have been since", KIM, ["join"], true],
  ["their own, where they were away for a while", KIM, ["join", "leave", "join"], false],
  ["somebody else's", "@ada:x", ["join"], false],
])("the reader knows all members of a room from its beginning on: %s", async (_, maker, memberships, isWhole) => {
  const made = { ...event("m.room.create", {}, ""), sender: maker };
  const events = [made, ...memberships.map((membership) => member(KIM, membership))];
  await take("1", joined({ timeline: { events, limited: true } }));
  expect(stores.rooms.room(ROOM)?.wholeMembers).toBe(isWhole);
});

// "constructor" is a name that plain objects inherit. A table of kept fields looked up by type
// would find a function there unless it minds only its own entries.
test.each(["m.room.topic", "constructor"])(
  "a redacted state event of the type %s says nothing any more",
  async (type) => {
    const topic = event(type, { topic: "secret plans" }, "");
    await take("1", joined({ state: { events: [member(KIM, "join")] }, timeline: { events: [topic] } }));
    const redaction = { ...event("m.room.redaction", {}), redacts: topic.event_id };
    await take("2", joined({ timeline: { events: [redaction] } }));
    expect(stores.rooms.stateContent(1, type)).toEqual({});
    // The step has to name both the event, for the timeline, and the state, for those who show the
    // topic.
    expect(steps.at(-1)?.rooms.get(ROOM)).toMatchObject({
      changedEvents: [topic.event_id],
      state: [{ type, state_key: "" }],
    });
  },
);

test("a state event that was replaced before it was redacted leaves the present one alone", async () => {
  const [first, second] = ["first", "second"].map((topic) => event("m.room.topic", { topic }, ""));
  await take("1", joined({ timeline: { events: [first, second] as MatrixEvent[] } }));
  // Redacts the older topic, which is still in the history but no longer the room's state.
  const redaction = { ...event("m.room.redaction", {}), redacts: first?.event_id ?? "" };
  await take("2", joined({ timeline: { events: [redaction] } }));
  expect(stores.rooms.stateContent(1, "m.room.topic")).toEqual({ topic: "second" });
});

const MEGOLM = { algorithm: "m.megolm.v1.aes-sha2" };
// A usable algorithm stays, whatever comes after it, and may still take the place of an unusable
// one. Settings without an algorithm are kept as {}, so the room isn't taken for one without
// encryption.
test.each([
  [[MEGOLM, {}, { algorithm: "m.none" }], MEGOLM],
  [[{ algorithm: "m.none" }, MEGOLM, {}], MEGOLM],
  [[{}], {}],
])("a room whose settings were %j in turn is encrypted for good, as %j", async (settings, expected) => {
  const [first, ...later] = settings.map((content) => event("m.room.encryption", content, ""));
  // The first setting comes as state and the later ones in the timeline, so both ways into the
  // store are covered.
  await take("1", joined({ state: { events: first ? [first] : [] } }));
  await take("2", joined({ timeline: { events: later } }));
  expect(stores.rooms.room(ROOM)?.encryption).toEqual(expected);
});

test("an account that is told anew keeps its histories, and loses the rooms that it is no longer in", async () => {
  const said = Array.from({ length: 8 }, (_, index) => event("m.room.message", { body: `${index}` }));
  // Reads the live segment only. Messages that had ended up in a segment of their own would be
  // missing.
  const bodies = (room: number) =>
    stores.events
      .idsBetween(room, stores.events.live(room)?.segment ?? 0, undefined, undefined)
      .map((id) => stores.events.byId(id)?.event.content.body);
  const own = { events: [member(KIM, "join")] };
  const all = { "!a:x": {}, "!b:x": {}, "!left:x": {} };
  const told = (from: number, to: number): JoinedRoomSync => ({
    state: own,
    timeline: { events: said.slice(from, to), limited: true, prev_batch: `before ${from}` },
  });
  await take("1", { join: { ...all, "!a:x": told(0, 4) } });
  stores.database.run("UPDATE room SET whole_members = 1");
  // No position is given, so everything is told anew. Room a gets messages 2 to 5 and already has
  // 0 to 3; the shared 2 and 3 join the two pieces, though the timeline is limited. Room b gets 6
  // and 7 and has nothing they could join, which leaves a gap. The third room isn't named and has
  // to go.
  const anew = { next_batch: "9", rooms: { join: { "!a:x": told(2, 6), "!b:x": told(6, 8) } } };
  await applySync(anew, undefined, stores, encryption);

  expect(bodies(1)).toEqual(["0", "1", "2", "3", "4", "5"]);
  expect(stores.rooms.rooms("join").map(({ roomId, wholeMembers }) => [roomId, wholeMembers])).toEqual([
    ["!a:x", false],
    ["!b:x", false],
  ]);
  // The room that was dropped is in the step as well, so that lists which still show it hear of
  // its end.
  expect([...(steps.at(-1)?.rooms.values() ?? [])].map(({ roomId, gap }) => [roomId, gap])).toEqual([
    ["!a:x", false],
    ["!b:x", true],
    ["!left:x", false],
  ]);
});
