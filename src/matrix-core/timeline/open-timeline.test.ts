/*
 * Plays a room's life through its open timelines and compares the rows that come out. Events enter
 * through room.take, through takeBehindGap where the sync left something out, or through
 * takeMissed where the reader was away. A timeline is then opened, and `reach` waits until its
 * rows meet a condition. Where a test needs the homeserver, it puts its own answers over the
 * methods of room.context.homeserver. The room is made anew before each test and closed after it,
 * so no state passes from one to the next. Many expectations stand right after a step without
 * waiting, which also checks that the rows follow within that step.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MessageItem } from "../../shared/core-port/messages.ts";
import { LateServer } from "../../testing/late-server.ts";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { followRows } from "../../testing/open-messages.ts";
import { until } from "../../testing/plain-session.ts";
import { watchAttention } from "../attention/room-attention.ts";
import type { Content, MatrixEvent } from "../matrix-event.ts";
import { changesOf, roomChange } from "../session/changes.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { Lock } from "../storage/event-store.ts";
import { takeOwnAccountData, takeOwnState, takeOwnStep } from "../sync/own-step.ts";

let room: ReturnType<typeof offlineRoom>;
beforeEach(() => {
  room = offlineRoom();
});
afterEach(() => room.close());

test("a jump to a reply in a thread shows it in its room, with the message that the thread hangs on", async () => {
  const root = said("root");
  // The answer to the root is marked as falling back: it is there for programs that know no
  // threads. The row still names the root as what is answered.
  const inThread = (body: string) =>
    said(body, {
      content: {
        "m.relates_to": {
          rel_type: "m.thread",
          event_id: root.event_id,
          is_falling_back: true,
          "m.in_reply_to": { event_id: root.event_id },
        },
      },
    });
  const [first, second] = [inThread("first reply"), inThread("second reply")];
  room.take(...[root, first, said("aside"), second].map((event) => ({ event })));
  const live = await room.open();
  await live.reach((rows) => rows.length > 0);
  // Replies in a thread have no rows of their own in the room.
  expect(live.texts()).toEqual(["root", "aside"]);

  const jumped = await room.open(second.event_id);
  await jumped.reach((rows) => rows.length > 0);
  // The jump brings in the one reply it aims at. The first reply stays in the thread, though it
  // lies between the rows shown.
  expect(jumped.texts()).toEqual(["root", "aside", "second reply"]);
  expect(jumped.find("second reply")).toMatchObject({
    eventId: second.event_id,
    threadRootId: root.event_id,
    replyEventId: root.event_id,
    reply: { kind: "Ready", firstLine: [{ text: "root" }] },
  });

  // What answers it here lies in the thread, as an answer given there does.
  const { itemId } = jumped.find("second reply");
  await jumped.timeline.composer().send("an answer", { itemId, mentionsAuthor: false });
  const thread = followRows(await room.openThread(room.roomId, root.event_id));
  await thread.reach((rows) => rows.at(-1)?.body === "an answer");
  expect(thread.rows().at(-1)).toMatchObject({ threadRootId: root.event_id, replyEventId: second.event_id });
  // Neither view of the room may show the answer, although it was written in one of them.
  expect([...live.texts(), ...jumped.texts()]).not.toContain("an answer");
});

test.each([
  ["leave", "join", "@ada:test", "Joined"],
  ["join", "join", "@ada:test", undefined],
  ["join", "leave", "@ada:test", "Left"],
  ["invite", "leave", "@ada:test", "Declined"],
  ["knock", "leave", "@ada:test", undefined],
  ["leave", "invite", "@kim:test", "Invited"],
  ["join", "leave", "@kim:test", "Removed"],
  ["join", "ban", "@kim:test", "Banned"],
  ["ban", "leave", "@kim:test", undefined],
])("Ada's way from %s to %s by %s is told as %s", async (before, membership, sender, kind) => {
  // The event itself carries the membership from before, so the row can tell the kind of change
  // without an older event in the store.
  const unsigned = { prev_content: { membership: before } };
  // The state key is Ada in every row of the table and the sender varies. From join to leave, Ada
  // as the sender gives Left and Kim gives Removed.
  const event = said("", { type: "m.room.member", state_key: "@ada:test", sender, content: { membership }, unsigned });
  room.take({ event: said("hello") }, { event });
  const { reach } = await room.open();
  const rows = await reach((now) => now.length > 0);
  // Rows without a kind expect no system row at all, as for a join that follows a join.
  expect(rows.flatMap(({ system }) => system ?? [])).toEqual(kind ? [{ kind, member: "ada" }] : []);
});

test("of a room's maker only the leaving is told, however soon", async () => {
  const state = (type: string, state_key: string, content: Content) => ({
    event: said("", { type, state_key, content, sender: "@ada:test" }),
  });
  const member = (membership: string) => state("m.room.member", "@ada:test", { membership });
  const made = state("m.room.create", "", {});
  // The creation has to stand in the room's state as well as in its timeline, because the item
  // sources read the maker and the time of the making from the state.
  room.context.rooms.setState(room.room, made.event);
  room.take(made, member("join"), state("m.room.name", "", { name: "new" }), member("leave"));
  const { reach } = await room.open();
  const rows = await reach((now) => now.length > 0);
  // The maker's joining and the naming belong to the making and are left out. The leaving is told
  // although it follows at once.
  expect(rows.flatMap(({ system }) => system ?? [])).toEqual([{ kind: "Left", member: "ada" }]);
});

test("no change of the room is told that was none, nor that it goes on for a room that knows nothing of it", async () => {
  const { rooms, database } = room.context;
  const other = rooms.ensure("!other:test");
  // The reader is a member of the other room, so that its state can confirm or deny that this room
  // follows it.
  database.run("UPDATE room SET membership = 'join' WHERE number = ?", other);
  const state = (type: string, state_key: string, content: Content) => ({
    event: said("", { type, state_key, content }),
  });
  // The name with the state key "odd" is not the room's name, which has an empty key. Of the three
  // events one is told.
  room.take(
    state("m.room.create", "", { predecessor: { room_id: "!other:test" } }),
    state("m.room.name", "odd", { name: "odd" }),
    state("m.room.name", "", { name: "true" }),
  );
  // Opens the room anew for each look, so that the rows are built from the state as it is by then.
  const told = async () => {
    const { reach } = await room.open();
    return (await reach((rows) => rows.length > 0)).flatMap(({ system }) => system ?? []);
  };
  expect(await told()).toEqual([{ kind: "Renamed", name: "true" }]);
  // Now the other room names this one as its replacement. Before that, the predecessor in the
  // creation was this room's word alone, and nothing was told of it.
  const { event } = state("m.room.tombstone", "", { replacement_room: room.roomId });
  rooms.setState(other, event);
  expect((await told()).map(({ kind }) => kind)).toEqual(["Upgraded", "Renamed"]);
  // The first of these closes the room without naming another, and gives no row. The second names
  // one and gives MovedOn.
  room.take(
    state("m.room.tombstone", "", { body: "closed" }),
    state("m.room.tombstone", "", { replacement_room: "!next:test" }),
  );
  expect((await told()).map(({ kind }) => kind)).toEqual(["Upgraded", "Renamed", "MovedOn"]);
});

test("an answer to what was said in another room is shown once, without what it answers", async () => {
  const { context } = room;
  const elsewhere = said("elsewhere");
  // The answered event is in the store, but under another room. It must not be quoted here.
  context.events.addLoose(context.rooms.ensure("!elsewhere:test"), [{ event: elsewhere }]);
  const content = { "m.relates_to": { "m.in_reply_to": { event_id: elsewhere.event_id } } };
  room.take({ event: said("an answer", { content }) });
  const chat = await room.open();
  await chat.reach((rows) => rows.at(-1)?.reply?.kind === "Unavailable");
  const told = chat.batches.length;
  // That something doesn't happen can't be awaited, so the test gives it 50 ms. A row that asked
  // for its missing event over and over would send more batches in that time.
  await new Promise((later) => setTimeout(later, 50));
  expect(chat.batches).toHaveLength(told);
});

test("an answer shows what it answers once the network is back", async () => {
  const old = said("long ago");
  room.take({ event: said("yes", { content: { "m.relates_to": { "m.in_reply_to": { event_id: old.event_id } } } }) });
  const chat = await room.open();
  await chat.reach((rows) => rows.at(-1)?.reply?.kind === "Unavailable");
  // The homeserver learns to answer after the first attempt has failed, so the reply can't become
  // Ready without a second one.
  Object.assign(room.context.homeserver, { event: async () => old });
  // This is what sets off the second attempt: nothing else happens in the room.
  room.context.network.back();
  await chat.reach((rows) => rows.at(-1)?.reply?.kind === "Ready");
});

test("an answer to somebody who was ignored shows what it answers once they are heard again", async () => {
  const { context, room: number, roomId } = room;
  // The homeserver refuses for good instead of being out of reach, so a network that comes back
  // would not help here.
  const refused = new HomeserverError({ kind: "NotFound", message: "kept from the reader" });
  Object.assign(context.homeserver, { event: () => Promise.reject(refused) });
  const old = said("unheard");
  room.take({ event: said("yes", { content: { "m.relates_to": { "m.in_reply_to": { event_id: old.event_id } } } }) });
  const chat = await room.open();
  await chat.reach((rows) => rows.at(-1)?.reply?.kind === "Unavailable");
  // The event comes into the store from the side and is told as not live, like something old that
  // has become known. The answer's row has to notice it by its id.
  takeOwnStep(context, () => {
    context.events.addLoose(number, [{ event: old }]);
    return changesOf(roomChange({ room: number, roomId, events: [{ event: old, live: false }] }));
  });
  // No waiting here: the quote is Ready when the step ends.
  expect(chat.rows().at(-1)?.reply?.kind).toBe("Ready");
});

test("the line under a thread's first message goes along with an edit of its latest reply", async () => {
  const root = said("root");
  const reply = said("old words", { content: { "m.relates_to": { rel_type: "m.thread", event_id: root.event_id } } });
  room.take({ event: root }, { event: reply });
  const chat = await room.open();
  await chat.reach((rows) => rows.some(({ thread }) => thread?.latest?.preview === "old words"));
  // The edit names the reply, but the row that has to change is that of the root, two relations
  // away.
  const relation = { "m.relates_to": { rel_type: "m.replace", event_id: reply.event_id } };
  room.take({
    event: said("* new words", { content: { ...relation, "m.new_content": { msgtype: "m.text", body: "new words" } } }),
  });
  // The preview takes the words of m.new_content, not the body with the star that is meant for
  // programs without edits.
  expect(chat.find("root").thread?.latest?.preview).toBe("new words");
});

test("a deleted message leads to the thread that hangs on it as before", async () => {
  // The reader wrote the message, so canDelete is false below because it is deleted already, not
  // because it is somebody else's.
  const root = said("root", { sender: room.context.userId });
  const content = { "m.relates_to": { rel_type: "m.thread", event_id: root.event_id } };
  room.take({ event: root }, { event: said("reply", { content }) });
  // Deleted in the store before the room is opened, so the row is built as Redacted from the
  // beginning.
  room.context.events.redact(room.room, said("", { type: "m.room.redaction", redacts: root.event_id, content: {} }));
  const live = await room.open();
  await live.reach((rows) => rows.some(({ kind }) => kind === "Redacted"));
  const deleted = live.rows().find(({ kind }) => kind === "Redacted");
  expect(deleted).toMatchObject({ thread: { replyCount: 1 }, canDelete: false });
});

test("a room that is marked as read has no new replies, also in a thread that the reader had opened before", async () => {
  const root = said("root");
  const reply = (body: string) =>
    said(body, { content: { "m.relates_to": { rel_type: "m.thread", event_id: root.event_id } } });
  const [first, second] = [reply("first"), reply("second")];
  room.take({ event: root }, { event: first }, { event: second });
  // Writes the receipt into the table itself. The thread column holds the root's id for a receipt
  // in that thread, and is empty for one that covers the whole room.
  const readUpTo = (thread: string, { event_id: eventId }: MatrixEvent) =>
    room.context.database.run(
      "INSERT INTO receipt (room, user_id, type, thread, event_id, time) VALUES (?, ?, 'm.read', ?, ?, 0)",
      room.room,
      room.context.userId,
      thread,
      eventId,
    );
  const hasNewReplies = async () => {
    const live = await room.open();
    await live.reach((rows) => rows.some(({ thread }) => thread));
    return live.rows().find(({ thread }) => thread)?.thread?.hasUnread;
  };
  readUpTo(root.event_id, first);
  // The reader has read the first of two replies in the thread, so the second is new.
  expect(await hasNewReplies()).toBe(true);
  // The room's receipt reaches the second reply, while the one in the thread still stands at the
  // first. The further of the two has to count.
  readUpTo("", second);
  expect(await hasNewReplies()).toBe(false);
});

test("whoever comes back to a room finds no line above what they have read, also without a network", async () => {
  const [first, second] = [said("first"), said("second")];
  room.take({ event: first });
  // The kept mark stands at the first message. If nothing newer were remembered when the room
  // opens again, a line would come above the second.
  takeOwnAccountData(room.context, "m.fully_read", { event_id: first.event_id }, room.roomId);
  const chat = await room.open();
  room.take({ event: second });
  await chat.reach((rows) => rows.at(-1)?.body === "second");
  chat.seen();
  // Without a homeserver this may fail, and the test goes on regardless: what was seen must not
  // depend on it.
  chat.timeline.leave().catch(() => undefined);
  await chat.timeline.close();
  const again = await room.open();
  await again.reach((rows) => rows.at(-1)?.body === "second");
  expect(again.outline()).not.toContain("ReadMarker");
});

test("a file that is still going up can be deleted, and a text on its way can't", async () => {
  const chat = await room.open();
  const box = chat.timeline.composer();
  // The upload can't end without a homeserver, so the file stays on its way for the whole test.
  await box.sendFiles([{ bytes: new Uint8Array(3), name: "wrong.pdf", mimeType: "" }], "");
  await box.send("hello");
  const rows = await chat.reach((all) => all.at(-1)?.body === "hello");
  // The last two rows are the file and the text, in the order in which they were sent.
  expect(rows.slice(-2).map(({ canDelete }) => canDelete)).toEqual([true, false]);
  await chat.timeline.deleteMessage(rows.at(-2)?.itemId ?? "");
  await chat.reach((all) => !all.some(({ media }) => media));
});

test("what comes while the page still tells of the message before it stays unread", async () => {
  const [first, second] = [said("first"), said("second")];
  room.take({ event: first });
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  // Taken before the second message comes, as a page would still hold it that hasn't drawn the
  // newest row yet.
  const { itemId } = chat.find("first");
  room.take({ event: second });
  chat.timeline.newestSeen(itemId);
  // Marking the first as seen must not carry the mark to the end of the room: the second is the
  // one message left unread.
  expect(await room.unreadStart(room.roomId)).toMatchObject({ eventId: second.event_id, count: 1 });
  chat.seen();
  expect(await room.unreadStart(room.roomId)).toBeUndefined();
});

test("a thread that nobody has answered in sends no receipt: the homeserver would refuse it", async () => {
  const receipt = vi.fn(async () => {});
  Object.assign(room.context.homeserver, { receipt });
  const root = said("root");
  room.take({ event: root });
  const thread = followRows(await room.openThread(room.roomId, root.event_id));
  await thread.reach((rows) => rows.length > 0);
  // The root belongs to the room and not to the thread. Without a reply there is nothing that a
  // receipt for this thread could name.
  thread.seen();
  expect(receipt).not.toHaveBeenCalled();
  const reply = said("reply", { content: { "m.relates_to": { rel_type: "m.thread", event_id: root.event_id } } });
  room.take({ event: reply });
  await thread.reach((rows) => rows.at(-1)?.body === "reply");
  thread.seen();
  // The receipt names the reply and, as its thread, the root. It goes out on its own after seen(),
  // hence the waiting.
  await vi.waitFor(() => expect(receipt.mock.calls).toEqual([[room.roomId, reply.event_id, root.event_id]]));
});

test("a line parts what came while the reader was away from what they had seen, and from what they read elsewhere", async () => {
  // Sets a receipt without telling the timeline. It stands in for the later function of the same
  // name within this test.
  const readElsewhere = ({ event_id: eventId }: MatrixEvent) =>
    room.context.rooms.setReceipt(room.room, room.context.userId, { type: "m.read", thread: "", eventId, time: 1 });
  // Messages come as missed ones unless the test passes room.take, which stands for a reader who
  // is there.
  const comes = (body: string, take = room.takeMissed) => {
    const event = said(body);
    take({ event });
    return event;
  };
  comes("first");
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  // Drops the two rows before the first message, the start of the timeline and the date.
  const lines = () => chat.outline().slice(2);

  // Nobody has seen the first one yet: the line would hide that.
  comes("unseen");
  expect(lines()).toEqual(["first", "unseen"]);
  chat.seen();
  comes("seen to come", room.take);
  // This one came while the reader was there, and everything before it had been seen, so it needs
  // no line.
  expect(lines()).toEqual(["first", "unseen", "seen to come"]);
  chat.seen();
  comes("missed");
  expect(lines()).toEqual(["first", "unseen", "seen to come", "ReadMarker", "missed"]);
  chat.seen();
  const [onThePhone, news] = [said("on the phone"), said("news")];
  // The receipt comes before the message it names is in the store. The line has to find its place
  // when both messages arrive, between the one read on the phone and the news.
  readElsewhere(onThePhone);
  room.takeMissed({ event: onThePhone }, { event: news });
  expect(lines()).toEqual(["first", "unseen", "seen to come", "missed", "on the phone", "ReadMarker", "news"]);
});

test("what others said while the reader's own words waited for the network comes under a line", async () => {
  const attention = watchAttention(room.context);
  room.take({ event: said("first") });
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  chat.seen();
  // Puts the clock back by an hour for the sending, so that the reader's own words are an hour
  // older than what the others say.
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() - 3_600_000);
  await chat.timeline.composer().send("Is anybody there?");
  clock.mockRestore();
  // The event that comes back from the homeserver needs the same transaction id. By it the
  // timeline knows it as the message that is waiting in the outbox.
  const sent = room.context.own.get<{ transaction_id: string }>("SELECT transaction_id FROM outbox");
  const own = said("Is anybody there?", { sender: room.context.userId, unsigned: { ...sent } });
  const before = chat.batches.length;
  room.takeMissed({ event: said("missed") }, { event: own });
  // The own message comes last, as the homeserver orders it. Writing it must not count as having
  // read what stands above it.
  expect(chat.outline().slice(2)).toEqual(["first", "ReadMarker", "missed", "Is anybody there?"]);
  // One batch for the message, the line and the own words together. With two, the reader would see
  // the list without its line for a moment.
  expect(chat.batches.length, "the list goes to the line as it comes").toBe(before + 1);
  attention.close();
});

test("the homeserver's word of an earlier message, which comes late, makes nothing new of what was read since", async () => {
  const [first, second] = [said("first"), said("second")];
  room.take({ event: first });
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  chat.seen();
  room.take({ event: second });
  chat.seen();
  // The receipt names the older message but bears the later time. The mark goes by the place in
  // the room and doesn't move back.
  readElsewhere(first, "main");
  expect(chat.outline().slice(2)).toEqual(["first", "second"]);
  expect(await room.unreadStart(room.roomId)).toBeUndefined();
});

/** Things said one after another. */
const talk = (name: string, count: number) => Array.from({ length: count }, (_, index) => said(`${name} ${index + 1}`));
/**
 * Gives the texts to compare with chat.texts(), which lists those of the rows.
 */
