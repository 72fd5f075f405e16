/*
 * Runs whole sessions against a homeserver and checks that unread counts, mentions and the inbox
 * are right where the sync alone doesn't bring all that is needed. signIn() gives each account a
 * session in a folder of its own, and row followers show what the room lists currently hold. Tests
 * with a network proxy cut the reader off while others write, so that the messages fall into a
 * gap. Reading positions are set before the messages that are to be counted, which makes the
 * expected numbers exact.
 */
import { afterEach, expect, inject, test } from "vitest";
import type { Alert } from "../../shared/core-host-messages.ts";
import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import { type CoreFolder, coreFolder } from "../../testing/core-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { followRoom } from "../../testing/open-messages.ts";
import { latest, listRows } from "../../testing/plain-reader.ts";
import { until } from "../../testing/plain-session.ts";
import type { CoreSession } from "../interface.ts";

const folders: CoreFolder[] = [];
afterEach(async () => {
  // splice(0) empties the list as it hands the folders over, so the next test starts with none and
  // no folder is removed twice.
  await Promise.all(folders.splice(0).map((folder) => folder.remove()));
});

/**
 * The homeserver can be replaced by the address of a proxy, which puts just this session behind a
 * network that the test can cut. Folder and app are returned too, so that a test can close the app
 * and open the same folder again.
 */
async function signIn(account: TestAccount, homeserver = inject("homeserver")) {
  const folder = coreFolder();
  folders.push(folder);
  const app = await folder.open();
  const session = await app.loginWithPassword(homeserver, account.userName, account.password);
  await account.untilReachable();
  return { folder, app, session };
}

const conversations = (session: CoreSession): (() => readonly RoomSummary[]) =>
  listRows((take) => session.followRoomList("directMessages", take));

test("mentions in encrypted rooms are counted here, told as alerts, and still there after a restart", async () => {
  const homeserver = inject("homeserver");
  const [kim, ada, ben] = await Promise.all(["kim", "ada", "ben"].map((name) => newAccount(homeserver, name)));
  // Indexing an array may give undefined as far as the types know; this narrows all three at once.
  if (!kim || !ada || !ben) throw new Error("no accounts");
  const [reader, writer] = await Promise.all([signIn(kim), signIn(ada)]);
  const alerts: Alert[] = [];
  await reader.session.followAlerts((alert) => void alerts.push(alert));

  const { roomId: group } = await writer.session.createGroup([kim.userId, ben.userId], "Trip");
  const invited = listRows((take) => reader.session.followRoomList("invitations", take));
  await until(invited, (rows) => rows.length === 1);
  await reader.session.acceptInvitation(group);
  const joined = () => writer.session.memberAccount(group, kim.userId);
  // The sender decides which devices get the key to an encrypted message, so the writer has to
  // know of Kim's join before sending anything.
  await expect.poll(joined).toHaveProperty("joinedAtMs");
  const timeline = await writer.session.openTimeline(group);
  await timeline.composer().send("who has the tickets?");
  // The link to Kim's user id is what makes this message a mention. Of the two messages one
  // therefore counts as a mention, while both count as unread.
  await timeline.composer().send(`[Kim](https://matrix.to/#/${kim.userId}) do you?`);

  const rows = conversations(reader.session);
  await until(rows, ([room]) => room?.unreadMentions === 1 && room.unreadMessages === 2);
  await until(
    () => alerts,
    (told) => told.some((alert) => alert.body.includes("do you?")),
  );
  expect((await reader.session.inboxMentions()).mentions).toMatchObject([{ room: { displayName: "Trip" } }]);

  const before = rows();
  // The app has to be closed before its folder is opened again, and the rows are noted before
  // that, as they are what the restart is measured against.
  await reader.app.close();
  const again = await (await reader.folder.open()).restore();
  if (!again) throw new Error("no session");
  // Read at once, without until(), so the restored session must have the same rows ready from the
  // start.
  expect(conversations(again)()).toEqual(before);
  await again.markRead(group);
  expect(conversations(again)()[0]).toMatchObject({ isUnread: false, unreadMentions: 0 });
});

test("a mention that the sync left out of an encrypted room is counted and listed, whatever else it tells", async () => {
  const homeserver = inject("homeserver");
  const network = await openHomeserverProxy(homeserver);
  const [kim, ada] = [await newAccount(homeserver, "kim"), await newAccount(homeserver, "ada")];
  const room = await ada.createRoom({ name: "Trip", encrypted: true, open: true });
  await kim.join(room);
  // A second room, whose only purpose is to change while Kim is offline, so that the sync after
  // the gap has something else to tell as well.
  const invitation = await ada.createRoom({ invite: [kim] });
  // Kim goes through the proxy and Ada doesn't, so Ada can keep writing while Kim is cut off.
  const [reader, writer] = [await signIn(kim, network.address), await signIn(ada)];
  const writing = await followRoom(writer.session, room);
  const box = writing.timeline.composer();
  const rows = listRows((take) => reader.session.followRoomList("roomsByName", take));
  await box.send("who has the tickets?");
  await until(rows, ([trip]) => trip?.unreadMessages === 1);
  // Brings the count back to zero, so that the mention counted later can only come from the time
  // offline.
  await reader.session.markRead(room);

  network.disconnect();
  await box.send(`[Kim](https://matrix.to/#/${kim.userId}) do you?`);
  // Waits until the homeserver has the mention. Otherwise some of the chatter could get ahead of
  // it, and the mention might still be among the newest messages that the sync brings.
  await writing.reach((all) => all.at(-1)?.body.includes("do you?") === true && !all.at(-1)?.isLocalEcho);
  await ada.chatter(room, 60);
  // On another device.
  await kim.leave(invitation);
  network.connect();
  // The 60 later messages keep the mention out of the sync's timeline, so the count can reach 1
  // only if the session looks into the gap.
  await until(rows, ([trip]) => trip?.unreadMentions === 1);
  expect((await reader.session.inboxMentions()).mentions).toMatchObject([
    { message: { preview: expect.stringContaining("do you?") } },
  ]);
  await reader.session.markRead(room);
  await until(rows, ([trip]) => trip?.unreadMentions === 0);
  await network.close();
});

