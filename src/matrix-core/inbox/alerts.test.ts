/*
 * Checks which arriving messages and invitations followAlerts() tells the reader, and in what
 * words. followed() sets up a room without a homeserver and collects the alerts in an array; a
 * test then writes receipts, rules or memberships and hands events to room.take(). Alerts are
 * compared right after the step that causes them, with no waiting, so they have to be told within
 * it. What goes into one take() is one step, which matters because a room gets at most one alert
 * per step.
 */
import { expect, test } from "vitest";
import type { Alert } from "../../shared/core-host-messages.ts";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { watchAttention } from "../attention/room-attention.ts";
import { openRoomBook } from "../rooms/room-book.ts";
import { changesOf } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import { takeOwnStep } from "../sync/own-step.ts";
import { writeInvitation } from "../sync/sync-apply.ts";
import { followAlerts } from "./alerts.ts";

const KIM = "@kim:test";

/**
 * What arrange writes is in place before anything starts to follow the context, so rules and rooms
 * are there from the beginning and bring no alerts of their own.
 */
function followed(arrange?: (context: SessionContext, room: { readonly roomId: string }) => void) {
  const room = offlineRoom();
  const { context } = room;
  arrange?.(context, room);
  const attention = watchAttention(context);
  const alerts: Alert[] = [];
  const rules = { isIgnored: (userId: string) => userId === "@cleo:test", isQuiet: () => false };
  followAlerts(context, openRoomBook(context, attention), attention, rules, (alert) => void alerts.push(alert));
  return { room, context, alerts };
}

const IN_THREAD = { "m.relates_to": { rel_type: "m.thread", event_id: "$root" } };

// The third column is the thread of the reader's receipt for the message: undefined writes no
// receipt, "" is one that names no thread, "main" covers what lies outside threads, and "$root"
// covers that thread.
test.each([
  ["is news until the reader has seen it", {}, undefined, 1],
  ["read on another device is none", {}, "", 0],
  ["read there among the room's own messages is none", {}, "main", 0],
  ["in a thread is news to who read the room alone", IN_THREAD, "main", 1],
  ["in a thread that was read is none", IN_THREAD, "$root", 0],
])("a message %s", async (_, relation, readThread, told) => {
  const { room, context, alerts } = followed();
  const content = { "m.mentions": { user_ids: [KIM] }, ...relation };
  const event = said("look, Kim", { origin_server_ts: Date.now(), content });
  const earlier = said("hello", { origin_server_ts: Date.now() });
  // Written straight into the table and before the events are taken, as when the receipt is
  // already known by the time the message arrives.
  const read = (userId: string, type: string, thread: string, { event_id }: typeof event): void => {
    const values = [room.room, userId, type, thread, event_id, 0];
    context.database.run("INSERT INTO receipt VALUES (?, ?, ?, ?, ?, ?)", ...values);
  };
  // Neither what others have read counts, nor what the reader read before.
  read("@ada:test", "m.read", "", event);
  read(KIM, "m.read.private", "", earlier);
  if (readThread !== undefined) read(KIM, "m.read", readThread, event);
  // A step of its own. The count below covers both steps, so "hello" must bring no alert.
  room.take({ event: earlier });
  room.take({ event });
  expect(alerts).toHaveLength(told);
  await room.close();
});

// In the first step "Kim, now!" replaces "Kim, come!" as the newer mention, and "lol" can't
// replace it, being none. The second step has no mention, so its newest message "b" is told,
// without the mark.
test("a mention is told also where others have said more since", async () => {
  const all = { rule_id: "all", enabled: true, conditions: [], actions: ["notify"] };
  const calls = { ...all, pattern: "kim", actions: ["notify", { set_tweak: "highlight" }] };
  const { room, alerts } = followed(({ rooms }) =>
    rooms.setAccountData(0, "m.push_rules", { global: { content: [calls], underride: [all] } }),
  );
  const now = { origin_server_ts: Date.now() };
  const events = ["hello", "Kim, come!", "Kim, now!", "lol"].map((body) => ({ event: said(body, now) }));
  room.take(...events);
  room.take(...["a", "b"].map((body) => ({ event: said(body, now) })));
  expect(alerts.map(({ body, isMention }) => [body, isMention])).toEqual([
    ["Kim, now!", true],
    ["b", undefined],
  ]);
  await room.close();
});

