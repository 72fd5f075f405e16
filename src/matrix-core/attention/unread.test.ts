/*
 * Drives the unread counts from end to end: events are taken into an offline room, watchAttention
 * judges them as they come, and the tests read what then waits for the reader. Some tests look at
 * the rows of the mention table or at hasReceipt instead of the counts. Attention has to be
 * watching before the events are taken, since it notes them within the step that brings them.
 * Receipts and member state are partly written straight into the store, to put the reader at a
 * chosen place. Tests that depend on push rules share the setup of ruledRoom.
 */
import { expect, onTestFinished, test } from "vitest";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { followRows } from "../../testing/open-messages.ts";
import type { MatrixEvent } from "../matrix-event.ts";
import { latestLines } from "../rooms/latest-line.ts";
import { changesOf, roomChange } from "../session/changes.ts";
import { takeOwnAccountData, takeOwnStep } from "../sync/own-step.ts";
import { newTransactionId } from "../transaction-id.ts";
import { watchAttention } from "./room-attention.ts";
import { hasReceipt } from "./unread.ts";

const READERS = { "m.mentions": { user_ids: ["@kim:test"] } };

test.each(["opens the thread", "is led to the reply", "marks the room as read"])(
  "a reply stays new, and its mention counted, while its reader reads on in the room, until they %s",
  async (step) => {
    const room = offlineRoom();
    const { roomId, context } = room;
    const attention = watchAttention(context);
    // Times a minute ahead lie after the reader's sign-in on this device. For replies from before
    // it the room's own receipt counts too, so with earlier times reading the room could already
    // make the reply read.
    const soon = Date.now() + 60_000;
    const root = said("root", { origin_server_ts: soon });
    const thread = { "m.relates_to": { rel_type: "m.thread", event_id: root.event_id } };
    const reply = said("Kim?", { origin_server_ts: soon + 1, content: { ...thread, ...READERS } });
    // Stands behind the reply in time and ends the room's own rows, so the reader reads past the
    // reply without having been shown it.
    const later = said("later", { origin_server_ts: soon + 2 });
    const chat = await room.open();
    room.take({ event: root }, { event: reply }, { event: later });
    await chat.reach((rows) => rows.at(-1)?.body === "later");
    // Pairs the thread's mark on its root row with the room's count of mentions: [true, 1] while
    // the reply is new, [false, 0] once it is read. Both have to change together.
    const unread = () => {
      const stored = context.rooms.room(roomId);
      return [chat.find("root").thread?.hasUnread, stored && attention.unreadOf(stored).mentions];
    };
    // Reads the room up to "later". That tells nothing of the thread, so the mention has to
    // outlast it.
    chat.seen();
    await expect.poll(unread).toEqual([true, 1]);

    // Each way has to reach the reply itself: by its thread, by opening the room at it, or by
    // marking the whole room. A failure of the last is swallowed, because only the counts polled
    // below matter here.
    if (step === "opens the thread") {
      const replies = followRows(await room.openThread(roomId, root.event_id));
      await replies.reach((rows) => rows.at(-1)?.body === "Kim?");
      replies.seen();
    } else if (step === "is led to the reply") await room.open(reply.event_id);
    else room.markRead(roomId).catch(() => undefined);
    await expect.poll(unread).toEqual([false, 0]);
    attention.close();
    await room.close();
  },
);