const bodies = (events: readonly MatrixEvent[]) => events.map(({ content }) => content.body);

/** The homeserver tells up to where the reader has read. */
function readElsewhere({ event_id: eventId }: MatrixEvent, thread = ""): void {
  const { context, roomId, room: number } = room;
  takeOwnStep(context, () => {
    // A second ahead of the clock, so that this receipt is later than one the test has made itself
    // just before.
    context.rooms.setReceipt(number, context.userId, { type: "m.read", thread, eventId, time: Date.now() + 1000 });
    return changesOf(roomChange({ room: number, roomId, receipts: [context.userId] }));
  });
}

/** An open room whose homeserver keeps back most of what was said: the reader has its beginning and its end. */
async function roomWithGap(missedCount: number, hasSeen = false) {
  // The homeserver knows all three parts in this order. The room is given the early and the late
  // ones, and the missed ones have to be fetched.
  const [early, missed, late] = [talk("early", 3), talk("missed", missedCount), talk("late", 2)];
  const history = [...early, ...missed, ...late];
  const messages = async (
    _: string,
    { dir, from, limit }: { readonly dir: string; readonly from: string; readonly limit: number },
  ) => {
    // Turns a token into an index of the history. With 120 missed, "since" is 3 and "before" is
    // 123; any other token is a number that an earlier answer gave as its `end`.
    const start = { since: early.length, before: early.length + missedCount }[from] ?? Number(from);
    // From "before" backwards with a limit of 50 this gives 73, so the entries from 73 up to 122
    // are told, and the next question starts at "73".
    const end = dir === "b" ? Math.max(0, start - limit) : start + limit;
    const chunk = history.slice(Math.min(start, end), Math.max(start, end));
    // Backwards means the newest first. slice made a copy, so reversing it leaves the history in
    // order. An empty answer has no `end`, which says that nothing is left.
    return { chunk: dir === "b" ? chunk.reverse() : chunk, state: [], ...(chunk.length > 0 && { end: `${end}` }) };
  };
  const context = async (_: string, eventId: string) => {
    const index = history.findIndex(({ event_id }) => event_id === eventId);
    // The token points behind the event, so reading on from there begins with the one that follows
    // it.
    return { event: history[index], end: `${index + 1}` };
  };
  Object.assign(room.context.homeserver, { messages, context });
  room.take(...early.map((event) => ({ event })));
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  // Has to come before the gap: afterwards, seen() would mean the end of the room.
  if (hasSeen) chat.seen();
  room.takeBehindGap(...late.map((event) => ({ event })));
  // Nothing stands beside the last message before the gap, and the page learns of it by the hidden row.
  expect(chat.outline()).toEqual(["TimelineStart", "DateDivider", ...bodies(early), "Hidden"]);
  return { chat, early, missed, late };
}

