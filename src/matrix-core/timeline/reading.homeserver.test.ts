/*
 * Runs whole sessions against a real homeserver and checks what is unread, read, pinned, typed,
 * polled or filed in a room. In most tests pair makes a room with two members, one account acts by
 * plain calls, and reader opens a session for the other. What one side does reaches the other by
 * sync and so takes a while, which is why tests wait with reach or until before they compare.
 * Sessions opened through reader are put on a shared list and closed after each test.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, expect, inject, onTestFinished, test } from "vitest";
import type { MessageItem } from "../../shared/core-port/messages.ts";
import type { TypingPerson } from "../../shared/core-port/people.ts";
import type { PinnedList, RoomPins } from "../../shared/core-port/reading.ts";
import type { RoomUnread } from "../../shared/core-port/rooms.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { followRows, openMessages } from "../../testing/open-messages.ts";
import { Phone } from "../../testing/phone.ts";
import { until } from "../../testing/plain-session.ts";
import { IGNORED, ignoredPeople } from "../events/ignored.ts";

const closers: (() => Promise<void>)[] = [];
afterEach(async () => {
  // Taking everything off the list first keeps the next test from closing these sessions again.
  // They are closed one after the other.
  for (const close of closers.splice(0)) await close();
});

async function pair(): Promise<readonly [TestAccount, TestAccount, string]> {
  const [kim, ada] = await Promise.all([
    newAccount(inject("homeserver"), "kim"),
    newAccount(inject("homeserver"), "ada"),
  ]);
  const room = await ada.createRoom({ open: true });
  await kim.join(room);
  return [kim, ada, room];
}

async function reader(account: TestAccount, folder?: string) {
  const opened = openMessages(account, folder);
  // Put on the list before the first sync, so that the session is closed even if that sync fails.
  closers.push(opened.close);
  await opened.sync();
  return opened;
}

test("the line above what is unread stands once, and goes when the room is marked as read", async () => {
  const [kim, ada, room] = await pair();
  const [read = ""] = await ada.chatter(room, 1);
  await kim.call("POST", `/rooms/${encodeURIComponent(room)}/read_markers`, { "m.fully_read": read, "m.read": read });
  // Both messages are sent in order, and the first one's id alone is kept: it is where the unread
  // part begins.
  const [unread] = [await ada.say(room, "news"), await ada.say(room, "more news")];
  const { follow, unreadStart, markRead } = await reader(kim);
  expect(await unreadStart(room)).toMatchObject({ eventId: unread, count: 2 });

  const chat = await follow(room);
  await chat.reach((rows) => rows.length > 0);
  expect(chat.outline().slice(-4)).toEqual(["message 1", "ReadMarker", "news", "more news"]);
  // Kept until the end of the test, where the line drawn for a later visit must be a new item and
  // not this one.
  const [marker] = chat.rows().filter((row) => row.kind === "ReadMarker");
  await markRead(room);
  expect(chat.outline()).not.toContain("ReadMarker");
  expect(await unreadStart(room)).toBeUndefined();

  // Reading moves the receipt at once and the marker when the reader leaves.
  await ada.say(room, "the last");
  await chat.reach((rows) => rows.at(-1)?.body === "the last");
  expect(await unreadStart(room)).toMatchObject({ count: 1 });
  chat.seen();
  expect(await unreadStart(room)).toBeUndefined();
  expect(await chat.timeline.leave()).toBe(true);
  // The first leaving had a marker to move; by the second there is nothing left to do, and the
  // answer says so.
  expect(await chat.timeline.leave()).toBe(false);
  await chat.timeline.close();
  await ada.say(room, "later");
  // The message arrives by sync at some later moment. Opening the room before that would draw no
  // line.
  while (!(await unreadStart(room))) await sleep(20);
  const again = await follow(room);
  await again.reach((rows) => rows.at(-1)?.body === "later");
  expect(again.rows().filter((row) => row.kind === "ReadMarker")).toHaveLength(1);
  expect(again.rows().find((row) => row.kind === "ReadMarker")?.itemId).not.toBe(marker?.itemId);
});

test.each([
  ["a few messages", 2],
  ["more than a sync tells", 60],
])("whoever comes back finds the line below their coming, also behind %s", async (_, count) => {
  const [kim, ada, room] = await pair();
  const [read = ""] = await ada.chatter(room, 1);
  await new Phone(kim).read(room, read);
  // This session is closed before Kim leaves the room, so its folder holds the state from before.
  // The later session starts from that folder and has to make sense of the time away.
  const before = await reader(kim);
  await before.close();
  await kim.leave(room);
  await ada.say(room, "Now that Kim is gone...");
  await kim.join(room);
  const welcome = await ada.say(room, "Welcome back");
  await ada.chatter(room, count);
  const { follow, unreadStart } = await reader(kim, before.context.folder);
  // Counts the welcome and the chatter after it, so 3 or 61. What was said while Kim was gone is
  // unread as well, but it stands before the coming and is left out.
  expect(await unreadStart(room)).toMatchObject({ eventId: welcome, count: count + 1 });
  const chat = await follow(room, welcome);
  const rows = await chat.reach((now) => now.some(({ kind }) => kind === "ReadMarker"));
  // The row right below the line has to be the welcome, not merely some row further down.
  expect(rows[rows.findIndex(({ kind }) => kind === "ReadMarker") + 1]?.eventId).toBe(welcome);
});

test("what the reader has read on another device stands above the line, also when they read on while the room is open", async () => {
  const [kim, ada, room] = await pair();
  const [read = ""] = await ada.chatter(room, 1);
  await kim.call("POST", `/rooms/${encodeURIComponent(room)}/read_markers`, { "m.fully_read": read, "m.read": read });
  // Moves the receipt alone, as another device would while its reader is still in the room. The
  // marker for what is fully read stays at the first message.
  const onThePhone = (eventId: string) =>
    kim.call("POST", `/rooms/${encodeURIComponent(room)}/receipt/m.read/${encodeURIComponent(eventId)}`, {
      thread_id: "main",
    });
  const first = await ada.say(room, "first");
  await ada.say(room, "second");
  const third = await ada.say(room, "third");
  await onThePhone(first);
  const { follow, followRoomUnread } = await reader(kim);
  const chat = await follow(room);
  await chat.reach((rows) => rows.at(-1)?.body === "third");
  // The marker still points at the message before these, so the line has its place here from the
  // receipt.
  expect(chat.outline().slice(-4)).toEqual(["first", "ReadMarker", "second", "third"]);
  let unread: RoomUnread | undefined;
  followRoomUnread(room, (told) => {
    unread = told;
  });
  await until(
    () => unread,
    (now) => now?.start?.count === 2,
  );

  await onThePhone(third);
  // Undefined means that nothing has been told yet, and a missing start that nothing is unread.
  // Both have to be asked, or the wait could end too early.
  await until(
    () => unread,
    (now) => now !== undefined && !now.start,
  );
  expect(chat.outline()).not.toContain("ReadMarker");
});

test("of what waits on a new device the replies in threads are not counted among the room's messages", async () => {
  const [kim, ada, room] = await pair();
  const [read = ""] = await ada.chatter(room, 1);
  await kim.call("POST", `/rooms/${encodeURIComponent(room)}/read_markers`, { "m.fully_read": read, "m.read": read });
  const first = await ada.say(room, "shall we?");
  for (let reply = 1; reply <= 5; reply += 1)
    await ada.say(room, `reply ${reply}`, { "m.relates_to": { rel_type: "m.thread", event_id: first } });
  await ada.chatter(room, 10);
  const { unreadStart } = await reader(kim);
  // The question and the 10 messages after it make 11. With the 5 replies in the thread it would
  // be 16.
  expect(await unreadStart(room)).toMatchObject({ eventId: first, count: 11 });
});

test("whoever writes has read what others said meanwhile, and finds the line below their own words", async () => {
  const [kim, ada, room] = await pair();
  const [read = ""] = await ada.chatter(room, 1);
  await kim.call("POST", `/rooms/${encodeURIComponent(room)}/read_markers`, { "m.fully_read": read, "m.read": read });
  const theirs = await reader(ada);
  const adas = await theirs.follow(room);
  const { follow, unreadStart } = await reader(kim);
  const chat = await follow(room);
  await chat.reach((rows) => rows.length > 0);
  await chat.timeline.composer().send("mine");
  // Waits until the row is no longer a local echo, so that the homeserver has the message before
  // it is marked as seen.
  await chat.reach((rows) => rows.at(-1)?.isLocalEcho === false);
  chat.seen();
  // Seen from the other side, the receipt has arrived. What is said after this is surely later
  // than what Kim has read.
  await adas.reach((rows) => rows.some((row) => row.body === "mine" && row.readBy.length > 0));
  await chat.timeline.close();

  await ada.say(room, "later");
  while (!(await unreadStart(room))) await sleep(20);
  const again = await follow(room);
  await again.reach((rows) => rows.at(-1)?.body === "later");
  expect(again.outline().slice(-3)).toEqual(["mine", "ReadMarker", "later"]);
});

test("a room is marked as read on every device though whom the reader ignores wrote last", async () => {
  const [kim, ada, room] = await pair();
  const loud = await newAccount(inject("homeserver"), "loud");
  await loud.join(room);
  const { markRead, unreadStart, context } = await reader(kim);
  const news = await ada.say(room, "news");
  const noise = await loud.say(room, "noise");
  // The noise must be here before its sender is ignored. Otherwise it might not be the room's
  // newest event when the room is marked, and the test would pass without trying anything.
  await until(
    () => context.events.byId(noise),
    (event) => event !== undefined,
  );
  await new Phone(kim).setData(IGNORED, { ignored_users: { [loud.userId]: {} } });
  await until(
    () => ignoredPeople(context.rooms).size,
    (size) => size === 1,
  );
  await markRead(room);
  expect(await unreadStart(room)).toBeUndefined();
  // The place kept for other devices is the newest message that the reader can see, and not the
  // ignored one after it.
  expect((await new Phone(kim).reading(room))[1]).toBe(news);
});

test("a room that somebody has flooded is read once it is marked so, though the reader ignores them by then", async () => {
  const [kim, ada, room] = await pair();
  const loud = await newAccount(inject("homeserver"), "loud");
  await loud.join(room);
  const read = encodeURIComponent(await ada.say(room, "read"));
  await kim.call("POST", `/rooms/${encodeURIComponent(room)}/receipt/m.read/${read}`, {});
  await loud.chatter(room, 40);
  const { markRead, unreadStart, context } = await reader(kim);
  expect(await unreadStart(room)).toMatchObject({ count: 40 });
  // After this every one of the 40 unread messages is by somebody ignored. No message that the
  // reader can see follows the read one, and still marking the room has to clear the count.
  await new Phone(kim).setData(IGNORED, { ignored_users: { [loud.userId]: {} } });
  await until(
    () => ignoredPeople(context.rooms).size,
    (size) => size === 1,
  );
  await markRead(room);
  expect(await unreadStart(room)).toBeUndefined();
});

test("what is read without a network is read here at once, and for everybody once the network is back", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  // Kim alone goes through the proxy. Cutting it leaves Ada connected, so she can tell when the
  // receipt comes through afterwards.
  const [kim, ada] = await Promise.all([newAccount(proxy.address, "kim"), newAccount(inject("homeserver"), "ada")]);
  const [room, other] = [await ada.createRoom({ open: true }), await ada.createRoom({ open: true })];
  await kim.join(room);
  await kim.join(other);
  const news = await ada.say(room, "news");
  const more = await ada.say(other, "more news");
  const adas = await (await reader(ada)).follow(room);
  const { follow, markRead, unreadStart } = await reader(kim);
  const chat = await follow(room);
  await chat.reach((rows) => rows.at(-1)?.eventId === news);

  // Two ways of reading are tried without a network: seeing and leaving an open room, and marking
  // another one from outside.
  proxy.disconnect();
  chat.seen();
  expect(await chat.timeline.leave()).toBe(true);
  await chat.timeline.close();
  await markRead(other);
  expect(await unreadStart(other)).toBeUndefined();
  proxy.connect();
  await adas.reach((rows) => rows.at(-1)?.readBy.some((face) => face.userId === kim.userId) ?? false);
  // Asks the homeserver itself and not the session, which had taken the rooms as read while it was
  // still cut off.
  const marker = (id: string) =>
    kim.call(
      "GET",
      `/user/${encodeURIComponent(kim.userId)}/rooms/${encodeURIComponent(id)}/account_data/m.fully_read`,
    );
  // Receipt and marker are separate calls, so the marker may come some time after the face that
  // was waited for above.
  await expect.poll(() => marker(room)).toEqual({ event_id: news });
  await expect.poll(() => marker(other)).toEqual({ event_id: more });
});

test("a room whose newest message lies in a thread can be read", async () => {
  const [kim, ada, room] = await pair();
  const root = await ada.say(room, "root");
  const reply = await ada.say(room, "in the thread", { "m.relates_to": { rel_type: "m.thread", event_id: root } });
  const theirs = await reader(ada);
  const hers = await theirs.follow(room);
  const thread = followRows(await theirs.openThread(room, root));
  const reads = (rows: readonly MessageItem[], eventId: string): boolean =>
    rows.some((row) => row.eventId === eventId && row.readBy.some((face) => face.userId === kim.userId));

  const { follow, openThread } = await reader(kim);
  const chat = await follow(room);
  await chat.reach((rows) => rows.some((row) => row.thread));
  chat.seen();
  // The room's newest event is the reply, which has no place among the room's own messages. The
  // receipt has to stand at the root instead.
  await hers.reach((rows) => reads(rows, root));
  const replies = followRows(await openThread(room, root));
  await replies.reach((rows) => rows.at(-1)?.eventId === reply);
  // Reading the room has not read the thread: the reply gets its own receipt once the thread has
  // been seen.
  replies.seen();
  await thread.reach((rows) => reads(rows, reply));
});

test("others' faces stand where they have read up to, and a thread's receipts are its own", async () => {
  const [kim, ada, room] = await pair();
  const [first = "", second = ""] = await kim.chatter(room, 2);
  const { follow } = await reader(kim);
  const chat = await follow(room);
  const readBy = () =>
    chat
      .rows()
      .filter((row) => row.kind === "Message")
      .map((row) => row.readBy.map((face) => face.userId));
  // The body decides what the receipt is for: with the thread id main it holds for the room
  // outside its threads, and an empty body names no thread at all.
  const receipt = (eventId: string, body: object) =>
    ada.call("POST", `/rooms/${encodeURIComponent(room)}/receipt/m.read/${encodeURIComponent(eventId)}`, body);
  await receipt(first, { thread_id: "main" });
  await until(readBy, (faces) => faces[0]?.[0] === ada.userId);
  // A reaction shows no row of its own: who has read it has read the message before it.
  const reaction = await kim.send(room, "m.reaction", {
    "m.relates_to": { rel_type: "m.annotation", event_id: second, key: "x" },
  });
  await receipt(reaction, {});
  // The face moves and is not copied: it appears at the second message and is gone from the first.
  await until(readBy, (faces) => faces[1]?.[0] === ada.userId && faces[0]?.length === 0);
});

test("pins and typing people are followed; pins seen on one device are no news on another", async () => {
  const [kim, ada, room] = await pair();
  const old = await ada.say(room, "rules of the house");
  await ada.chatter(room, 20);
  // Level 50 is what the standard asks by default for changing a room's state, and Kim needs it to
  // unpin a message further down.
  await ada.putState(room, "m.room.power_levels", "", { users: { [ada.userId]: 100, [kim.userId]: 50 } });
  const session = await reader(kim);
  let pins: RoomPins | undefined;
  let list: PinnedList | undefined;
  let typing: readonly TypingPerson[] | undefined;
  session.followPins(room, (next) => {
    pins = next;
  });
  session.followPinned(room, (next) => {
    list = next;
  });
  session.followTyping(room, (next) => {
    typing = next;
  });
  // An empty list differs from undefined: it shows that following has begun, before anybody types.
  await until(
    () => typing,
    (people) => people?.length === 0,
  );
  // The first id belongs to no event. It has to be told as failed while the other pin is still
  // shown.
  await ada.putState(room, "m.room.pinned_events", "", { pinned: ["$gone", old] });
  await until(
    () => list,
    (now) => now?.messages.length === 1 && now.failed === 1,
  );
  expect(list).toMatchObject({ loading: 0, messages: [{ body: "rules of the house" }] });
  // The pins come in the reverse order of the event, so the one added last stands first.
  expect(pins).toEqual({ pinned: [old, "$gone"], unseen: true });
  await session.seePins(room);
  expect(pins?.unseen).toBe(false);
  let elsewhere: RoomPins | undefined;
  // A second session of the same account with no folder passed, so it can know from the homeserver
  // alone that the pins were seen.
  (await reader(kim)).followPins(room, (next) => {
    elsewhere = next;
  });
  await until(
    () => elsewhere,
    (now) => now?.unseen === false,
  );
  await session.unpinMessage(room, "$gone");
  expect(pins).toEqual({ pinned: [old], unseen: false });

  // The time of two minutes is far longer than the test takes. When the list empties below, it is
  // because of the message and not because the time ran out.
  await ada.call("PUT", `/rooms/${encodeURIComponent(room)}/typing/${encodeURIComponent(ada.userId)}`, {
    typing: true,
    timeout: 120_000,
  });
  await until(
    () => typing,
    (people) => people?.[0]?.userId === ada.userId,
  );
  await ada.say(room, "done");
  await until(
    () => typing,
    (people) => people?.length === 0,
  );
});

test("a poll ends by itself when its time is over", async () => {
  const [kim, ada, room] = await pair();
  const mine = await (await reader(kim)).follow(room);
  const theirs = await (await reader(ada)).follow(room);
  // The time is 1500 ms. The wait that follows has to see the poll still open within it.
  await mine.timeline.startPoll("Now?", ["yes", "no"], true, 1500);
  await mine.reach((rows) => rows.some((row) => row.poll?.hasEnded === false));
  await theirs.reach((rows) => rows.some((row) => row.poll?.hasEnded === true));
  // The card alone would show the poll as over once its time has passed. The line appears just for
  // an end event that counts, so it proves that the maker's session has sent one.
  await theirs.reach((rows) => rows.some((row) => row.pollEndLines.length === 1));

  await theirs.timeline.startPoll("Later?", ["yes", "no"], true, 60_000);
  await mine.reach((rows) => rows.some((row) => row.body === "Later?"));
  // Kim neither made this poll nor has any right over others' messages in Ada's room, so ending it
  // is refused.
  await expect(mine.timeline.endPoll(mine.find("Later?").itemId)).rejects.toMatchObject({ kind: "Forbidden" });
});

test("a room's files are its pictures, sounds and stickers, and no words", async () => {
  const [kim, ada, room] = await pair();
  await ada.send(room, "m.sticker", { body: "cat", url: "mxc://x/cat", info: {} });
  await ada.say(room, "https://example.org/");
  await ada.say(room, "sea.png", { msgtype: "m.image", url: "mxc://x/sea" });
  const files = (await reader(kim)).openRoomFiles(room);
  const page = await files.loadMore();
  // The newest comes first, so the picture stands before the sticker that was sent earlier. The
  // link is a plain message and is left out.
  expect(page.files.map(({ media }) => [media.kind, media.filename])).toEqual([
    ["Image", "sea.png"],
    ["Sticker", "cat"],
  ]);
});
