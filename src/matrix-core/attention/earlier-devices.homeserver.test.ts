/*
 * Checks on a running homeserver what a reader finds waiting here after an earlier device of
 * theirs has joined, read, muted or written. Plain test accounts put the rooms, receipts, push
 * rules and events on the homeserver, and a reader for kim then syncs them. The unread rooms and
 * the total are taken through latest, which gives a function for the value last reported. Changes
 * made after the reader has signed in reach it by sync, so until waits for them before they are
 * compared.
 */
import { expect, inject, test } from "vitest";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { latest, plainReader, syncedReader } from "../../testing/plain-reader.ts";
import { until } from "../../testing/plain-session.ts";
import { rulesOf } from "./push-rules.ts";

const person = (name: string): Promise<TestAccount> => newAccount(inject("homeserver"), name);

test("a reader with an earlier phone finds here what waits there: no bots, no silenced conversation, and answers to them", async () => {
  const [kim, ada, ben] = await Promise.all([person("kim"), person("ada"), person("ben")]);
  const rule = (kind: string, roomId: string, more = ""): string =>
    `/pushrules/global/${kind}/${encodeURIComponent(roomId)}${more}`;
  // Three people share the lounge, because in a conversation of two a reply in a thread is for the
  // reader in any case and would prove nothing about taking part.
  const lounge = await ada.createRoom({ name: "lounge", invite: [kim, ben] });
  const quiet = await ada.createRoom({ direct: true, invite: [kim] });
  const builds = await ben.createRoom({ direct: true, invite: [kim] });
  for (const room of [lounge, quiet, builds]) await kim.join(room);
  await ben.join(lounge);
  // This account data lists direct rooms by person. The one with ben stands under a mail address
  // and not under his user id, yet opening a direct message by that user id must give this same
  // room.
  await kim.call("PUT", `/user/${encodeURIComponent(kim.userId)}/account_data/m.direct`, {
    [ada.userId]: [quiet],
    // A person who was invited by mail stands there by that.
    "ben@example.org": [builds],
  });
  // A room rule without actions silences its room: it matches before the general rules that would
  // notify, so "psst" must not wait.
  await kim.call("PUT", rule("room", quiet), { actions: [] });
  const root = await ada.say(lounge, "who brings what?");
  const thread = { "m.relates_to": { rel_type: "m.thread", event_id: root } };
  // This reply makes kim a participant of the thread. That is why ben's later answer counts
  // although it mentions nobody.
  await kim.say(lounge, "cake", thread);
  // Thirty messages separate the thread from the end of the room, and the receipt on the last of
  // them leaves the lounge with nothing unread.
  const newest = (await ada.chatter(lounge, 30)).at(-1) ?? "";
  await kim.call("POST", `/rooms/${encodeURIComponent(lounge)}/receipt/m.read/${encodeURIComponent(newest)}`, {});
  await ada.say(quiet, "psst");
  // Bots speak in notices, which the default push rules silence, so this room doesn't wait either.
  await ben.say(builds, "all green", { msgtype: "m.notice" });

  const reader = await syncedReader(kim);
  const unread = latest(reader.followInboxUnread);
  const total = latest(reader.followUnreadTotal);
  expect([unread(), total(), reader.rail()?.directMessages]).toEqual([[], 0, []]);
  expect(await Promise.all([ada, ben].map(({ userId }) => reader.openDirectMessage(userId)))).toEqual([quiet, builds]);
  await ben.say(lounge, "I bring cake too", thread);
  await until(unread, (rooms) => rooms?.length === 1);
  expect(unread()).toMatchObject([{ room: { roomId: lounge, unreadMessages: 1 } }]);

  // A rule that another client has switched off stays so when it is written again.
  const silence = { conditions: [{ kind: "event_match", key: "room_id", pattern: lounge }], actions: [] };
  // The switch has a path of its own and needs an existing rule, so the rule is written first and
  // turned off afterwards.
  await kim.call("PUT", rule("override", lounge), silence);
  await kim.call("PUT", rule("override", lounge, "/enabled"), { enabled: false });
  const told = () => rulesOf(reader.context.rooms.accountData(0, "m.push_rules") ?? {}, "override");
  // The reader must have heard that the rule is off before it mutes, or the step below could run
  // on older rules and miss the case.
  await until(told, (rules) => rules.some(({ rule_id: id, enabled }) => id === lounge && enabled === false));
  await reader.muteUntil(lounge);
  // The homeserver is asked here and not the reader, since muting has to turn the rule on for the
  // other devices too.
  expect(await kim.call("GET", rule("override", lounge))).toMatchObject({ enabled: true });
  await until(unread, (rooms) => rooms?.length === 0);
});