test("a small gap closes below the rows that the reader has", async () => {
  const { chat, early, missed, late } = await roomWithGap(120);
  // The start, the date and the three early messages. They must come out of the closing gap
  // unchanged.
  const before = chat.rows().slice(0, 5);
  await chat.reach((rows) => rows.at(-1)?.body === "late 2");
  expect(chat.texts()).toEqual(bodies([...early, ...missed, ...late]));
  expect(chat.rows().slice(0, 5)).toEqual(before);
  // The one Reset is from the opening. The gap is filled by adding rows, so the reader's place in
  // the list is kept.
  expect(chat.batches.filter((batch) => batch.some(({ kind }) => kind === "Reset"))).toHaveLength(1);
  // Shows that the timeline follows the room again once the gap is closed.
  room.take({ event: said("news") });
  expect(chat.texts().at(-1)).toBe("news");
});

test("what was deleted, edited and answered in a gap shows so in the rows from before it", async () => {
  const [deleted, edited, liked, root] = talk("early", 4) as [MatrixEvent, MatrixEvent, MatrixEvent, MatrixEvent];
  const about = (type: string, { event_id }: MatrixEvent, more: Content = {}) => ({
    "m.relates_to": { rel_type: type, event_id, ...more },
  });
  // None of these four has a row of its own. Each changes one of the messages from before the gap:
  // deleted, edited, liked and answered in a thread.
  const missed = [
    said("", { type: "m.room.redaction", redacts: deleted.event_id }),
    said("* new", { content: { ...about("m.replace", edited), "m.new_content": { msgtype: "m.text", body: "new" } } }),
    said("", { type: "m.reaction", content: about("m.annotation", liked, { key: "👍" }) }),
    said("in the thread", { content: about("m.thread", root) }),
  ];
  const late = said("late");
  // Tells everything at once and gives no `end`, so one answer closes the gap.
  Object.assign(room.context.homeserver, { messages: async () => ({ chunk: [...missed, late], state: [] }) });
  room.take(...[deleted, edited, liked, root].map((event) => ({ event })));
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  room.takeBehindGap({ event: late });
  await chat.reach((rows) => rows.at(-1)?.body === "late");
  // The four rows from before keep their places, and the late message follows them directly.
  expect(chat.outline().slice(2)).toEqual(["Redacted", "new", "early 3", "early 4", "late"]);
  expect(chat.find("early 3").reactions).toMatchObject([{ key: "👍" }]);
  expect(chat.find("early 4").thread).toMatchObject({ replyCount: 1 });
});

test("a gap that closes under a reader who had seen everything has the line of the unread messages at its beginning", async () => {
  const { chat, early, missed, late } = await roomWithGap(120, true);
  await chat.reach((rows) => rows.at(-1)?.body === "late 2");
  // The reader had seen the early ones, so the line stands at the seam and not above the late
  // messages that came first.
  expect(chat.outline().slice(2)).toEqual([...bodies(early), "ReadMarker", ...bodies([...missed, ...late])]);
});

