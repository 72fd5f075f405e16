/*
 * Follows a reader's timeline against a live homeserver: paging, edits, reactions, quotes,
 * sending, threads, and coming back to a room after time away. Each test makes its own accounts,
 * prepares a room, and opens the reader's session with its store in a folder. Rows arrive in their
 * own time, so the tests wait with reach or expect.poll before they look. Open sessions stand in
 * closers, and a test that needs a restart closes them itself and opens another on the same
 * folder.
 */
import { afterEach, expect, inject, test } from "vitest";
import type { MessageItem } from "../../shared/core-port/messages.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { followRows, openMessages } from "../../testing/open-messages.ts";
import { answer } from "../../testing/plain-session.ts";
import { writing } from "../session/session-context.ts";

const closers: (() => Promise<void>)[] = [];
afterEach(async () => {
  // Taking all out before the first close is awaited keeps a close that fails from coming up again
  // after the next test.
  for (const close of closers.splice(0)) await close();
});

async function pair(): Promise<readonly [TestAccount, TestAccount]> {
  const [kim, ada] = await Promise.all([
    newAccount(inject("homeserver"), "kim"),
    newAccount(inject("homeserver"), "ada"),
  ]);
  await Promise.all([kim.setDisplayName("Kim"), ada.setDisplayName("Ada")]);
  return [kim, ada];
}

async function reader(account: TestAccount, folder?: string) {
  const opened = openMessages(account, folder);
  closers.push(opened.close);
  await opened.sync();
  return opened;
}

const relation = (type: string, eventId: string, more: object = {}) => ({
  "m.relates_to": { rel_type: type, event_id: eventId, ...more },
});

test("a room opens from the store, pages back to its beginning, and follows what happens", async () => {
  const [kim, ada] = await pair();
  const room = await ada.createRoom({ name: "Garden", open: true });
  const ids = await ada.chatter(room, 70);
  await kim.join(room);
  await ada.say(room, "welcome");

  const { follow } = await reader(kim);
  const garden = await follow(room);
  await garden.reach((rows) => rows.length > 0);
  expect(garden.texts().at(-1)).toBe("welcome");
  // Gives true once the beginning is reached, so the loop needs no body. The 70 messages are more
  // than one page of 20 can bring.
  while (!(await garden.timeline.paginateBackwards(20)));
  expect(garden.outline()).toEqual([
    "TimelineStart",
    "DateDivider",
    ...Array.from({ length: 70 }, (_, index) => `message ${index + 1}`),
    "System",
    "welcome",
  ]);
  expect(garden.rows().at(-2)?.system).toEqual({ kind: "Joined", member: "Kim" });
  expect(garden.find("message 2").continuesGroup).toBe(true);

  const [first = ""] = ids;
  // The outer body is the fallback for clients that know no edits; the row has to show the one in
  // m.new_content.
  await ada.say(room, "* changed", {
    "m.new_content": { msgtype: "m.text", body: "changed" },
    ...relation("m.replace", first),
  });
  await ada.send(room, "m.reaction", relation("m.annotation", first, { key: "👍" }));
  await ada.say(room, "an answer", { "m.relates_to": { "m.in_reply_to": { event_id: first } } });
  // The answer was sent last, so its row tells that the edit and the reaction before it have come
  // too.
  await garden.reach((rows) => rows.at(-1)?.body === "an answer");
  expect(garden.find("changed")).toMatchObject({
    eventId: first,
    isEdited: true,
    reactions: [{ key: "👍", count: 1, reactedByMe: false, senders: [{ userId: ada.userId, name: "Ada" }] }],
  });
  expect(garden.rows().at(-1)?.reply).toMatchObject({
    kind: "Ready",
    senderName: "Ada",
    firstLine: [{ text: "changed" }],
  });

  // Only batches from here on belong to the redaction. Each change in them must be a Set, so rows
  // are replaced where they stand and none is added or removed, and the answer stays last with its
  // quote gone.
  const touched = garden.batches.length;
  await ada.call("PUT", `/rooms/${encodeURIComponent(room)}/redact/${encodeURIComponent(first)}/gone`, {});
  await garden.reach((rows) => rows.some((row) => row.kind === "Redacted"));
  expect(garden.rows().at(-1)?.reply).toEqual({ kind: "Unavailable", firstLine: [] });
  expect(
    garden.batches
      .slice(touched)
      .flat()
      .every((change) => change.kind === "Set"),
  ).toBe(true);
});