test("a mention that waits in an encrypted room waits on a new device too, which finds the last words as it gets the keys", async () => {
  const homeserver = inject("homeserver");
  const [kim, ada] = [await newAccount(homeserver, "kim"), await newAccount(homeserver, "ada")];
  const room = await ada.createRoom({ name: "Trip", encrypted: true, open: true });
  await kim.join(room);
  const [phone, writer] = [await signIn(kim), await signIn(ada)];
  // Set up on the phone before anything is written, as the laptop will depend on this key to read
  // messages sent before it existed.
  const recoveryKey = await phone.session.setUpRecovery();
  const roomsOn = ({ session }: typeof phone) => listRows((take) => session.followRoomList("roomsByName", take));
  const onPhone = roomsOn(phone);
  const box = (await followRoom(writer.session, room)).timeline.composer();
  await box.send("who has the tickets?");
  await until(onPhone, ([trip]) => trip?.unreadMessages === 1);
  await phone.session.markRead(room);
  await box.send(`[Kim](https://matrix.to/#/${kim.userId}) do you?`);
  // Sent one after the other, so "message 10" is sure to be the last. With the mention that makes
  // 11 unread, the first message having been read.
  for (let number = 1; number <= 10; number += 1) await box.send(`message ${number}`);
  await until(onPhone, ([trip]) => trip?.unreadMessages === 11);

  // The first sync brings no more than these.
  for (const topic of ["a", "b", "c", "d", "e"]) await ada.putState(room, "m.room.topic", "", { topic });

  const laptop = await signIn(kim);
  const inbox = latest(laptop.session.followInboxUnread);
  // The new device has no keys yet, so the inbox can show no more than that there is an encrypted
  // message. Waiting for this proves that the later preview comes from the recovery.
  await until(inbox, (unread) => unread?.[0]?.latest?.preview === "Encrypted message");
  await laptop.session.recover(recoveryKey);
  await until(roomsOn(laptop), ([trip]) => trip?.unreadMentions === 1);
  await until(inbox, (unread) => unread?.[0]?.latest?.preview === "message 10");
});

test("a mention and a reply in a thread wait also once an open room has closed the gap that they fell into", async () => {
  const homeserver = inject("homeserver");
  const network = await openHomeserverProxy(homeserver);
  const [kim, ada] = [await newAccount(homeserver, "kim"), await newAccount(homeserver, "ada")];
  const room = await ada.createRoom({ name: "Trip", open: true });
  await kim.join(room);
  const { session } = await signIn(kim, network.address);
  const rows = listRows((take) => session.followRoomList("roomsByName", take));
  const reading = await followRoom(session, room);
  const root = await kim.say(room, "shall we?");
  await reading.reach((all) => all.at(-1)?.body === "shall we?");
  // Puts the reading position at the thread's root, so that everything sent from here on is
  // unread.
  reading.seen();

  network.disconnect();
  await ada.say(room, "Kim?", { "m.mentions": { user_ids: [kim.userId] } });
  await ada.say(room, "we shall", { "m.relates_to": { rel_type: "m.thread", event_id: root } });
  await ada.chatter(room, 80);
  network.connect();
  // "Kim?" is the oldest message of the gap, so once it shows, the open room has fetched its way
  // back through all the rest.
  await reading.reach((all) => all.some(({ body }) => body === "Kim?"));
  // One mention, one reply in the thread and 80 messages of chatter make 82.
  expect(rows()).toMatchObject([{ unreadMentions: 1, unreadMessages: 82 }]);
  await network.close();
});

test("what waits after signing in waits also once its room was opened: a mention, and replies to the reader", async () => {
  const homeserver = inject("homeserver");
  const [kim, ada] = [await newAccount(homeserver, "kim"), await newAccount(homeserver, "ada")];
  const room = await ada.createRoom({ name: "Trip", open: true });
  await kim.join(room);
  const root = await kim.say(room, "shall we?");
  // The receipt goes directly to the homeserver, since no session exists yet. The sign-in below
  // then finds a reading position with 22 messages after it: the mention, the reply and 20 of
  // chatter.
  await kim.call("POST", `/rooms/${encodeURIComponent(room)}/receipt/m.read/${encodeURIComponent(root)}`, {});
  await ada.say(room, "Kim?", { "m.mentions": { user_ids: [kim.userId] } });
  await ada.say(room, "we shall", { "m.relates_to": { rel_type: "m.thread", event_id: root } });
  await ada.chatter(room, 20);
  const { session } = await signIn(kim);
  const rows = listRows((take) => session.followRoomList("roomsByName", take));
  await until(rows, ([trip]) => trip?.unreadMessages === 22);
  const reading = await followRoom(session, room);
  // Reaching the root means that the history back to the reading position is loaded, with the
  // mention and the reply among it.
  await reading.reach((all) => all.some(({ body }) => body === "shall we?"));
  // One more message has to raise the count from 22 to 23. A count started afresh when the room
  // was opened would show here, as would a lost mention.
  await ada.say(room, "one more");
  await until(rows, ([trip]) => trip?.unreadMessages === 23);
  expect(rows()).toMatchObject([{ unreadMentions: 1 }]);
});