test("what the reader has read elsewhere stands above the line, also where a gap hid that at first", async () => {
  const { chat, early, missed, late } = await roomWithGap(120, true);
  // The receipt names the hundredth of the missed messages while the gap still hides it.
  readElsewhere(missed[99] as MatrixEvent);
  await chat.reach((rows) => rows.at(-1)?.body === "late 2");
  // 100 messages stand above the line. Below it are the other 20 and the two late ones.
  const [read, unread] = [missed.slice(0, 100), missed.slice(100)];
  expect(chat.outline().slice(2)).toEqual([
    ...bodies([...early, ...read]),
    "ReadMarker",
    ...bodies([...unread, ...late]),
  ]);
});

test("what came while the reader was away stands under the line, though they wrote before it had come", async () => {
  room.take({ event: said("seen") });
  const chat = await room.open();
  await chat.reach((rows) => rows.at(-1)?.body === "seen");
  chat.seen();
  // A homeserver gives a transaction id back to the device that sent the message, so this one
  // counts as written here by the reader.
  const own = { sender: "@kim:test", unsigned: { transaction_id: `${Date.now()}-1` } };
  room.takeMissed({ event: said("Good night") }, { event: said("Still there?") }, { event: said("Good morning", own) });
  // Own words normally show that their writer has read what is above. Here two messages came in
  // the same step, and the line stays above both.
  expect(chat.outline().slice(-5)).toEqual(["seen", "ReadMarker", "Good night", "Still there?", "Good morning"]);
});

test("a room that opened without a network has its first rows once there is one", async () => {
  const { homeserver, network } = room.context;
  // The gap before the last message can't be loaded, and the room has to open with what it has.
  const out = async () => {
    throw new HomeserverError({ kind: "Network", message: "no network" });
  };
  Object.assign(homeserver, { messages: out });
  room.takeBehindGap({ event: said("last") });
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  expect(chat.texts()).toEqual(["last"]);
  Object.assign(homeserver, { messages: async () => ({ chunk: [said("before")], state: [] }) });
  // The whole callback runs again until it passes, so the network is announced anew at each
  // attempt.
  await vi.waitFor(() => {
    network.back();
    expect(chat.texts()).toEqual(["before", "last"]);
  });
});

test("a large gap waits for the reader to read on", async () => {
  // With 1000 missed messages the gap is too large to be closed by itself in the list, unlike the
  // 120 above.
  const { chat, early, missed, late } = await roomWithGap(1000);
  // What could be loaded by itself has been, and waits in the store.
  await until(() => room.context.events.placeOf(missed[700]?.event_id ?? ""), Boolean);
  expect(chat.texts()).toEqual(bodies(early));
  // The rows go on directly after the early ones, at the beginning of the gap, though its later
  // part was loaded first.
  await chat.timeline.paginateForwards(20);
  expect(chat.texts()).toEqual(bodies([...early, ...missed.slice(0, 20)]));
  room.take({ event: said("news") });
  // Three early and twenty missed ones. The news is not added, since it would seem to follow
  // directly on the last row shown.
  expect(chat.texts()).toHaveLength(23);
  // Gives true once the end of the room is reached.
  while (!(await chat.timeline.paginateForwards(100)));
  const everything = [...bodies([...early, ...missed, ...late]), "news"];
  // The upper rows may have been let go on the way down. What is left has to be the unbroken end
  // of everything said.
  expect(chat.texts()).toEqual(everything.slice(-chat.texts().length));
});

test("whoever reads on from an older message finds all that was said, also what comes late meanwhile", async () => {
  const server = new LateServer();
  const messages = async (_: string, query: Parameters<LateServer["messages"]>[0]) => server.messages(query);
  Object.assign(room.context.homeserver, { messages, context: async (_: string, id: string) => server.context(id) });
  for (let said = 0; said < 200; said += 1) server.say();
  // Asks for what came since the 190th with a limit of 50, in the form in which the room takes
  // events.
  const told = () => (server.sync("s190", 50)?.timeline?.events ?? []).map((event) => ({ event }));
  room.takeBehindGap(...told());
  const chat = await room.open("$60");
  await chat.reach((rows) => rows.length > 0);
  // 51 messages: the one that was jumped to, with 25 before it and 25 after it.
  expect(chat.texts()).toEqual(server.eventIds.slice(34, 85));
  const named = chat.rows().filter(({ kind, continuesGroup }) => kind === "Message" && !continuesGroup);
  expect(named.length, "a long talk says again and again whose it is").toBeGreaterThan(2);
  // This message reaches the server now but has its place in the server's order far back. The
  // reader, who is on the way down, could miss it or meet it twice.
  server.say({ late: 130 });
  room.take(...told().slice(-1));
  while (!(await chat.timeline.paginateForwards(20)));
  // It is taken out of its place in the server's list and expected once, at the end, where the
  // sync brought it.
  expect(chat.texts()).toEqual([...server.eventIds.slice(34).filter((id) => id !== "$201late130"), "$201late130"]);
});

test.each([
  { found: "behind what was read", gap: 1000, readTo: 0 },
  { found: "in a small gap that closes meanwhile", gap: 30, readTo: 0 },
  { found: "behind what was read in the gap, on another device", gap: 120, readTo: 100 },
])("the first unread message is found $found", async ({ gap, readTo }) => {
  const { missed } = await roomWithGap(gap, true);
  // What is unread in the gap and the two late ones. With a gap of 120 of which 100 are read this
  // gives 22.
  room.context.database.run("UPDATE room SET notification_count = ? WHERE number = ?", gap - readTo + 2, room.room);
  // readTo counts messages and the index begins at 0, so the last one read is at readTo - 1 and
  // the first unread one at readTo.
  if (readTo > 0) readElsewhere(missed[readTo - 1] as MatrixEvent);
  const told: (string | undefined)[] = [];
  const follower = room.followRoomUnread(room.roomId, ({ start }) => told.push(start?.eventId));
  await until(
    () => told.at(-1),
    (first) => first === missed[readTo]?.event_id,
  );
  // One answer in all: the follower waits until it knows the first unread message, and doesn't
  // begin with one that is loaded already.
  expect(told, "a later one was told first").toHaveLength(1);
  follower.close();
});

test.each([
  ["is loaded", "$2", async () => ({ event: said("read last", { event_id: "$last" }), end: "here" })],
  ["can't be had now", "$last", undefined],
])(
  "after signing in the first unread message %s, and none of the newest stands for it",
  async (_, expected, context) => {
    // The first of the two is the reader's own and can't be unread, so the expected start is "$2"
    // although "$1" is nearer to the last one read.
    const found = [said("read too", { event_id: "$1", sender: "@kim:test" }), said("the first", { event_id: "$2" })];
    const messages = async () => ({ chunk: found, state: [] });
    const refused = async () => {
      throw new HomeserverError({ kind: "Server", message: "not now" });
    };
    // The second row of the table has no context, so the place of "$last" can't be found there.
    // The start is then "$last" itself.
    Object.assign(room.context.homeserver, { messages, context: context ?? refused });
    // The reader's own joining is the one point that is known after signing in. What follows it is
    // unread.
    const join = { type: "m.room.member", state_key: "@kim:test", sender: "@kim:test", event_id: "$last" };
    room.context.rooms.setState(room.room, { ...join, origin_server_ts: 5, content: { membership: "join" } });
    room.takeBehindGap({ event: said("the newest") });
    room.context.database.run("UPDATE room SET notification_count = 60 WHERE number = ?", room.room);
    const told: unknown[] = [];
    const follower = room.followRoomUnread(room.roomId, ({ start }) => told.push([start?.eventId, start?.count]));
    // The list only grows. Had the newest message been told first, this would never become equal.
    await vi.waitFor(() => expect(told).toEqual([[expected, 60]]));
    follower.close();
  },
);

test("whoever stands at the end when a gap comes, or writes, goes on at the newest messages", async () => {
  const { chat, late } = await roomWithGap(1000);
  // Being at the end with a gap below means wanting the newest: the early rows go, and the late
  // ones take their place.
  chat.seen();
  expect(chat.texts()).toEqual(bodies(late));
  room.takeBehindGap({ event: said("later") });
  // Another gap moves nothing by itself while the reader hasn't seen the end again.
  expect(chat.texts()).toEqual(bodies(late));
  await chat.timeline.composer().send("mine");
  // Sending goes to the end too, this time behind the second gap, so the late ones have made room
  // for the later one.
  expect(chat.texts()).toEqual(["later", "mine"]);
});