test("a room opens around an old message and reads on to the present", async () => {
  const [kim, ada] = await pair();
  const room = await ada.createRoom({ invite: [kim] });
  const ids = await ada.chatter(room, 150);
  await kim.join(room);
  const { follow } = await reader(kim);

  // ids counts from 0 and the messages from 1, so ids[40] is message 41, with 40 messages before
  // it and 109 after.
  const past = await follow(room, ids[40]);
  await past.reach((rows) => rows.some((row) => row.eventId === ids[40]));
  expect(past.texts()).not.toContain("message 150");
  while (!(await past.timeline.paginateForwards(20)));
  expect(past.texts().slice(-2)).toEqual(["message 149", "message 150"]);
  await ada.say(room, "news");
  await past.reach((rows) => rows.at(-1)?.body === "news");
  while (!(await past.timeline.paginateBackwards(50)));
  expect(past.texts()).toEqual([...Array.from({ length: 150 }, (_, index) => `message ${index + 1}`), "news"]);
  await expect(follow(room, "$nowhere")).rejects.toMatchObject({ kind: "NotFound" });
});

test("a room that opened around its newest message is whole afterwards", async () => {
  const [kim, ada] = await pair();
  const room = await ada.createRoom({ invite: [kim] });
  await kim.join(room);
  const ids = await ada.chatter(room, 5);
  const { follow } = await reader(kim);
  const { timeline, reach } = await follow(room, ids.at(-1));
  expect(await timeline.paginateForwards(20)).toBe(true);
  await ada.say(room, "news");
  await reach((rows) => rows.at(-1)?.body === "news");
  // A timeline opened without an event id must have all six messages without paging: opening
  // around the newest one may leave no gap before it.
  expect((await follow(room)).texts()).toEqual([...ids.map((_, index) => `message ${index + 1}`), "news"]);
});

test("what was said while the reader was away joins on, or is left behind by whoever stands at the end", async () => {
  const [kim, ada] = await pair();
  const room = await ada.createRoom({ open: true });
  await kim.join(room);
  await ada.chatter(room, 3, (number) => `early ${number}`);
  const before = await reader(kim);
  for (const close of closers.splice(0)) await close();
  await ada.chatter(room, 120);

  // reader would sync at once. Here both timelines have to be open on the old store before the
  // sync brings what was missed.
  const away = openMessages(kim, before.context.folder);
  closers.push(away.close);
  const [chat, atEnd] = [await away.follow(room), await away.follow(room)];
  await chat.reach((rows) => rows.at(-1)?.body === "early 3");
  await away.sync();
  await atEnd.reach((rows) => rows.at(-1)?.kind === "Hidden");
  // Before this call the timeline ends in a Hidden row. Afterwards it must stand at message 120
  // without the early messages, while chat, for which the test does not call seen, keeps them.
  atEnd.seen();
  expect(atEnd.texts().at(-1)).toBe("message 120");
  expect(atEnd.texts()).not.toContain("early 3");

  const everything = [
    ...[1, 2, 3].map((number) => `early ${number}`),
    ...Array.from({ length: 120 }, (_, index) => `message ${index + 1}`),
  ];
  // No paging is asked for here: the timeline has to join early 3 to message 1 by itself and run
  // on to message 120.
  await chat.reach((rows) => rows.at(-1)?.body === "message 120");
  expect(chat.texts()).toEqual(everything);
  while (!(await atEnd.timeline.paginateBackwards(50)));
  expect(atEnd.texts()).toEqual(everything);
});

