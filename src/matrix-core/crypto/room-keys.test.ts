/*
 * Checks when a room's key is handed out anew, and when a message is encrypted with the key that
 * is there already. Before each test a room with 30 devices is opened, its `shareRoomKey` is
 * wrapped so that calls are counted, and one message is written, so that a key is in use from the
 * start. The tests then change something through a sync, a sync's answer or the clock, write
 * again, and compare the count or the session id. The last one hands keys from one opened room to
 * another, so that a message that was locked there opens.
 */
import { KeysQueryRequest } from "@matrix-org/matrix-sdk-crypto-wasm";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { openEncryptedRoom } from "../../testing/encrypted-room.ts";
import type { Content } from "../matrix-event.ts";
import type { SyncAnswer } from "../session/answers.ts";
import { changesOf, roomChange } from "../session/changes.ts";

const DAY_MS = 24 * 3_600_000;

/** A well-formed message between two devices: a ratchet key, the first place under it, 16 bytes of text and their proof. */
const OF_NO_SESSION = Buffer.from(`030a20${"09".repeat(32)}10002210${"01".repeat(24)}`, "hex").toString("base64url");

let room: Awaited<ReturnType<typeof openEncryptedRoom>>;
/**
 * It runs on from test to test and is not set back, so a reader has to compare it with an earlier
 * value.
 */
let looks = 0;
beforeEach(async () => {
  // `performance.now` and the timers stay real, so moving `Date` ages keys without ending the
  // waits that are measured by `performance.now`.
  vi.useFakeTimers({ toFake: ["Date"] });
  room = await openEncryptedRoom({ devices: 30, settings: { rotation_period_msgs: 20 } });
  const { olmMachine } = await room.link.crypto();
  const share = olmMachine.shareRoomKey.bind(olmMachine);
  olmMachine.shareRoomKey = (...given) => {
    looks += 1;
    return share(...given);
  };
  await write();
});
afterEach(async () => {
  vi.useRealTimers();
  await room.close();
});

/** Gives whether the room's devices were looked at for one more message, and the key that it was written with. */
async function write(): Promise<{ readonly looked: boolean; readonly session: unknown }> {
  // One message may take several passes, and so several looks: what counts is that the number
  // grew, not by how much.
  const before = looks;
  const { content } = await room.link.encrypt(room.roomId, "m.room.message", { body: "hello" });
  return { looked: looks > before, session: content.session_id };
}

/** A sync brings somebody's membership, or a gap. */
function hear(userId: string, content: Content, isLimited = false): void {
  const { roomId } = room;
  const { database, rooms, changes } = room.context;
  const number = rooms.ensure(roomId);
  const state = [{ type: "m.room.member", state_key: userId }];
  const step = changesOf(roomChange({ room: number, roomId, state }));
  // The membership has to be in the store before the step is given back: whoever follows the
  // changes compares the stored membership with the people who have the key.
  changes.step(database, () => {
    rooms.setState(number, { type: "m.room.member", state_key: userId, sender: userId, origin_server_ts: 1, content });
    // With this, even a membership that is the same as before puts the key's reach in doubt.
    if (isLimited) database.run("UPDATE room SET whole_members = 0 WHERE number = ?", number);
    return step;
  });
  room.link.afterSync(step);
}
const answer = (brought: Partial<SyncAnswer>) => room.link.takeKeys({ next_batch: "next", ...brought }, false);

test.each<[what: string, happens: (person: string) => unknown, isLookedAt: boolean]>([
  ["nothing happens", () => undefined, false],
  ["somebody changes their name", (person) => hear(person, { membership: "join", displayname: "Ada" }), false],
  ["somebody comes", () => hear("@new:talvero.test", { membership: "join" }), true],
  ["somebody goes", (person) => hear(person, { membership: "leave" }), true],
  ["a gap may hide who came and went", (person) => hear(person, { membership: "join" }, true), true],
  ["somebody has another device", (person) => answer({ device_lists: { changed: [person] } }), true],
  ["somebody elsewhere has one", () => answer({ device_lists: { changed: ["@far:talvero.test"] } }), false],
  [
    "what somebody sends can't be opened",
    async (sender) => {
      const { curve25519 } = (await room.link.crypto()).olmMachine.identityKeys;
      // The ciphertext stands under this device's own key, so the device tries to open it. Type 1
      // is an ordinary Olm message, which can't begin a session as a pre-key message can.
      const ciphertext = { [curve25519.toBase64()]: { type: 1, body: OF_NO_SESSION } };
      const content = { algorithm: "m.olm.v1.curve25519-aes-sha2", sender_key: "A".repeat(43), ciphertext };
      return answer({ to_device: { events: [{ type: "m.room.encrypted", sender, content }] } });
    },
    true,
  ],
  ["a device may be reached that could not", () => vi.setSystemTime(Date.now() + DAY_MS / 24), true],
])(
  "the devices that a message is for are looked at anew only where they may be others: %s",
  async (_, happens, isLookedAt) => {
    // The message written before the test left a reach that still holds. This makes sure that a
    // look further on comes from what happens in between.
    expect((await write()).looked).toBe(false);
    await happens(room.people[0] ?? "");
    expect((await write()).looked).toBe(isLookedAt);
    // The look before has set up a new reach, so one event costs one look and not one for each
    // later message.
    expect((await write()).looked).toBe(false);
  },
);

test("a newcomer has the key as somebody begins to write, and their message waits for nothing", async () => {
  hear("@new:talvero.test", { membership: "join" });
  // Hands the key out with an empty message that is sent nowhere, so that the real one finds a
  // reach that holds.
  await room.link.prepare(room.roomId);
  expect((await write()).looked).toBe(false);
});