test("whoever stands at the end of a busy room keeps no endless list, and finds what was said before by paging", async () => {
  const before = talk("before", 60);
  const said = talk("said", 800);
  room.take(...before.map((event) => ({ event })));
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  room.take(...said.map((event) => ({ event })));
  // The 50 rows of the opening and all 800 that came while nobody had seen the end.
  expect(chat.texts()).toHaveLength(850);
  chat.seen();
  // From "said 400" to "said 800": once the reader is at the end, the older rows are let go.
  expect(chat.texts()).toEqual(bodies(said.slice(-401)));
  await chat.timeline.paginateBackwards(20);
  // Twenty rows before "said 400". They come back by paging from the place where the list was cut.
  expect(chat.texts().at(0)).toBe("said 380");
});

test("a busy room that nobody looks at for days keeps no endless list, and goes on at its newest messages", async () => {
  const chat = await room.open();
  const said = talk("said", 2000);
  // Fifty steps of 40 messages each, and no seen() between them.
  for (let count = 0; count < said.length; count += 40) {
    room.take(...said.slice(count, count + 40).map((event) => ({ event })));
    expect(chat.texts().length).toBeLessThan(850);
  }
  // At some point the list stops following and says by a hidden row that there is more below.
  expect(chat.outline().at(-1)).toBe("Hidden");
  const top = chat.texts().slice(0, 5);
  room.take({ event: talk("news", 1)[0] as MatrixEvent });
  // What comes later doesn't shift the rows that a returning reader finds.
  expect(chat.texts().slice(0, 5)).toEqual(top);
  // Brings the list to the present, with the last of the talk and the news behind it.
  chat.seen();
  expect(chat.texts().slice(-2)).toEqual(["said 2000", "news 1"]);
});

test("whoever reads far back leaves the newer rows behind, and finds them again on the way down", async () => {
  const said = talk("said", 1000);
  room.take(...said.map((event) => ({ event })));
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  chat.seen();
  // Goes up page by page until paginateBackwards says that the beginning is reached.
  for (let isAll = false; !isAll; ) {
    const top = chat.texts().at(0) as string;
    isAll = await chat.timeline.paginateBackwards(100);
    // One page at a time: the reader still stands where they were.
    expect(chat.texts().indexOf(top)).toBeOneOf([50, 100]);
  }
  // Of 1000 messages about half may stay, so the newest rows have been given up for the older
  // ones.
  expect(chat.texts().length).toBeLessThan(520);
  expect(chat.outline().at(-1)).toBe("Hidden");
  room.take({ event: talk("news", 1)[0] as MatrixEvent });
  // Gathers the texts of all pages on the way down, since no single list holds them all.
  const seen = new Set(chat.texts());
  for (let isLive = false; !isLive; ) {
    isLive = await chat.timeline.paginateForwards(100);
    for (const text of chat.texts()) seen.add(text);
  }
  // The 1000 messages and the news: no page has left one out.
  expect(seen.size).toBe(1001);
  expect(chat.outline().slice(-3), "what came out of sight stands under a line").toEqual([
    "said 1000",
    "ReadMarker",
    "news 1",
  ]);
  expect(chat.texts().length).toBeLessThan(520);

  // Back to the top, to show that sending leads to the newest messages from there as well.
  while (!(await chat.timeline.paginateBackwards(100)));
  await chat.timeline.composer().send("mine");
  expect(chat.texts().slice(-2)).toEqual(["news 1", "mine"]);
});

test("what was said before is fetched while the reader still has some of it before them", async () => {
  const asked: unknown[] = [];
  const messages = async (_: string, { from }: { readonly from?: string }) => {
    // Notes the token of each question, and so both how often and from where the homeserver was
    // asked.
    asked.push(from);
    return { chunk: talk("older", 100).toReversed(), state: [], end: "further" };
  };
  Object.assign(room.context.homeserver, { messages });
  // Opening shows the last 50 of these 150, and 100 wait in the store.
  room.takeBehindGap(...talk("said", 150).map((event) => ({ event })));
  const chat = await room.open();
  await chat.timeline.paginateBackwards(20);
  // The top is now "said 81". 80 older ones are still in the store, which is enough.
  expect(asked).toEqual([]);
  await chat.timeline.paginateBackwards(40);
  // The top is "said 41" with 40 left, fewer than before, and the homeserver is asked ahead of
  // need.
  expect([chat.texts().at(0), asked]).toEqual(["said 41", ["before"]]);
  // The new token shows that the answer has been stored. Without waiting for it the next step
  // could come too early.
  await until(
    () => room.context.events.live(room.room)?.before,
    (before) => before === "further",
  );
  // From here on no question is answered, so what the next page shows can come from the store
  // alone.
  Object.assign(room.context.homeserver, { messages: () => new Promise(() => {}) });
  await chat.timeline.paginateBackwards(60);
  // 60 rows further up: the 40 that were left of "said", then 20 of the older hundred, which gives
  // "older 81".
  expect(chat.texts().at(0)).toBe("older 81");
});

test("a room whose last events show no rows of their own opens on what was said before them", async () => {
  const before = talk("before", 60);
  const content = { "m.relates_to": { rel_type: "m.thread", event_id: before[59]?.event_id } };
  // More replies than a first look at the room's end would take in, and none of them has a row in
  // the room.
  const replies = Array.from({ length: 120 }, (_, index) => said(`reply ${index + 1}`, { content }));
  room.take(...[...before, ...replies].map((event) => ({ event })));
  const chat = await room.open();
  // Accepts whatever comes first, so an opening without messages would show in the expectations
  // below.
  await chat.reach(() => true);
  expect(chat.batches).toHaveLength(1);
  // The opening looks further back than the 120 replies, and the reader gets the messages in one
  // batch.
  expect(chat.texts()).toEqual(bodies(before.slice(-30)));
});

test("whoever has left keeps their name over what they said", async () => {
  const { sender } = said("");
  // The event of the leaving has no name in its content. The name has to come from prev_content,
  // the membership before it.
  room.context.rooms.setState(room.room, {
    event_id: "$left",
    type: "m.room.member",
    sender,
    state_key: sender,
    origin_server_ts: 1,
    content: { membership: "leave" },
    unsigned: { prev_content: { membership: "join", displayname: "Ada Lovelace" } },
  });
  room.take({ event: said("so long") });
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  expect(chat.find("so long")).toMatchObject({ senderName: "Ada Lovelace" });
});

test("a thread opens with the replies that are known, and gets the others when a slow homeserver tells them", async () => {
  const root = said("root");
  const content = { "m.relates_to": { rel_type: "m.thread", event_id: root.event_id } };
  const replies = ["one", "two", "three"].map((text) => said(text, { content }));
  // The root says that it has three replies, so the timeline can tell that the one in the store
  // isn't all.
  const counted = { "m.relations": { "m.thread": { count: 3, current_user_participated: false } } };
  // Holds the answer back until the test gives it, which makes the homeserver as slow as needed.
  let tell = (_: object): void => undefined;
  const relations = (): Promise<object> =>
    new Promise((resolve) => {
      tell = resolve;
    });
  Object.assign(room.context.homeserver, { relations });
  room.take({ event: { ...root, unsigned: counted } });
  room.takeBehindGap({ event: replies[2] as MatrixEvent });
  const thread = followRows(await room.openThread(room.roomId, root.event_id));
  await thread.reach((rows) => rows.length > 0);
  // The root isn't shown yet: next to "three" it would look as if nothing lay between them.
  expect(thread.texts()).toEqual(["three"]);
  // The replies come newest first, as the homeserver tells relations, and the rows have to turn
  // them round.
  tell({ chunk: replies.toReversed() });
  await until(thread.texts, (texts) => texts.join(" ") === "root one two three");
});