test("a sent message keeps its row, and what the reader does to messages shows", async () => {
  const [kim, ada] = await pair();
  const room = await ada.createRoom({ open: true });
  await kim.join(room);
  const { follow, context, draft, keepDraft } = await reader(kim);
  const chat = await follow(room);
  const box = chat.timeline.composer();

  await keepDraft({ roomId: room }, "**hello** :)");
  expect(await box.send("**hello** :)")).toEqual({ kind: "Sent" });
  expect(await draft({ roomId: room })).toBeUndefined();
  const isWritten = (row: MessageItem): boolean => row.isOwn && row.kind === "Message";
  const echo = (await chat.reach((rows) => rows.some(isWritten))).find(isWritten);
  expect(echo).toMatchObject({ sendState: "Sending", body: "hello 🙂", isLocalEcho: true });
  await chat.reach((rows) => rows.some((row) => isWritten(row) && !row.isLocalEcho));
  // The row that the homeserver has confirmed must keep the itemId of the local echo and take its
  // place. If it stood beside the echo, two own rows would be counted below.
  expect(chat.rows().at(-1)).toMatchObject({ itemId: echo?.itemId, sendState: "Sent", canEdit: true });
  expect(chat.rows().filter(isWritten)).toHaveLength(1);

  const itemId = echo?.itemId ?? "";
  expect(await chat.timeline.editTextOf(itemId)).toBe("**hello** 🙂");
  expect(await box.lastEditable()).toBe(itemId);
  await box.edit(itemId, "bye");
  expect(chat.rows().at(-1)).toMatchObject({ itemId, body: "bye", isEdited: true });
  // The third argument is the text that the edit set out from. The message says bye by now, so
  // that no longer matches, and the edit is rejected instead of replacing the newer text.
  const fromBefore = box.edit(itemId, "**hello**", "**hello** 🙂");
  await expect(fromBefore, "as by another device").rejects.toMatchObject({ kind: "EditedSince" });
  const reactions = () => chat.rows().at(-1)?.reactions;
  // Without an await, the checks run before the homeserver can answer. The same key again takes
  // the reaction back while the first request is still under way; the results, true then false,
  // tell adding from taking back.
  const added = box.react(itemId, "🎉");
  expect(reactions(), "at once").toMatchObject([{ key: "🎉", reactedByMe: true }]);
  const takenBack = box.react(itemId, "🎉");
  expect(reactions()).toEqual([]);
  expect(await Promise.all([added, takenBack])).toEqual([true, false]);
  expect(reactions()).toEqual([]);
  expect(await box.react(itemId, "🎉")).toBe(true);
  expect(reactions()).toMatchObject([{ key: "🎉", count: 1 }]);
  // lastEditable is asked before the sending is awaited, and must already give the row of the
  // answer, not the edited message before it.
  const sending = box.send("an answer", { itemId, mentionsAuthor: true });
  const justSent = await box.lastEditable();
  await sending;
  await chat.reach((rows) => rows.at(-1)?.sendState === "Sent");
  expect(justSent, "not the one before it").toBe(chat.rows().at(-1)?.itemId);
  expect(chat.rows().at(-1)).toMatchObject({
    body: "an answer",
    reply: { kind: "Ready", firstLine: [{ text: "bye" }] },
  });
  await chat.timeline.deleteMessage(itemId);
  expect(chat.rows().at(-2)?.kind).toBe("Redacted");
  expect(context.own.all("SELECT * FROM outbox")).toEqual([]);
});