test("a message that an edit makes speak of somebody else waits for its reader no longer", async () => {
  const room = offlineRoom();
  const { roomId, room: number, context } = room;
  const attention = watchAttention(context);
  const own = said("mine", { sender: context.userId });
  const call = said("Kim, look", { content: READERS });
  const answer = said("look", {
    content: { ...READERS, "m.relates_to": { "m.in_reply_to": { event_id: own.event_id } } },
  });
  // Builds an edit as clients send it: the full list of mentions stands in the new content, while
  // the list beside the text stays empty, as nobody is newly named. Whoever looked only at the
  // outer list would take each such edit for one that drops the reader.
  const edited = (eventId: string, mentions: object) => {
    const next = { msgtype: "m.text", body: "see", "m.mentions": mentions };
    const content = { ...next, "m.mentions": {}, "m.new_content": next };
    return said("* see", { content: { ...content, "m.relates_to": { rel_type: "m.replace", event_id: eventId } } });
  };
  const waiting = () =>
    context.database.all<{ event_id: string }>("SELECT event_id FROM mention WHERE room = ?", number);
  room.take({ event: own }, { event: call }, { event: answer });
  // An edit names those alone beside its text who weren't named before.
  room.take({ event: edited(call.event_id, READERS["m.mentions"]) }, { event: edited(answer.event_id, {}) });
  // Both still wait: the first edit names the reader again, and the second names nobody, but its
  // message answers one of the reader's own.
  expect(waiting()).toHaveLength(2);
  // Now the new content names somebody else, and the message is no answer to the reader, so its
  // row has to go from the table.
  room.take({ event: edited(call.event_id, { user_ids: ["@ben:test"] }) });
  expect(waiting()).toEqual([{ event_id: answer.event_id }]);
  const stored = context.events.byId(call.event_id);
  expect(stored && attention.isEditedOut(roomId, stored)).toBe(true);

  // The outer event keeps only the relation, as in an encrypted room; type, text and mentions have
  // to be taken from the clear event beside it.
  const sealed = (event: MatrixEvent) => ({
    event: { ...event, type: "m.room.encrypted", content: { "m.relates_to": event.content["m.relates_to"] } },
    clear: event,
  });
  const secret = said("Kim, look", { content: READERS });
  room.take(sealed(secret), sealed(edited(secret.event_id, { user_ids: ["@ben:test"] })));
  // This step brings no new event and only names the message as changed. Judging it again must not
  // bring its mention back, as its own content still names the reader and only the edit doesn't.
  takeOwnStep(context, () => changesOf(roomChange({ room: number, roomId, changedEvents: [secret.event_id] })));
  expect(waiting()).toEqual([{ event_id: answer.event_id }]);
  attention.close();
  await room.close();
});

/** The rules that a homeserver gives everybody, as far as they speak of messages. */
const RULES = {
  override: [
    {
      rule_id: ".m.rule.suppress_notices",
      conditions: [{ kind: "event_match", key: "content.msgtype", pattern: "m.notice" }],
      actions: [],
    },
    {
      rule_id: ".m.rule.is_user_mention",
      conditions: [{ kind: "event_property_contains", key: "content.m\\.mentions.user_ids", value: "@kim:test" }],
      actions: ["notify", { set_tweak: "highlight" }],
    },
  ],
  underride: [
    {
      rule_id: ".m.rule.message",
      conditions: [{ kind: "event_match", key: "type", pattern: "m.room.message" }],
      actions: ["notify"],
    },
  ],
};

/** A room in which the reader and two others are, with what waits for them there. */
function ruledRoom() {
  const room = offlineRoom();
  const { roomId, room: number, context } = room;
  // Whole kinds are replaced, not merged: whoever passes `override` has to spread RULES.override
  // into it, or the rules for notices and mentions are gone. Each call also drops what an earlier
  // one had added.
  const rule = (more: object = {}): void =>
    takeOwnAccountData(context, "m.push_rules", { global: { ...RULES, ...more } });
  context.database.run("UPDATE room SET joined_count = 3 WHERE number = ?", number);
  const attention = watchAttention(context);
  rule();
  const waiting = () => {
    const stored = context.rooms.room(roomId);
    const { isUnread = false, messages = 0, mentions = 0 } = (stored && attention.unreadOf(stored)) ?? {};
    return { isUnread, messages, mentions };
  };
  // Runs also when a test fails. Attention lets go of the room's changes before the room itself is
  // closed.
  onTestFinished(async () => {
    attention.close();
    await room.close();
  });
  // Collects the bodies of the events that notify, in their order, so that a test can tell what
  // was announced from what merely waits.
  const told: string[] = [];
  attention.follow((events) => told.push(...events.map(({ event }) => String(event.content.body))));
  return { ...room, rule, waiting, told };
}
const NOTHING = { isUnread: false, messages: 0, mentions: 0 };