test("a thread that is opened after a gap has the replies that fell into it, however many were counted before", async () => {
  const root = said("root");
  const content = { "m.relates_to": { rel_type: "m.thread", event_id: root.event_id } };
  const replies = Array.from({ length: 9 }, (_, index) => said(`reply ${index + 1}`, { content }));
  const relations = vi.fn(async () => ({ chunk: replies.toReversed() }));
  Object.assign(room.context.homeserver, { relations });
  // Opens the thread anew at each call, and gives what its first rows say.
  const texts = async () => {
    const thread = followRows(await room.openThread(room.roomId, root.event_id));
    await thread.reach((rows) => rows.length > 0);
    return thread.texts();
  };
  room.take(...[root, ...replies.slice(0, 3)].map((event) => ({ event })));
  expect(await texts()).toEqual(bodies([root, ...replies.slice(0, 3)]));
  // Root and replies came without a gap, so the store has the whole thread and the homeserver
  // isn't asked.
  expect(relations).not.toHaveBeenCalled();
  // Replies 4 to 7 fall into the gap. A count made before it can't tell that they are missing.
  room.takeBehindGap(...replies.slice(-2).map((event) => ({ event })));
  expect(await texts()).toEqual(bodies([root, ...replies]));
  // The third opening has to find the thread complete in the store. A second question would fail
  // the expectation that follows.
  await texts();
  expect(relations).toHaveBeenCalledOnce();
});

test.each([90, 300])("an open thread gets the replies that lie in a gap, with %i in all", async (count) => {
  const root = said("root");
  const content = { "m.relates_to": { rel_type: "m.thread", event_id: root.event_id } };
  const replies = Array.from({ length: count }, (_, index) => said(`reply ${index + 1}`, { content }));
  // Pages of 50, newest first, with the index as token. With 90 replies the second page starts at
  // 50 and is the last, so it names no next one.
  const relations = async (_: string, __: string, ___: string, { from = "0" }: { readonly from?: string }) => {
    const start = Number(from);
    const isLast = start + 50 >= replies.length;
    return { chunk: replies.toReversed().slice(start, start + 50), ...(isLast ? {} : { next_batch: `${start + 50}` }) };
  };
  Object.assign(room.context.homeserver, { relations });
  room.take(...[root, ...replies.slice(0, 5)].map((event) => ({ event })));
  const thread = followRows(await room.openThread(room.roomId, root.event_id));
  await thread.reach((rows) => rows.length > 0);
  // The thread is open when the gap comes, unlike in the test before, and has to notice it by
  // itself.
  room.takeBehindGap(...replies.slice(-3).map((event) => ({ event })));
  // For 90 replies this means all 91 rows with the root. For 300 it is met before everything is
  // there.
  await thread.reach((rows) => rows.length > 90);
  // Nothing is missing between the rows; of a long gap its reader finds the older part by paging.
  expect(thread.texts()).toEqual(bodies([root, ...replies]).slice(-thread.texts().length));
  while (!(await thread.timeline.paginateBackwards(50)));
  expect(thread.texts()).toEqual(bodies([root, ...replies]));
});

test("a long thread opens at its newest replies, and holds no more rows than a room as its reader goes through it", async () => {
  const root = said("root");
  const content = { "m.relates_to": { rel_type: "m.thread", event_id: root.event_id } };
  const replies = Array.from({ length: 1500 }, (_, index) => said(`reply ${index + 1}`, { content }));
  room.take(...[root, ...replies].map((event) => ({ event })));
  const thread = followRows(await room.openThread(room.roomId, root.event_id));
  await thread.reach((rows) => rows.length > 0);
  // Opens at the end with 50 replies, and the root is not among the rows.
  expect(thread.texts()).toEqual(bodies(replies.slice(-50)));
  // The limit is checked after each page and not just at the end, since the list could grow
  // meanwhile.
  while (!(await thread.timeline.paginateBackwards(100))) expect(thread.texts().length).toBeLessThan(550);
  expect(thread.texts().slice(0, 2)).toEqual(["root", "reply 1"]);
  // The newest replies were let go on the way up, so the way down has to bring them back.
  expect(thread.texts()).not.toContain("reply 1500");
  while (!(await thread.timeline.paginateForwards(100))) expect(thread.texts().length).toBeLessThan(550);
  expect(thread.texts().at(-1)).toBe("reply 1500");

  while (!(await thread.timeline.paginateBackwards(100)));
  // Written from the top of the thread. The rows go to its end, where the own message belongs.
  await thread.timeline.composer().send("mine");
  expect(thread.texts().slice(-2)).toEqual(["reply 1500", "mine"]);
});

/**
 * The session of a test signs in when its room is made. An hour from now is surely later than
 * that, and the 1 in the table is long before it.
 */
const AFTER_SIGN_IN = Date.now() + 3_600_000;

// For the lock "keys" the reason depends on the rest: the time decides between waiting and
// verifying, and a membership of leave means that the reader wasn't there. The other locks in the
// table come with one reason each.
test.each<readonly [string, Lock, string | undefined, number]>([
  ["WaitingForKey", "keys", "join", AFTER_SIGN_IN],
  ["HistoryNeedsVerification", "keys", "join", 1],
  ["HistoryNeedsVerification", "keys", undefined, 1],
  ["SentBeforeJoining", "keys", "leave", 1],
  ["WithheldForUnverified", "unverified", "join", AFTER_SIGN_IN],
  ["WithheldBySender", "withheld", "join", AFTER_SIGN_IN],
  ["WithheldBySender", "broken", "join", AFTER_SIGN_IN],
  ["InsecureDevice", "forged", "join", AFTER_SIGN_IN],
  ["SenderIdentityReset", "identity", "join", AFTER_SIGN_IN],
])("a message that can't be read says why: %s", async (reason, locked, membership, time) => {
  // The homeserver tells here what the reader's membership was when the message was sent. One row
  // goes without it, as not every homeserver says so.
  const unsigned = membership === undefined ? {} : { membership };
  const event = said("", { type: "m.room.encrypted", origin_server_ts: time, unsigned });
  room.take({ event, clear: { locked } });
  const rows = await (await room.open()).reach((found) => found.length > 0);
  expect(rows.at(-1)).toMatchObject({ kind: "UnableToDecrypt", undecryptable: reason });
});

test("an answer to an alert is taken without a network too, as it was typed", async () => {
  const asked = said("coming?");
  room.take({ event: asked });
  // The stars would be marks of emphasis in other places. The text has to come out as it was
  // typed.
  await room.replyToAlert(room.roomId, asked.event_id, "at 5 * 3 * 2");
  // A command can't be carried out from an alert. Sent as a plain text, it would tell the room
  // what was meant for one person.
  const forOne = room.replyToAlert(room.roomId, asked.event_id, "/msg @kim:test I quit");
  await expect(forOne).rejects.toThrow("commands only work in the message box");
  const rows = await (await room.open()).reach((found) => found.length > 0);
  // Sending is the state of a message that waits in the outbox: nothing refused it, though no
  // network took it.
  expect(rows.at(-1)).toMatchObject({ body: "at 5 * 3 * 2", replyEventId: asked.event_id, sendState: "Sending" });
});

test("a long message comes in portions, and whole to whoever copies or edits it", async () => {
  // 18 characters 2000 times, so 36,000 in all, far more than a row shows.
  const text = "Once upon a time. ".repeat(2000);
  room.take({ event: said(text) });
  const { timeline, reach } = await room.open();
  const [{ itemId, body }] = (await reach((rows) => rows.at(-1)?.isCut === true)).slice(-1) as [MessageItem];
  const { rich, isCut } = await timeline.longText(itemId, 2);
  const shown = rich[0]?.runs[0]?.text ?? "";
  // The second portion is still cut, is a true beginning of the text, and has nearly twice as much
  // as the row or more.
  expect([isCut, text.startsWith(shown), shown.length > 1.9 * body.length]).toEqual([true, true, true]);
  // By the fourth portion nothing is left out.
  expect((await timeline.longText(itemId, 4)).isCut).toBe(false);
  expect(await timeline.wholeText(itemId)).toBe(text);
  expect(await timeline.editTextOf(itemId)).toBe(text);

  const own = "And then. ".repeat(4000).trim();
  // The same for a message that lies in the outbox and has no event yet.
  await timeline.composer().send(own);
  const unsent = (await reach((rows) => rows.at(-1)?.sendState === "Sending")).at(-1)?.itemId ?? "";
  expect((await timeline.longText(unsent, 2)).isCut).toBe(true);
  expect(await timeline.wholeText(unsent)).toBe(own);
});