test("a message can be liked, answered, edited and deleted before the homeserver has given it back", async () => {
  const [kim, ada] = await pair();
  const room = await ada.createRoom({ open: true });
  await kim.join(room);
  const { follow, context } = await reader(kim);
  const chat = await follow(room);
  // From the next answer on the homeserver tells nothing more.
  const silence = new Promise((_, fail) => context.closing.addEventListener("abort", fail));
  Object.assign(context.homeserver, { sync: () => silence });
  // A sync that was asked before the swap still gets its answer, and this message is what it
  // brings.
  await ada.say(room, "the last that comes");
  await chat.reach((rows) => rows.at(-1)?.body === "the last that comes");

  const way = Promise.withResolvers<void>();
  // The real sendNow is called only once way resolves. Until then the message has no event id and
  // stays at Sending, although box.send has resolved: that does not wait for the homeserver.
  const { sendNow } = writing(context, false).homeserver;
  const heldUp: typeof sendNow = (...event) => way.promise.then(() => sendNow(...event));
  answer(context, { sendNow: heldUp });
  const box = chat.timeline.composer();
  await box.send("sent");
  await chat.reach((rows) => rows.at(-1)?.body === "sent");
  expect(chat.find("sent").sendState).toBe("Sending");
  const sent = () => chat.find("sent");
  // Three reactions are begun with no event to attach them to. The second 🎉 takes the first back,
  // so only 👍 shows, both now and after they have gone out.
  const reacting = [box.react(sent().itemId, "👍"), box.react(sent().itemId, "🎉"), box.react(sent().itemId, "🎉")];
  expect([sent().reactions, sent().eventId]).toMatchObject([[{ key: "👍", reactedByMe: true }], undefined]);
  way.resolve();
  expect(await Promise.all(reacting)).toEqual([true, true, false]);
  expect(sent().reactions).toMatchObject([{ key: "👍", reactedByMe: true }]);
  // Sent, yet still a local echo, as the sync never brings the event. The actions below have to
  // work all the same.
  expect(chat.find("sent")).toMatchObject({ sendState: "Sent", isLocalEcho: true });
  const { itemId, canReply, canEdit, canDelete } = chat.find("sent");
  expect([canReply, canEdit, canDelete]).toEqual([true, true, true]);
  expect(await box.send("an answer", { itemId, mentionsAuthor: false })).toEqual({ kind: "Sent" });
  expect(await chat.timeline.editTextOf(itemId)).toBe("sent");
  const editing = box.edit(itemId, "changed");
  // Gives the edit one turn of the event loop to get under way; its text must show before the edit
  // itself is awaited.
  await new Promise(setImmediate);
  expect(await chat.timeline.editTextOf(itemId), "what the reader sees").toBe("changed");
  await editing;
  await chat.timeline.deleteMessage(itemId);
  expect(chat.texts().slice(-2)).toEqual(["the last that comes", "an answer"]);
});

test("what the homeserver refuses for good says why and can be mended, and the rest goes on, over a restart too", async () => {
  const [kim, ada] = await pair();
  const room = await ada.createRoom({ open: true });
  await kim.join(room);
  const first = await reader(kim);
  const chat = await first.follow(room);
  // The server takes no event of more than 64 KB.
  await chat.timeline.composer().send("x".repeat(80_000));
  // The refused message must not hold up the queue: this one has to arrive although it was sent
  // later.
  await chat.timeline.composer().send("after it");
  await chat.reach((rows) => rows.some((row) => row.body === "after it" && !row.isLocalEcho));
  const refused = chat.rows().find((row) => row.sendState === "Failed");
  expect(refused?.sendFailure?.kind).toBe("TooLong");
  for (const close of closers.splice(0)) await close();

  // Opened on the same folder without a sync, so the session has only its store, and what is sent
  // now stays at Sending.
  const offline = openMessages(kim, first.context.folder);
  closers.push(offline.close);
  const again = await offline.follow(room);
  await again.timeline.composer().send("written offline");
  await again.reach((rows) => rows.at(-1)?.sendState === "Sending");
  // What the homeserver has not taken stands after what it has, so the refused message comes
  // behind the one that was sent later.
  expect(
    again
      .texts()
      .slice(-3)
      .map((text) => text.slice(0, 20)),
  ).toEqual(["after it", "x".repeat(20), "written offline"]);
  await offline.sync();
  await again.reach((rows) => rows.some((row) => row.body === "written offline" && !row.isLocalEcho));
  const left = again.rows().find((row) => row.sendState === "Failed");
  const { itemId = "", sendFailure, canEdit } = left ?? {};
  expect([sendFailure?.kind, canEdit]).toEqual(["TooLong", true]);
  expect((await again.timeline.editTextOf(itemId)).length).toBe(80_000);
  // Editing a refused message sends it again with the new text. Three texts are left in the end,
  // after it, written offline and in short, so the refused row is gone and not doubled.
  await again.timeline.composer().edit(itemId, "in **short**");
  await again.reach((rows) => rows.some((row) => row.body === "in short" && !row.isLocalEcho));
  expect(again.texts()).toHaveLength(3);
});