test("only what the reader's rules let through waits for them, also where another client has changed these", () => {
  const { roomId, take, rule, waiting } = ruledRoom();
  const notice = said("the build is done", { content: { msgtype: "m.notice" } });
  take({ event: notice });
  expect(waiting()).toEqual(NOTHING);
  take({ event: said("hello") }, { event: notice }, { event: said("there?") });
  expect(waiting()).toEqual({ isUnread: true, messages: 2, mentions: 0 });
  // The sticker counts although RULES has no rule for its type, while a redaction is none of the
  // types in IS_MESSAGE: 2 becomes 3.
  take({ event: said("", { type: "m.sticker" }) }, { event: said("", { type: "m.room.redaction", redacts: "$gone" }) });
  expect(waiting()).toEqual({ isUnread: true, messages: 3, mentions: 0 });
  // A room rule without "notify" makes the mode "MentionsOnly". The three messages stay stored,
  // but unreadOf takes 0 for all but mentions.
  rule({ room: [{ rule_id: roomId, actions: [] }] });
  expect(waiting()).toEqual(NOTHING);
  take({ event: said("more") }, { event: said("Kim?", { content: READERS }) });
  expect(waiting()).toEqual({ isUnread: true, messages: 1, mentions: 1 });
  rule({ room: [{ rule_id: roomId, actions: ["notify"] }] });
  // "hello", "there?", the sticker, "more" and "Kim?" make five. "more" came while the room told
  // of mentions alone and counts again now; the notice stays silent, as it was a general rule that
  // silenced it.
  expect(waiting()).toEqual({ isUnread: true, messages: 5, mentions: 1 });
  // An override without "notify" mutes the room. That sets the mentions to 0 but not the number of
  // messages, which is why only the mentions are compared.
  rule({ override: [{ rule_id: roomId, actions: [] }, ...RULES.override] });
  expect(waiting()).toMatchObject({ mentions: 0 });
});

test("a reply waits for whoever takes part in its thread, until they have read it there", async () => {
  const { roomId, context, take, openThread, waiting, told } = ruledRoom();
  const soon = Date.now() + 60_000;
  const root = said("root", { origin_server_ts: soon });
  const reply = (body: string, more = {}) =>
    said(body, {
      origin_server_ts: soon + 1,
      content: { "m.relates_to": { rel_type: "m.thread", event_id: root.event_id } },
      ...more,
    });
  take({ event: root });
  // Puts the reader at the root, in the main timeline only, so that whatever waits from here on
  // comes from the thread.
  context.rooms.setReceipt(context.rooms.ensure(roomId), context.userId, {
    type: "m.read",
    thread: "main",
    eventId: root.event_id,
    time: soon,
  });
  take({ event: reply("among others") });
  expect(waiting()).toEqual(NOTHING);
  // Only "welcome" waits: the reader's own reply makes them take part, and "among others", which
  // came before it, isn't counted afterwards.
  take({ event: reply("I am in", { sender: context.userId }) }, { event: reply("welcome") });
  expect(waiting()).toEqual({ isUnread: true, messages: 1, mentions: 0 });
  expect(told).toEqual(["root", "welcome"]);
  const latest = latestLines(context);
  expect(latest(roomId)).toMatchObject({ preview: "welcome", threadRootId: root.event_id });
  const replies = followRows(await openThread(roomId, root.event_id));
  await replies.reach((rows) => rows.at(-1)?.body === "welcome");
  replies.seen();
  expect(waiting()).toEqual(NOTHING);
  // With the thread read, the room's line falls back from the reply to its own last message.
  expect(latest(roomId)?.preview).toBe("root");
});

test("thousands of unread messages are counted on, until their reader has read them", () => {
  const { room, roomId, context, take, waiting } = ruledRoom();
  // More than LONG_RUN, so the first count is remembered, and the next one looks only at what came
  // after it.
  const many = Array.from({ length: 5100 }, (_, index) => ({ event: said(`${index}`) }));
  take(...many);
  expect(waiting().messages).toBe(5100);
  take({ event: said("hello") }, { event: said("beep", { content: { msgtype: "m.notice" } }) });
  expect(waiting().messages).toBe(5101);
  // The eleventh message. Of 5102 stored ones 11 are then read and the notice is silent, which
  // leaves 5090. The new receipt also changes what the remembered count stood on, so it is counted
  // afresh.
  const { event_id: eventId = "", origin_server_ts: time = 0 } = many[10]?.event ?? {};
  const read = { type: "m.read", thread: "", eventId, time } as const;
  takeOwnStep(context, () => {
    context.rooms.setReceipt(room, context.userId, read);
    return changesOf(roomChange({ room, roomId, receipts: [context.userId] }));
  });
  expect(waiting().messages).toBe(5090);
});

test("what came while the reader's message went out, as after a sleep, waits for them", () => {
  const { context, take, waiting } = ruledRoom();
  const own = { sender: context.userId, unsigned: { transaction_id: newTransactionId(Date.now()) } };
  // The reader's own message comes last but moves no read position, since only receipts and
  // arrivals do. It isn't counted itself either, so 2 remain.
  take({ event: said("Where are you?") }, { event: said("We begin.") }, { event: said("On my way", own) });
  expect(waiting().messages).toBe(2);
});