test("a message names the space that lists its room", async () => {
  const { room, alerts } = followed(({ database, rooms }, { roomId }) => {
    // The space needs a joined membership, its type in the create event, and a child event whose
    // state key is the id of the listed room.
    const club = rooms.ensure("!club:test");
    database.run("UPDATE room SET membership = 'join' WHERE number = ?", club);
    const event = { event_id: "$club", sender: "@ada:test", origin_server_ts: 0, state_key: "" };
    rooms.setState(club, { ...event, type: "m.room.create", content: { type: "m.space" } });
    rooms.setState(club, { ...event, type: "m.space.child", state_key: roomId, content: { via: ["test"] } });
  });
  const content = { "m.mentions": { user_ids: [KIM] } };
  room.take({ event: said("look, Kim", { origin_server_ts: Date.now(), content }) });
  expect(alerts).toMatchObject([{ roomId: room.roomId, spaceId: "!club:test" }]);
  await room.close();
});

/**
 * Three hours are 10,800,000 ms, well past the 900,000 ms within which a message is news.
 */
const HOURS_AGO = Date.now() - 3 * 3_600_000;

// In the second row the age of 9 ms that the homeserver tells is used instead of the timestamp, so
// the same old timestamp passes as news.
test.each([
  ["sent hours ago is none", { origin_server_ts: HOURS_AGO }, 0],
  [
    "that is new to the homeserver is news, whatever the clocks say",
    { origin_server_ts: HOURS_AGO, unsigned: { age: 9 } },
    1,
  ],
  ["of somebody who is ignored is none", { sender: "@cleo:test" }, 0],
  ["that the reader wrote on another device is none", { sender: KIM }, 0],
])("a message %s", async (_, more, told) => {
  const { room, alerts } = followed();
  const content = { "m.mentions": { user_ids: [KIM] } };
  room.take({ event: said("look, Kim", { origin_server_ts: Date.now(), ...more, content }) });
  expect(alerts).toHaveLength(told);
  await room.close();
});

test("a message from a room that the reader was put out of meanwhile is no news", async () => {
  const { room, context, alerts } = followed();
  // The membership changes after the following has begun and before the message is taken. The
  // alert is dropped when it is built, as the room is no longer one with the membership "join".
  context.database.run("UPDATE room SET membership = 'leave' WHERE number = ?", room.room);
  room.take({
    event: said("look, Kim", { origin_server_ts: Date.now(), content: { "m.mentions": { user_ids: [KIM] } } }),
  });
  expect(alerts).toEqual([]);
  await room.close();
});

// Without prev_content the join is an arrival, and "before" in the same step is history. With an
// earlier "join" the reader was there all along, so "before" is told in the first step and "after"
// in the second.
test.each([
  ["is none of what was said before", {}, ["after"]],
  ["that only brings a new name is no arrival", { prev_content: { membership: "join" } }, ["before", "after"]],
])("a join of the reader's %s", async (_, unsigned, told) => {
  const { room, alerts } = followed();
  const now = { origin_server_ts: Date.now() };
  const more = { ...now, content: { "m.mentions": { user_ids: [KIM] } } };
  const join = {
    event_id: "$join",
    type: "m.room.member",
    sender: KIM,
    state_key: KIM,
    content: { membership: "join" },
  };
  // Of each room the newest is told.
  room.take({ event: said("before", more) }, { event: { ...join, ...now, unsigned } });
  room.take({ event: said("after", more) });
  expect(alerts.map((alert) => alert.body)).toEqual(told);
  await room.close();
});

// The room has no name and goes by that of its inviter, so the text says "a room" rather than
// naming the person twice.
test.each([
  ["is news", false, ["Invited you to a room"]],
  ["that an account is filled with is none", true, []],
])("an invitation %s", async (_, initial, bodies) => {
  const { room, context, alerts } = followed();
  const member = { type: "m.room.member", sender: "@ada:test" };
  const state = [
    { ...member, state_key: KIM, content: { membership: "invite" } },
    { ...member, state_key: "@ada:test", content: { membership: "join" } },
  ];
  // Setting initial on the step's changes marks it as the first filling of an account, during
  // which followAlerts() tells no invitations.
  takeOwnStep(context, () => ({ ...changesOf(writeInvitation("!club:test", "invite", state, context)), initial }));
  expect(alerts.map((alert) => alert.body)).toEqual(bodies);
  await room.close();
});