test("whatever could be sent can be edited, and an edit that is too long says so", async () => {
  const [kim] = await pair();
  const chat = await (await reader(kim)).follow(await kim.createRoom());
  const box = chat.timeline.composer();
  // 9 characters 1900 times make 17,100 of markdown. An edit carries its new content beside a
  // fallback, so it can grow larger than the message it replaces.
  const long = "**word** ".repeat(1900);
  await box.send(long);
  await chat.reach((rows) => rows.some((row) => row.kind === "Message" && !row.isLocalEcho));
  const { itemId = "" } = chat.rows().at(-1) ?? {};
  await box.edit(itemId, `${long}end`);
  await expect(box.edit(itemId, "x".repeat(70_000))).rejects.toMatchObject({ kind: "TooLong" });
  expect(await chat.timeline.editTextOf(itemId)).toBe(`${long}end`);
});

test("threads hang on their root and are read apart from the room", async () => {
  const [kim, ada] = await pair();
  const room = await ada.createRoom({ open: true });
  await kim.join(room);
  const root = await ada.say(room, "root");
  await ada.chatter(room, 3, (number) => `aside ${number}`);
  for (let number = 1; number <= 3; number += 1) {
    await ada.say(
      room,
      `reply ${number}`,
      relation("m.thread", root, { is_falling_back: true, "m.in_reply_to": { event_id: root } }),
    );
  }
  const session = await reader(kim);
  const chat = await session.follow(room);
  while (!(await chat.timeline.paginateBackwards(20)));
  expect(chat.texts()).toEqual(["root", "aside 1", "aside 2", "aside 3"]);
  expect(chat.find("root").thread).toMatchObject({ replyCount: 3, latest: { preview: "reply 3", senderName: "Ada" } });

  const thread = followRows(await session.openThread(room, root));
  await thread.reach((rows) => rows.length > 0);
  expect(thread.outline()).toEqual(["DateDivider", "root", "reply 1", "reply 2", "reply 3"]);
  await thread.timeline.composer().send("mine");
  await thread.reach((rows) => rows.at(-1)?.isLocalEcho === false && rows.at(-1)?.body === "mine");
  await chat.reach((rows) => rows.some((row) => row.thread?.replyCount === 4));
  expect(chat.texts()).not.toContain("mine");

  const { eventId = "" } = thread.find("reply 2");
  // Opened around a thread reply, the room's timeline does show that reply, although paging
  // through the room left it out.
  const jumped = await session.follow(room, eventId);
  await jumped.reach((rows) => rows.some((row) => row.eventId === eventId));
  const { itemId } = jumped.find("reply 2");
  await jumped.timeline.composer().send("from the room", { itemId, mentionsAuthor: false });
  await thread.reach((rows) => rows.at(-1)?.isLocalEcho === false && rows.at(-1)?.body === "from the room");
  // An answer to a thread reply goes into the thread, even when it is written from the room: root
  // is its thread and reply 2 what it quotes.
  expect(thread.rows().at(-1)).toMatchObject({ threadRootId: root, replyEventId: eventId });
  expect(await session.threadRoot(room, root)).toMatchObject({ preview: "root" });
});