test("a new name or picture of the reader's reads nothing in rooms that they have yet to open", () => {
  const { room, context, take, waiting } = ruledRoom();
  const soon = Date.now() + 60_000;
  // `before` and `replaced` link the member events into the chain that arrivalOf walks back: from
  // "$Kim L." over "$Kim" to "$kim", which followed an invite and so is the arrival. Were the last
  // rename taken for it, the greeting would count as read.
  const asMember = (name: string, time: number, before: string, replaced: string): void => {
    const event = said("", {
      event_id: `$${name}`,
      type: "m.room.member",
      sender: context.userId,
      state_key: context.userId,
      origin_server_ts: time,
      content: { membership: "join", displayname: name },
      unsigned: { prev_content: { membership: before }, replaces_state: replaced },
    });
    context.rooms.setState(room, event);
    take({ event });
  };
  asMember("kim", soon, "invite", "$invited");
  take({ event: said("Hi Kim, is this you?", { origin_server_ts: soon + 1 }) });
  asMember("Kim", soon + 2, "join", "$kim");
  asMember("Kim L.", soon + 3, "join", "$Kim");
  expect(waiting()).toEqual({ isUnread: true, messages: 1, mentions: 0 });
});

test("nothing that was written before waits for whoever comes back to a room, nor in its threads", () => {
  const { room, context, take, waiting } = ruledRoom();
  const seen = said("Bye for now");
  const relation = { "m.relates_to": { rel_type: "m.thread", event_id: seen.event_id } };
  const receipt = { type: "m.read", thread: "", eventId: seen.event_id, time: seen.origin_server_ts } as const;
  // The reader's reply makes them take part in the thread, so that later replies there would wait
  // if their return didn't count.
  take({ event: seen }, { event: said("I am off", { sender: context.userId, content: relation }) });
  context.rooms.setReceipt(room, context.userId, receipt);
  take({ event: said("Now that Kim is gone...") }, { event: said("Where is Kim?", { content: relation }) });
  const back = said("", {
    type: "m.room.member",
    sender: context.userId,
    state_key: context.userId,
    content: { membership: "join" },
    unsigned: { prev_content: { membership: "invite" } },
  });
  context.rooms.setState(room, back);
  take({ event: back });
  expect(waiting()).toEqual(NOTHING);
  take({ event: said("Welcome back") }, { event: said("There you are", { content: relation }) });
  expect(waiting().messages).toBe(2);
});

test("of what was found in a gap only that was read which the reader's receipt stands at, or after", () => {
  const { context, room, close } = offlineRoom();
  onTestFinished(close);
  const found = ["before", "read", "after"].map((body) => said(body));
  context.events.addLoose(
    room,
    found.map((event) => ({ event })),
  );
  const [, { event_id: eventId } = said("")] = found;
  // The receipt's own time of 1 plays no part: hasReceipt compares each message with the event
  // that the receipt names.
  context.rooms.setReceipt(room, context.userId, { type: "m.read", thread: "main", eventId, time: 1 });
  const read = found.map((event) => hasReceipt(context.database, context.userId, event.event_id));
  expect(read).toEqual([true, true, false]);
});

test("what a late message of the reader's had missed waits for them also where the sync has left that one out", async () => {
  const { context, open, take, takeBehindGap, waiting } = ruledRoom();
  const unsigned = { transaction_id: newTransactionId(Date.now() - 3_600_000), age: 5 };
  const [seen, missed, last] = [said("seen"), said("missed"), said("last")];
  const own = said("On my way", { sender: context.userId, unsigned, origin_server_ts: Date.now() + 60_000 });
  // Only the way forward from "seen" yields anything: the missed message, the reader's own and the
  // last. The sync itself brings the last alone, behind a gap.
  const messages = async (_: string, { dir }: { readonly dir: string }) => ({
    chunk: dir === "f" ? [missed, own, last] : [],
    state: [],
  });
  Object.assign(context.homeserver, { messages });
  take({ event: seen });
  const chat = await open();
  await chat.reach((rows) => rows.at(-1)?.body === "seen");
  chat.seen();
  takeBehindGap({ event: last });
  await chat.reach((rows) => rows.at(-1)?.body === "last");
  // "missed" and "last" wait. The reader's own message between them, though its time is a minute
  // ahead, makes neither of them read.
  expect(waiting().messages).toBe(2);
});