test("after signing in as much waits as on the phone, where the last events tell little of it", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const related = (type: string, event_id: string | undefined, more = {}) => ({
    "m.relates_to": { rel_type: type, event_id },
    ...more,
  });
  const edit = { "m.new_content": { msgtype: "m.text", body: "better" } };
  const rooms = await Promise.all(
    [
      async (roomId: string) => {
        // Nine messages and three replies make 9 + 3 = 12, as a reply in a thread of a two-person
        // room is for both.
        const [root] = await ada.chatter(roomId, 9);
        for (const answer of ["a", "b", "c"]) await ada.say(roomId, answer, related("m.thread", root));
      },
      async (roomId: string) => {
        const [, changed] = await ada.chatter(roomId, 2);
        // Six edits of the second message add nothing to the count: 2 messages still wait, though
        // the room's last six events are edits.
        for (const word of ["a", "b", "c", "d", "e", "f"]) {
          await ada.say(roomId, word, related("m.replace", changed, edit));
        }
      },
      async (roomId: string) => {
        // The receipt moves to the second of nine messages, which leaves 9 - 2 = 7.
        const [, second = ""] = await ada.chatter(roomId, 9);
        await kim.call("POST", `/rooms/${encodeURIComponent(roomId)}/receipt/m.read/${encodeURIComponent(second)}`, {});
      },
    ].map(async (write) => {
      const roomId = await ada.createRoom({ direct: true, invite: [kim] });
      await kim.join(roomId);
      // The receipt on this first message gives every room the same starting point, so that the
      // counts below come from what is written after it.
      const read = encodeURIComponent(await ada.say(roomId, "read"));
      await kim.call("POST", `/rooms/${encodeURIComponent(roomId)}/receipt/m.read/${read}`, {});
      await write(roomId);
      return roomId;
    }),
  );
  const reader = await syncedReader(kim);
  const unread = latest(reader.followInboxUnread);
  const countOf = (roomId: string) => unread()?.find(({ room }) => room.roomId === roomId)?.room.unreadMessages;
  // Promise.all keeps the order of the list, so the counts stand in the order of the three writers
  // above.
  expect(rooms.map(countOf)).toEqual([12, 2, 7]);
});

test.each(["before it signs in", "later"])(
  "in a room that an earlier device joined and never opened, a new name that its reader takes %s reads nothing",
  async (when) => {
    const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
    const lounge = await ada.createRoom({ name: "lounge", open: true });
    await kim.join(lounge);
    await ada.chatter(lounge, 30);
    const reader = plainReader(kim);
    // The two cases differ in what the first sync brings: the room with the new name already in
    // it, or the room first and the name as a later change.
    if (when === "later") await reader.sync();
    await kim.setDisplayName("Kim");
    if (when !== "later") await reader.sync();
    const name = () => reader.context.rooms.memberIn(lounge, kim.userId)?.event.content.displayname;
    // A new name reaches the room as a member event that kim sent. The check makes sense once that
    // event is known, since before it nothing could have been taken for reading.
    await until(name, (known) => known === "Kim");
    expect(latest(reader.followInboxUnread)()).toMatchObject([{ room: { roomId: lounge } }]);
  },
);

test("a room that its reader has never opened waits on as they take a new name, also where only the homeserver counts what waits", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const lounge = await ada.createRoom({ name: "lounge", open: true });
  await kim.join(lounge);
  const [said] = await ada.chatter(lounge, 3);
  const react = (key: string) =>
    ada.send(lounge, "m.reaction", { "m.relates_to": { rel_type: "m.annotation", event_id: said, key } });
  // The reactions come after the three messages and are no messages themselves, so 3 wait and not
  // 9.
  for (const key of ["a", "b", "c", "d", "e", "f"]) await react(key);
  const reader = await syncedReader(kim);
  const waiting = () => latest(reader.followInboxUnread)()?.map(({ room }) => room.unreadMessages);
  expect(waiting()).toEqual([3]);
  await kim.setDisplayName("Kim");
  const name = () => reader.context.rooms.memberIn(lounge, kim.userId)?.event.content.displayname;
  await until(name, (known) => known === "Kim");
  expect(waiting()).toEqual([3]);

  // Read on the phone
  const newest = await react("g");
  // The receipt points at a reaction, not at a message. Being later than the three messages it
  // covers them too, and the room leaves the list.
  await kim.call("POST", `/rooms/${encodeURIComponent(lounge)}/receipt/m.read/${encodeURIComponent(newest)}`, {});
  await until(waiting, (counts) => counts?.length === 0);
});