test("a message waits for one try to hand its key out early, however long its writer goes on typing", async () => {
  const { olmMachine } = await room.link.crypto();
  const { promise, reject } = Promise.withResolvers<never>();
  const share = vi.spyOn(olmMachine, "shareRoomKey").mockReturnValue(promise);
  hear("@new:talvero.test", { membership: "join" });
  const first = room.link.prepare(room.roomId);
  await vi.waitFor(() => expect(share).toHaveBeenCalled());
  // A minute is past the 5 seconds for which an early question holds. So the second `prepare` can
  // be held back just by the first being under way.
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 60_000);
  onTestFinished(() => clock.mockRestore());
  const second = room.link.prepare(room.roomId);
  reject(new Error("it can't be handed out"));
  // Neither may fail because the key could not be handed out, or this would throw.
  await Promise.all([first, second]);
  expect(share).toHaveBeenCalledTimes(1);
});

test("a key that is good for one message alone waits for that message", async () => {
  const strict = await openEncryptedRoom({ devices: 10, settings: { rotation_period_msgs: 1 } });
  onTestFinished(strict.close);
  const share = vi.spyOn((await strict.link.crypto()).olmMachine, "shareRoomKey");
  // The empty message would use up the one place under the key, so `prepare` must leave the
  // handing out to `encrypt`.
  await strict.link.prepare(strict.roomId);
  expect(share).not.toHaveBeenCalled();
});

test("no key is used more often or for longer than its room allows, nor one that was thrown away", async () => {
  const uses = new Map<unknown, number>();
  let next = await write();
  for (let message = 0; message < 50; message += 1) {
    uses.set(next.session, (uses.get(next.session) ?? 0) + 1);
    next = await write();
  }
  // The message written before the test took the first place under the first key without being
  // counted here. The 50 that are counted fall on three keys as 19, 20 and 11.
  expect(uses.size).toBe(3);
  expect(Math.max(...uses.values())).toBe(20);
  // The last look at the devices was just before the key's time was over.
  vi.setSystemTime(Date.now() + 7 * DAY_MS - 60_000);
  // The reach ends five minutes before the key does, so this message is looked at again, yet the
  // key has a minute left and stays. Two minutes later it is a minute over its seven days.
  expect((await write()).session).toBe(next.session);
  vi.setSystemTime(Date.now() + 120_000);
  const last = await write();
  expect(last.session).not.toBe(next.session);
  // Somebody who came and went at once: the key is thrown away while the next message is written.
  hear("@guest:talvero.test", { membership: "leave" });
  // The guest was never among the people who have the key, so the reach is not in doubt through
  // them. The key is thrown away without anybody waiting for it, so which key this message gets is
  // left open.
  await write();
  expect((await write()).session).not.toBe(last.session);
});

test.each([false, true])(
  "everybody's devices are asked for anew where nobody named those that changed: %s",
  async (whole) => {
    const { olmMachine } = await room.link.crypto();
    await room.link.takeKeys({ next_batch: "next" }, whole);
    // Other requests may be waiting too, so just the questions for devices are counted.
    const waiting = (await olmMachine.outgoingRequests()).filter((request) => request instanceof KeysQueryRequest);
    expect(waiting.length > 0).toBe(whole);
  },
);

test("a clock that is set back, or a sleep while a key is handed out, costs another key and not the process", async () => {
  const first = await write();
  vi.setSystemTime(Date.now() - DAY_MS);
  const second = await write();
  expect(second.session).not.toBe(first.session);
  const { olmMachine } = await room.link.crypto();
  // It can be called without its machine, as the wrapper from the setup holds a bound original.
  const share = olmMachine.shareRoomKey;
  olmMachine.shareRoomKey = async (...given) => {
    const requests = await share(...given);
    vi.setSystemTime(Date.now() + 8 * DAY_MS);
    return requests;
  };
  // An hour ends the reach of five minutes. Without it the next message would use the key at hand
  // and never come to `shareRoomKey`.
  vi.setSystemTime(Date.now() + DAY_MS / 24);
  // The clock leaps eight days between the start and the moment the library asks for the content,
  // which is more than the five minutes allowed, so the content is refused before the key is used.
  await expect(write()).rejects.toThrow("may be over");
  olmMachine.shareRoomKey = share;
  expect((await write()).session).not.toBe(second.session);
});

test("a message whose key comes later is opened then", async () => {
  const reader = await openEncryptedRoom();
  onTestFinished(reader.close);
  const content = (await room.link.encrypt(room.roomId, "m.room.message", { body: "hello" })).content;
  const event = { event_id: "$1", type: "m.room.encrypted", sender: "@kim:talvero.test", origin_server_ts: 1, content };
  const clear = await reader.link.decrypt(room.roomId, event);
  expect(clear).toEqual({ locked: "keys" });
  const { events, rooms } = reader.context;
  // The event is stored while it is still locked, so that there is something to open once the keys
  // come.
  events.appendLive(rooms.ensure(room.roomId), [{ event, clear }], undefined);
  const keys = await (await room.link.crypto()).olmMachine.exportRoomKeys(() => true);
  await (await reader.link.crypto()).olmMachine.importExportedRoomKeys(keys, () => undefined);
  // Nobody asks for the message again after the import: the stored event has to change by itself,
  // some time later.
  await vi.waitFor(() => expect(events.byId("$1")?.event.content).toMatchObject({ body: "hello" }));
});