test("a message of blanks says that it is empty, and a reaction with a picture what that is called", async () => {
  // A zero-width space, a blank and a line break: not empty as a string, but nothing that anybody
  // could see. The HTML says as little.
  const content = {
    msgtype: "m.text",
    body: "\u200B \n",
    format: "org.matrix.custom.html",
    formatted_body: "<p> </p>",
  };
  const empty = said("", { content });
  const react = (key: string, shortcode?: string) =>
    said("", {
      type: "m.reaction",
      content: { shortcode, "m.relates_to": { rel_type: "m.annotation", event_id: empty.event_id, key } },
    });
  const answer = said("what?", {
    content: { msgtype: "m.text", body: "what?", "m.relates_to": { "m.in_reply_to": { event_id: empty.event_id } } },
  });
  // A picture with a name, a picture without one, an emoji whose shortcode must be ignored, and a
  // blank key.
  const made = [react("mxc://x/party", ":party:"), react("mxc://x/1"), react("👍", "no"), react(" ")];
  room.take(...[empty, ...made, answer].map((event) => ({ event })));
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  const [shown, answering] = chat.rows().slice(-2);
  expect([shown?.body, shown?.rich]).toEqual(["Empty message", []]);
  // The quote in the answer uses the same words as the row itself.
  expect(answering?.reply?.firstLine.map(({ text }) => text)).toEqual(["Empty message"]);
  // Three names for four reactions: the blank one isn't shown, and the emoji needs no name.
  expect(shown?.reactions.map(({ name }) => name)).toEqual([":party:", "Picture", undefined]);
});

const reactingTo =
  ({ event_id }: MatrixEvent) =>
  (sender: string, key: string) =>
    said("", {
      type: "m.reaction",
      sender,
      content: { "m.relates_to": { rel_type: "m.annotation", event_id, key } },
    });

test("a flood of reactions hides neither those of most people nor the reader's own", async () => {
  const asked = said("coming?");
  const react = reactingTo(asked);
  // One person with 300 different keys, all of them before the other reactions.
  const flood = Array.from({ length: 300 }, (_, index) => react("@eve:test", `buy ${index}`));
  const liked = [react("@ada:test", "👍"), react("@ben:test", "👍"), react(room.context.userId, "🎉")];
  room.take(...[asked, ...flood, ...liked].map((event) => ({ event })));
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  const keys = chat.find("coming?").reactions.map(({ key }) => key);
  expect(keys.length).toBeLessThan(25);
  // The thumb comes from two people and the 🎉 from the reader. Both stay although they came last,
  // while most of the flood is cut.
  expect(keys.slice(-2)).toEqual(["👍", "🎉"]);
});

test("whoever has the name of a friend of the reader's stands there with their id, and the friend without", async () => {
  // Takes the place of the shared room within this test, so it has to be closed at the end here.
  const room = offlineRoom();
  room.befriend("@ben:test", "Ben Ode");
  // The second name has a Cyrillic letter that looks like the Latin e. As strings the two differ,
  // to the eye they don't.
  const names = { "@ben:test": "Ben Ode", "@eve:test": "B\u0435n Ode" };
  for (const [userId, displayname] of Object.entries(names)) {
    const content = { membership: "join", displayname };
    room.context.rooms.setState(room.room, { ...said(""), type: "m.room.member", state_key: userId, content });
    room.take({ event: said(userId, { sender: userId }) });
  }
  const chat = await room.open();
  const shown = Object.keys(names).map((userId) => chat.find(userId).senderName);
  expect(shown).toEqual(["Ben Ode", "B\u0435n Ode (@eve:test)"]);
  // The link's text says Ben Ode but its address is somebody else. The row has to go by the
  // address.
  const link = `<a href="https://matrix.to/#/@mallory:evil">Ben Ode</a>`;
  const html = { msgtype: "m.text", body: "ask Ben", format: "org.matrix.custom.html", formatted_body: link };
  room.take({ event: said("ask Ben", { content: html }) });
  expect(chat.rows().at(-1)?.rich[0]?.runs[0]?.text, "a stranger's mention").toBe("@Ben Ode (@mallory:evil)");
  const content = { membership: "ban", displayname: "Ben Ode" };
  room.take({ event: { ...said(""), type: "m.room.member", state_key: "@eve:test", content } });
  // The line about a ban names the person with their id as well, or it would read as if the friend
  // had been banned.
  expect(chat.rows().at(-1)?.system).toEqual({ kind: "Banned", member: "Ben Ode (@eve:test)" });
  await room.close();
});

test("whoever takes a moderator's name stands there with their id, until it is nobody else's", async () => {
  const eve = "@eve:test";
  const set = (type: string, key: string, content: Content): void =>
    takeOwnState(room.context, room.roomId, type, key, content);
  const call = (person: string, displayname: string): void =>
    set("m.room.member", person, { membership: "join", displayname });
  // A level of 50 is what makes Ada a moderator here. The reader has no friend of that name in
  // this test.
  set("m.room.power_levels", "", { users: { "@ada:test": 50 } });
  call("@ada:test", "Ada Lovely");
  call(eve, "Eve");
  room.take(...[said("official"), said("hi", { sender: eve })].map((event) => ({ event })));
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  const names = () => ["official", "hi"].map((body) => chat.find(body).senderName);
  expect(names()).toEqual(["Ada Lovely", "Eve"]);
  // A zero-width space, a second blank and an accent. Compared by its look the name is still
  // Ada's.
  call(eve, "\u200bAda  Lovély");
  // The id is added, and of the two blanks one is shown.
  expect(names()).toEqual(["Ada Lovely", "\u200bAda Lovély (@eve:test)"]);
  // When Ada gives the name up, nobody is left to be confused with, and the id goes from Eve's
  // row, though she changed nothing.
  call("@ada:test", "Ada");
  expect(names()).toEqual(["Ada", "\u200bAda Lovély"]);
  call(eve, "W".repeat(1000));
  // Of 1000 letters 101 characters remain, so a name can't fill the page.
  expect(chat.find("hi").senderName).toHaveLength(101);
});

test("a reaction counts everybody who made it, once each, however their programs write it, and nobody who took it back", async () => {
  const asked = said("coming?");
  const react = reactingTo(asked);
  const [ada, ben, eve, kim] = ["@ada:test", "@ben:test", "@eve:test", room.context.userId];
  // Ada's thumb twice, Eve's with the variation selector that some programs add, and another
  // reaction of Ada's.
  const made = [react(ada, "👍"), react(ada, "👍"), react(eve, "👍\uFE0F"), react(ada, "🎉")] as const;
  room.take(...[asked, ...made].map((event) => ({ event })));
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  const reactions = () =>
    chat
      .find("coming?")
      .reactions.map(({ key, count, reactedByMe, senders }) => [
        key,
        count,
        reactedByMe,
        senders.map(({ userId }) => userId).join(" "),
      ]);
  // Both spellings count under one key and Ada counts once, which makes two.
  expect(reactions()).toEqual([
    ["👍", 2, false, `${ada} ${eve}`],
    ["🎉", 1, false, ada],
  ]);
  // Takes back Eve's thumb in the store without telling the timeline. Ben's reaction then has the
  // row built anew, and it must count from the store and not add to the old number.
  const redaction = said("", { type: "m.room.redaction", redacts: made[2].event_id, content: {} });
  room.context.events.redact(room.room, redaction);
  room.take({ event: react(ben, "👍") });

  // Another device of the reader's was faster: the reaction is there, as they wanted it.
  const refusal = { kind: "Failed", status: 400, code: "M_DUPLICATE_ANNOTATION", message: "there already" } as const;
  // The homeserver's answer is held back, so that the count can be looked at while the reaction is
  // on its way.
  const answer = Promise.withResolvers<never>();
  const send = vi.fn(() => answer.promise);
  Object.assign(room.context.homeserver, { send });
  const { itemId } = chat.find("coming?");
  const reacting = chat.timeline.composer().react(itemId, "👍\uFE0F");
  // Ada, Ben and the reader: the own reaction counts at once, and Eve's is gone.
  expect(reactions()[0]).toEqual(["👍", 3, true, `${ada} ${ben} ${kim}`]);
  answer.reject(new HomeserverError(refusal));
  // The refusal says that the reaction exists already. That is what the reader wanted, so it
  // counts as done.
  expect(await reacting).toBe(true);
  // Sent without the variation selector that the reader's key had, in the spelling of the reaction
  // that is there.
  expect(JSON.stringify(send.mock.calls)).toContain('"key":"👍"');
});