test("whoever comes back to a room long after they left finds its history again, which the store had let go of", async () => {
  const [kim, ada] = await pair();
  const room = await ada.createRoom({ name: "Garden", open: true });
  await ada.chatter(room, 70);
  await kim.join(room);
  const first = await reader(kim);
  const { folder, database, rooms } = first.context;
  const texts = async ({ follow }: typeof first): Promise<readonly string[]> => {
    const garden = await follow(room);
    while (!(await garden.timeline.paginateBackwards(100)));
    return garden.texts();
  };
  const before = await texts(first);
  expect(before).toHaveLength(70);
  await kim.call("POST", `/rooms/${encodeURIComponent(room)}/leave`);
  const number = rooms.ensure(room);
  await expect.poll(() => rooms.room(room)?.membership).toBe("leave");
  // Puts the leave at time 0, which is 1970, so that it counts as long ago when the store is next
  // opened.
  database.run(
    "UPDATE state SET event = json_set(event, '$.origin_server_ts', 0) WHERE room = ? AND state_key = ?",
    number,
    kim.userId,
  );
  await closers.pop()?.();

  const second = await reader(kim, folder);
  const stored = () => second.context.database.all("SELECT 1 FROM event WHERE room = ?", number).length;
  // The old leave makes the reopened session drop all events of the room; only after that can the
  // join show that they come back.
  await expect.poll(stored).toBe(0);
  await kim.join(room);
  await expect.poll(stored).toBeGreaterThan(0);
  expect(await texts(second)).toEqual(before);
});

test("whoever came back to a room by another device reads on from where they left to all that was said meanwhile", async () => {
  const [kim, ada] = await pair();
  const [room, other] = await Promise.all([ada.createRoom({ open: true }), ada.createRoom({ open: true })]);
  await Promise.all([room, other].map((roomId) => kim.join(roomId)));
  const [first] = await ada.chatter(room, 3, (number) => `early ${number}`);
  const before = await reader(kim);
  await kim.leave(room);
  await expect.poll(() => before.context.rooms.room(room)?.membership).toBe("leave");
  await ada.chatter(room, 60);
  // Word from the second room tells that the sync has gone on past the 60 messages, which were
  // said while the reader was out.
  const news = await ada.say(other, "news");
  await expect.poll(() => before.context.events.byId(news)).toBeDefined();
  await closers.pop()?.();
  // Joining while the session is closed makes this the act of another device: the store learns of
  // it only at the next sync.
  await kim.join(room);
  await ada.chatter(room, 40, (number) => `late ${number}`);

  const garden = await (await reader(kim, before.context.folder)).follow(room, first);
  while (!(await garden.timeline.paginateForwards(100)));
  const texts = (what: string, count: number) => Array.from({ length: count }, (_, index) => `${what} ${index + 1}`);
  expect(garden.texts()).toEqual([...texts("early", 3), ...texts("message", 60), ...texts("late", 40)]);
});

test("whoever comes back to a room that the store let go of in the same run still finds what is quoted there", async () => {
  const [kim, ada] = await pair();
  const room = await ada.createRoom({ open: true });
  await kim.join(room);
  const [first] = await ada.chatter(room, 60);
  await ada.say(room, "an answer", { "m.relates_to": { "m.in_reply_to": { event_id: first } } });
  const { context, follow } = await reader(kim);
  const quote = async (): Promise<void> => {
    const { timeline, reach } = await follow(room);
    await reach((rows) => rows.some(({ reply }) => reply?.firstLine[0]?.text === "message 1"));
    await timeline.close();
  };
  await quote();
  await kim.leave(room);
  await expect.poll(() => context.rooms.room(room)?.membership).toBe("leave");
  // Emptied under a running session: whatever it still has in memory about these events no longer
  // matches the store, and the quote has to be found again regardless.
  context.database.run("DELETE FROM event");
  context.database.run("DELETE FROM segment");
  await kim.join(room);
  await expect.poll(() => context.rooms.room(room)?.membership).toBe("join");
  await quote();
});