test("a message that could not be sent can be taken away, mended or tried again", async () => {
  // Writing needs a level of 50, which the reader hasn't got, so each message fails at once
  // without a homeserver.
  const levels = { type: "m.room.power_levels", state_key: "", content: { events_default: 50 } };
  room.context.rooms.setState(room.room, said("", levels));
  const chat = await room.open();
  const box = chat.timeline.composer();
  for (const text of ["one", "two", "three", "four"]) await box.send(text);
  const messages = () =>
    chat.rows().flatMap(({ kind, body, sendState }) => (kind === "Message" ? [[body, sendState]] : []));
  await chat.reach((rows) => rows.at(-1)?.body === "four");
  expect(messages()).toEqual(["one", "two", "three", "four"].map((text) => [text, "Failed"]));

  const long = "It goes on. ".repeat(200).trim();
  await box.send(long);
  // The row holds a cut body. Whoever mends the message has to get all of it, or the rest would be
  // lost with the edit.
  const { itemId, body } = (await chat.reach((rows) => rows.at(-1)?.isCut === true)).at(-1) as MessageItem;
  expect(body.length).toBeLessThan(1000);
  expect(await chat.timeline.editTextOf(itemId)).toBe(long);
  await box.cancel(itemId);

  const idOf = (text: string) => chat.find(text).itemId;
  // Four ways out of a failed message: cancel and delete take it away, while edit and retry put it
  // back on its way.
  await box.cancel(idOf("one"));
  await chat.timeline.deleteMessage(idOf("two"));
  await box.edit(idOf("three"), "three, mended");
  await box.retry(idOf("four"));
  expect(messages()).toEqual([
    ["three, mended", "Sending"],
    ["four", "Sending"],
  ]);
  // Once it is on its way again it is no longer among those that can be cancelled, and the box
  // says so.
  await expect(box.cancel(idOf("four"))).rejects.toMatchObject({ kind: "NotFound" });
});

test("a message that could not be sent keeps up with what it answers, and with what its writer may do", async () => {
  const asked = said("coming?");
  const change = (type: string, key: string, content: Content) =>
    takeOwnState(room.context, room.roomId, type, key, content);
  room.take({ event: asked });
  // Comes after the question, so that the answer fails while what it answers is there.
  change("m.room.power_levels", "", { events_default: 50 });
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  await chat.timeline.composer().send("yes", { itemId: chat.find("coming?").itemId, mentionsAuthor: false });
  await chat.reach((rows) => rows.at(-1)?.sendState === "Failed");
  const reply = () => chat.find("yes").reply;
  // The failed answer quotes its question as any other would, and can't be mended while the room
  // doesn't let its writer speak.
  expect([chat.find("yes").canEdit, reply()]).toMatchObject([false, { firstLine: [{ text: "coming?" }] }]);

  const content = {
    body: "* today?",
    "m.new_content": { msgtype: "m.text", body: "today?" },
    "m.relates_to": { rel_type: "m.replace", event_id: asked.event_id },
  };
  // The question is edited. The answer exists in the outbox alone, yet its quote has to follow.
  room.take({ event: said("", { content }) });
  expect(reply()).toMatchObject({ firstLine: [{ text: "today?" }] });
  change("m.room.member", asked.sender, { membership: "join", displayname: "Ada" });
  expect(reply()).toMatchObject({ senderName: "Ada" });
  change("m.room.power_levels", "", { events_default: 0 });
  // With the level back at 0 the same row can be edited, without another attempt to send it.
  expect(chat.find("yes").canEdit).toBe(true);
});

test("a message whose link previews are taken off says so to everybody, and alerts nobody", async () => {
  const sent: Content[] = [];
  const send = async (_: string, __: string, ___: string, content: Content) => {
    sent.push(content);
    return { event_id: "$edit" };
  };
  Object.assign(room.context.homeserver, { send });
  const event = said("see https://a.test", { sender: room.context.userId });
  room.take({ event });
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  const { itemId } = chat.find("see https://a.test");
  await chat.timeline.removeLinkPreview(itemId);
  // The empty list is what tells other programs to show no preview. The rest of the content stays
  // as it was.
  const next = { ...event.content, "com.beeper.linkpreviews": [] };
  // The change goes out as an edit. It has the list both outside and in the new content, and the
  // empty m.mentions keeps it from alerting people again.
  expect(sent).toEqual([
    {
      ...next,
      body: "* see https://a.test",
      "m.mentions": {},
      "m.new_content": next,
      "m.relates_to": { rel_type: "m.replace", event_id: event.event_id },
    },
  ]);
  // The reader's own row stops giving a preview too.
  expect(await chat.timeline.linkPreview(itemId)).toBeUndefined();
});

test.each([
  { known: "only by its id", isThere: false },
  { known: "from before the reader left the room and came back", isThere: true },
])("whoever wrote an old message that is quoted and known $known has the name that the room shows", async (old) => {
  const friend = "@friend:test";
  const content = { membership: "join", displayname: "Old Friend" };
  const quoted = said("long ago", { event_id: "$old", sender: friend });
  // The room's state in the store doesn't know the friend. Their name can come from the `member`
  // answer alone.
  Object.assign(room.context.homeserver, {
    event: async () => quoted,
    member: async () => said("", { type: "m.room.member", state_key: friend, sender: friend, content }),
  });
  // In the second case the message is in the store already, so fetching it can't be what brings
  // the name along.
  if (old.isThere) room.context.events.addLoose(room.room, [{ event: quoted }]);
  room.take({ event: said("yes", { content: { "m.relates_to": { "m.in_reply_to": { event_id: "$old" } } } }) });
  const chat = await room.open();
  const rows = await chat.reach((all) => all.at(-1)?.reply?.senderName === "Old Friend");
  expect(rows.at(-1)?.reply).toMatchObject({ firstLine: [{ text: "long ago" }] });
});

test("whoever reads on in a room with a thousand readers costs no look at the others", async () => {
  const { rooms, database } = room.context;
  const [first, last] = [said("first"), said("last")];
  room.take({ event: first }, { event: last });
  // Index and time are the same, so the reader with the highest number has read last.
  const read = (index: number, eventId: string, time: number) =>
    rooms.setReceipt(room.room, `@reader${index}:test`, { type: "m.read", thread: "main", eventId, time });
  database.transaction(() => {
    for (let index = 0; index < 1000; index += 1) read(index, first.event_id, index);
  });
  const chat = await room.open();
  const readers = () =>
    ["first", "last"].map((text) =>
      chat
        .find(text)
        .readBy.map(({ userId }) => userId.slice(7, -5))
        .slice(0, 2),
    );
  await chat.reach((rows) => rows.length > 0);
  expect(readers()).toEqual([["999", "998"], []]);
  // Set after the opening, which may look at everybody. From here on the rows that the store gives
  // are counted.
  const looks = vi.spyOn(database, "all");
  takeOwnStep(room.context, () => {
    // Reader 998 gets the time 1002 and reader 5 the time 1995, so 5 stands first although their
    // number is lower.
    for (const index of [998, 5]) read(index, last.event_id, 2000 - index);
    const receipts = ["@reader5:test", "@reader998:test"];
    return changesOf(roomChange({ room: room.room, roomId: room.roomId, receipts }));
  });
  // 998 has left the first message, and 997 has moved up to the second place there.
  expect(readers()).toEqual([
    ["999", "997"],
    ["5", "998"],
  ]);
  // Counts the rows that all queries gave together. Reading the receipts of the room again would
  // give about a thousand.
  expect(looks.mock.results.flatMap(({ value }) => value).length).toBeLessThan(50);
});

test("of what came in the clear only what is from before the room's encryption bears no mark", async () => {
  const { context, roomId } = room;
  const encryption = said("", { type: "m.room.encryption", state_key: "" });
  const [before, after] = [said("before"), said("after")];
  // Bears a time long before the encryption but comes after it. A time can be set by the sender,
  // so the place in the room has to decide.
  const backdated = said("backdated", { origin_server_ts: 1 });
  const marked = async () => {
    const view = await room.open();
    await view.reach((rows) => rows.some(({ body }) => body === "backdated"));
    return view.rows().flatMap(({ body, isInTheClear }) => (isInTheClear ? [body] : []));
  };
  room.take(...[before, encryption, after, backdated].map((event) => ({ event })));
  // The event of the encryption is in the timeline, but the room's state doesn't have it yet, so
  // no row is marked.
  expect(await marked()).toEqual([]);
  takeOwnStep(context, () => {
    context.rooms.setState(room.room, encryption);
    // Names the piece of state that changed, by its type and key, as a step of the sync would.
    const state = [{ type: encryption.type, state_key: "" }];
    return changesOf(roomChange({ room: room.room, roomId, state }));
  });
  // "before" came ahead of the encryption and stays without a mark. "backdated" has one in spite
  // of its time.
  expect(await marked()).toEqual(["after", "backdated"]);
});
