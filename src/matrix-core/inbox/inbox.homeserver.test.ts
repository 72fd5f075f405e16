/*
 * Runs the inbox of a synced reader against a homeserver that the test setup provides, and checks
 * unread rooms, mentions, alerts, room modes and mutes. The other people act through plain calls
 * of their test accounts, while the reader is watched through followers. Syncing goes on by
 * itself, so an expectation mostly waits for a visible sign that something arrived before it
 * compares. Some tests lead kim through a proxy that records requests and can hold or answer them;
 * others swap a method of the reader's homeserver object to play a lost network or a stalled sync.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, inject, onTestFinished, test, vi } from "vitest";
import type { Alert } from "../../shared/core-host-messages.ts";
import type { UnreadRoom } from "../../shared/core-port/rooms.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { latest, type PlainReader, plainReader, syncedReader } from "../../testing/plain-reader.ts";
import { until } from "../../testing/plain-session.ts";
import { MUTE_END } from "../events/own-data.ts";
import { HomeserverError } from "../session/homeserver-error.ts";

/**
 * These accounts reach the homeserver directly; a test that counts or intercepts kim's requests
 * makes kim with the proxy's address instead.
 */
const person = (name: string): Promise<TestAccount> => newAccount(inject("homeserver"), name);
/**
 * This field alone makes the mention: a text like "buy!" names nobody and is still listed for
 * whoever stands here.
 */
const mention = (account: TestAccount) => ({ "m.mentions": { user_ids: [account.userId] } });

/**
 * Ada's mention is sent before kim's reader exists, so a test that starts here has one unread
 * mention already. That is why later totals are 2 after a single new mention.
 */
async function meeting(): Promise<{ kim: TestAccount; ada: TestAccount; room: string; reader: PlainReader }> {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  await ada.setDisplayName("Ada");
  const room = await ada.createRoom({ name: "lounge", open: true });
  await kim.join(room);
  await ada.say(room, "before you came to this device", mention(kim));
  return { kim, ada, room, reader: await syncedReader(kim) };
}

test("mentions, unread rooms and alerts tell what came, and a mode silences a room", async () => {
  const { kim, ada, room, reader } = await meeting();
  const unread = latest(reader.followInboxUnread);
  const total = latest(reader.followUnreadTotal);
  const alerts: Alert[] = [];
  await reader.followAlerts((alert) => void alerts.push(alert));

  // What is news does not hang on this machine's clock.
  const { now } = Date;
  // The clock runs one hour ahead (3,600,000 ms) while the messages arrive. The real function was
  // taken out beforehand, as the mock would otherwise call itself.
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now() + 3_600_000);
  await ada.say(room, "nothing special");
  const id = await ada.say(room, "look, Kim", mention(kim));
  await until(
    () => alerts.map((alert) => alert.body),
    (bodies) => bodies.includes("look, Kim"),
  );
  clock.mockRestore();
  expect(alerts.at(-1)).toEqual({ senderName: "Ada", body: "look, Kim", roomId: room, eventId: id, isMention: true });
  // Two mentions make 2: the one from before the sign-in and "look, Kim". "nothing special" adds
  // nothing, because the room is no direct conversation.
  await until(total, (count) => count === 2);
  expect(unread()).toMatchObject([{ room: { roomId: room, unreadMentions: 2 }, latest: { preview: "look, Kim" } }]);
  const { mentions } = await reader.inboxMentions();
  expect(mentions).toMatchObject([
    { eventId: id, room: { displayName: "lounge" }, message: { preview: "look, Kim" } },
    { message: { preview: "before you came to this device" } },
  ]);
  // Whoever is named by an edit is led to the message that it changed.
  const edited = await ada.say(room, "look, all");
  // The first text named nobody, so the mention comes only with the edit. The edit is an event
  // with an id of its own, yet alert and inbox must carry the id of the message it replaces.
  await ada.say(room, "* look again, Kim", {
    ...mention(kim),
    "m.new_content": { msgtype: "m.text", body: "look again, Kim", ...mention(kim) },
    "m.relates_to": { rel_type: "m.replace", event_id: edited },
  });
  await until(
    () => alerts,
    (found) => found.some((alert) => alert.body === "look again, Kim" && alert.eventId === edited),
  );
  expect((await reader.inboxMentions()).mentions[0]).toMatchObject({
    eventId: edited,
    message: { preview: "look again, Kim" },
  });
  // Another device has it from the homeserver, which tells of the edit.
  const other = await syncedReader(kim);
  const listed = async () =>
    (await other.inboxMentions()).mentions.map(({ eventId, message }) => [eventId, message.preview]);
  // Polled, since this device saw none of it live and the list depends on what the homeserver has
  // worked out by then. The oldest id is matched loosely because meeting does not hand it out.
  await expect.poll(listed).toEqual([
    [edited, "look again, Kim"],
    [id, "look, Kim"],
    [expect.any(String), "before you came to this device"],
  ]);
  await reader.removeMention(edited);
  await reader.removeMention(id);
  // Three were listed and two are removed, which leaves the one from before the sign-in. Asking
  // the homeserver again must not bring the removed ones back.
  expect((await reader.inboxMentions()).mentions).toHaveLength(1);
  await reader.markAllRead([room]);
  // No waiting here: once markAllRead has resolved, both followers must have heard of it.
  expect([unread(), total()]).toEqual([[], 0]);

  expect(await reader.roomMode(room)).toBeUndefined();
  await reader.setRoomMode(room, "MentionsOnly");
  expect(await reader.roomMode(room)).toBe("MentionsOnly");
  await reader.muteUntil(room, Date.now() + 3_600_000);
  expect(await reader.roomMode(room)).toBe("Muted");
  // Taken before the muted message, so that any alert for it would show as a higher number.
  const count = alerts.length;
  await ada.say(room, "muted", mention(kim));
  const rooms = reader.list("roomsByName");
  // The unread message proves that the event has arrived. Without this wait the missing mention
  // and alert below would prove nothing.
  await until(rooms.rows, (rows) => rows[0]?.unreadMessages === 1);
  expect([rooms.rows()[0]?.isMuted, rooms.rows()[0]?.unreadMentions, unread(), alerts.length]).toEqual([
    true,
    0,
    [],
    count,
  ]);
  // Of two choices right after one another the later one counts.
  await Promise.all([
    reader.unmute(room),
    reader.muteUntil(room),
    reader.muteUntil(room, Date.now() + 3_600_000),
    reader.unmute(room),
  ]);
  // A muted room has an override rule under its own id. The last of the four calls unmutes, so the
  // homeserver must no longer know that rule, and asking for it fails.
  await expect(kim.call("GET", `/pushrules/global/override/${encodeURIComponent(room)}`)).rejects.toThrow();
  await until(rooms.rows, (rows) => rows[0]?.isMuted === false);
  // The mute ends by itself, and the mode from before it is in force again.
  await reader.muteUntil(room, Date.now() + 500);
  await until(rooms.rows, (rows) => rows[0]?.isMuted === false);
  expect(await reader.roomMode(room)).toBe("MentionsOnly");
  // Undefined takes the reader's choice away, which brings back the state from before the first
  // setRoomMode.
  await reader.setRoomMode(room, undefined);
  expect(await reader.roomMode(room)).toBeUndefined();
});

test("after signing in the inbox finds what was said last before reactions, deleted messages and threads, and asks once", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  // Only kim goes through the proxy, so what ada and ben send is not among the counted requests.
  const [kim, ada, ben] = await Promise.all([newAccount(proxy.address, "kim"), person("ada"), person("ben")]);
  // Makes a room with one real line and then six events that must not count as the last thing
  // said. The rooms are made one after the other, so the one made last has the newest activity.
  const talk = async (name: string, goOn: (room: string, said: string, number: number) => Promise<unknown>) => {
    const room = await ada.createRoom({ name, open: true });
    await Promise.all([kim.join(room), ben.join(room)]);
    const said = await ada.say(room, `last in ${name}`);
    for (let number = 1; number <= 6; number += 1) await goOn(room, said, number);
  };
  // The key differs each time, since a homeserver does not take the same reaction to one event
  // twice from one sender.
  await talk("lounge", (room, event_id, number) =>
    ada.send(room, "m.reaction", { "m.relates_to": { rel_type: "m.annotation", event_id, key: `${number}` } }),
  );
  // The number ends the path as the transaction id of the redaction; each round deletes a new
  // message.
  await talk("kitchen", async (room, _, number) => {
    const slip = await ada.say(room, "a slip");
    await ada.call("PUT", `/rooms/${encodeURIComponent(room)}/redact/${encodeURIComponent(slip)}/${number}`, {});
  });
  // The homeserver counts these. Whoever reads back to where they begin finds that none is for the reader.
  await talk("workshop", (room, event_id) =>
    ben.say(room, "a reply", { "m.relates_to": { rel_type: "m.thread", event_id } }),
  );
  // Requests for a room's history, which is what looking for a missing last line costs.
  const asked = (): number => proxy.requests.filter((request) => request.endsWith("/messages")).length;

  const first = await syncedReader(kim);
  const told: (readonly UnreadRoom[])[] = [];
  // Each list that is told is kept, so the first, still without lines, can be compared with the
  // last.
  const follower = first.followInboxUnread((rooms) => void told.push(rooms));
  const words = () => told.at(-1)?.map(({ latest: line }) => line?.preview);
  await until(words, (lines) => lines?.every(Boolean) === true);
  // Three rooms and three requests: one step back through the history is enough for each, although
  // six events lie on top of the line.
  expect([told[0]?.map(({ latest: line }) => line), words(), asked()]).toEqual([
    [undefined, undefined, undefined],
    ["last in workshop", "last in kitchen", "last in lounge"],
    3,
  ]);
  // Filling in the lines must not move the rooms: the order goes by activity, not by when a line
  // was found.
  expect(told.at(-1)?.map(({ room }) => room)).toEqual(told[0]?.map(({ room }) => room));
  follower.close();
  await first.close();

  // Opens the same folder again. Before any sync it must tell the lines that the first reader
  // found, so they have to come from the store.
  const second = plainReader(kim, first.context.folder);
  expect(latest(second.followInboxUnread)()).toEqual(told.at(-1));
  await second.sync();
  // Leaves time for requests that should not come; the count must stay at the 3 of the first
  // reader.
  await sleep(500);
  expect(asked()).toBe(3);
});

test("mentions that the homeserver is slow to tell are on the next page", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const [kim, ada] = await Promise.all([newAccount(proxy.address, "kim"), person("ada")]);
  const room = await ada.createRoom({ open: true });
  await kim.join(room);
  await ada.say(room, "earlier", mention(kim));
  // More than the first sync brings.
  await ada.chatter(room, 60);
  const reader = await syncedReader(kim);
  await ada.say(room, "now", mention(kim));
  await until(latest(reader.followUnreadTotal), (count) => count === 2);
  // Held requests get no answer, so only what this device found itself can fill the first page.
  proxy.intercept((_, path) => (path.endsWith("/notifications") ? "Held" : undefined));
  // With "now" at hand the inbox waits at most two seconds for the homeserver and then returns
  // that one mention. The homeserver's list was not read to its end, so a position for a next page
  // comes along.
  const first = await reader.inboxMentions();
  proxy.intercept(undefined);
  const next = await reader.inboxMentions(first.nextFrom);
  const pages = [first, next].map(({ mentions }) => mentions.map(({ message }) => message.preview));
  expect(pages).toEqual([["now"], ["earlier"]]);
  // The homeserver's list has been read to its end and nothing is left over, so there is no
  // further page.
  expect(next.nextFrom).toBeUndefined();
});

// One status refuses for good, the other is a failure that may pass. Neither may lead to a loop of
// attempts.
test.each([403, 502])(
  "a mute that runs out is not ended again and again where the homeserver answers %i",
  async (status) => {
    const proxy = await openHomeserverProxy(inject("homeserver"));
    onTestFinished(() => proxy.close());
    const kim = await newAccount(proxy.address, "kim");
    const room = await kim.createRoom();
    const reader = await syncedReader(kim);
    // One that is over before the homeserver has it is not to be ended there.
    await reader.muteUntil(room);
    // The room is already muted on the homeserver by the call before, so the end half a second
    // later has a rule to delete.
    await reader.muteUntil(room, Date.now() + 500);
    // The proxy keeps requests as method and path in one string; the interception below builds the
    // same form to share this test.
    const isEnd = (request: string): boolean => /^DELETE .*pushrules/.test(request);
    proxy.intercept((method, path) =>
      isEnd(`${method} ${path}`) ? { status, body: { errcode: "M_UNKNOWN" } } : undefined,
    );
    await vi.waitFor(() => expect(proxy.requests.filter(isEnd)).not.toEqual([]));
    await sleep(3000);
    // A few attempts within the three seconds are allowed. A timer that set itself again for the
    // same past end would go far beyond that.
    expect(proxy.requests.filter(isEnd).length).toBeLessThan(5);
  },
);

test("a mute is at no moment seen with the end of an earlier one, which another device would heed", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const kim = await newAccount(proxy.address, "kim");
  const room = await kim.createRoom();
  const end = `/user/${encodeURIComponent(kim.userId)}/rooms/${encodeURIComponent(room)}/account_data/${MUTE_END}`;
  // Leaves an end that passed a second ago, as an earlier mute would.
  await kim.call("PUT", end, { until: Date.now() - 1000 });
  const reader = await syncedReader(kim);
  const ends: unknown[] = [];
  // Reads the stored end at the very moment the mute rule is on its way, as another device might.
  // Returning undefined lets the request pass unchanged.
  proxy.intercept((method, path) => {
    if (method === "PUT" && path.includes("/pushrules/")) ends.push(kim.call("GET", end));
    return undefined;
  });
  await reader.muteUntil(room);
  // The new mute has no end, so the old one must have been overwritten with an empty object before
  // the rule was sent. The single entry also shows that one rule was written.
  expect(await Promise.all(ends)).toEqual([{}]);
});

test("mentions from before this device signed in have their senders' names, and quote what they answer", async () => {
  const [kim, ada, cleo] = await Promise.all([person("kim"), person("ada"), person("cleo")]);
  await cleo.setDisplayName("Cleopatra");
  const room = await ada.createRoom({ open: true });
  await Promise.all([kim, cleo].map((one) => one.join(room)));
  await cleo.say(room, "Kim?", mention(kim));
  const question = await kim.say(room, "when?");
  await ada.chatter(room, 30);
  await ada.say(room, "at seven", { ...mention(kim), "m.relates_to": { "m.in_reply_to": { event_id: question } } });
  const reader = await syncedReader(kim);
  const { mentions } = await reader.inboxMentions();
  expect(mentions).toMatchObject([
    { message: { preview: "at seven" }, reply: { kind: "Ready", firstLine: [{ text: "when?" }] } },
    { message: { preview: "Kim?", senderName: "Cleopatra" } },
  ]);
  // The store lets go of what was said in a room that the reader left, and they may come back.
  reader.context.database.run("DELETE FROM event");
  // Only the mention rows are left, and a row without its event is not listed. Getting the same
  // ids again shows that the events were fetched anew.
  expect((await reader.inboxMentions()).mentions).toMatchObject(mentions.map(({ eventId }) => ({ eventId })));
});

test("a flood of mentions hides no other once its sender is banned or ignored", async () => {
  const { kim, ada, room, reader } = await meeting();
  const [eve, bot] = await Promise.all([person("eve"), person("bot")]);
  const id = await ada.say(room, "a word, Kim", mention(kim));
  // Sixty newer mentions against a page of 25, so filtering a page after it was read would leave
  // Ada's mention out.
  for (const one of [eve, bot]) {
    await one.join(room);
    for (let count = 0; count < 30; count += 1) await one.say(room, "buy!", mention(kim));
  }
  const previews = async () => (await reader.inboxMentions()).mentions.map(({ message }) => message.preview);
  await expect.poll(previews).toEqual(Array(25).fill("buy!"));
  // The two senders go by different ways: eve is banned from the room by its owner, bot is ignored
  // by the reader alone.
  await ada.call("POST", `/rooms/${encodeURIComponent(room)}/ban`, { user_id: eve.userId });
  await reader.ignore(bot.userId);
  await expect.poll(previews).toEqual(["a word, Kim", "before you came to this device"]);
  expect((await reader.inboxMentions()).mentions[0]?.eventId).toBe(id);
});

test("without a network nobody is told that there are no mentions", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const room = await ada.createRoom({ open: true });
  await kim.join(room);
  await ada.say(room, "Kim?", mention(kim));
  await ada.chatter(room, 30);
  const reader = await syncedReader(kim);
  const { homeserver } = reader.context;
  const { notifications } = homeserver;
  const offline = new HomeserverError({ kind: "Network", message: "offline" });
  // Replaces the method on the object that the reader itself uses, so just this one request fails
  // while syncing goes on.
  Object.assign(homeserver, { notifications: async () => Promise.reject(offline) });
  // No mention is known here yet, so the failure itself has to reach the caller; an empty page
  // would claim that there are none.
  await expect(reader.inboxMentions()).rejects.toBe(offline);
  Object.assign(homeserver, { notifications });
  // A network failure does not close the homeserver's list, so the next look asks again and finds
  // the mention.
  expect((await reader.inboxMentions()).mentions).toHaveLength(1);
});

test("mentions that fell into a gap of the sync are listed, also once all others were", async () => {
  const { kim, ada, room, reader } = await meeting();
  // This look reads the homeserver's list to its end, after which it would not be asked again
  // without a reason.
  expect((await reader.inboxMentions()).mentions).toHaveLength(1);
  const { homeserver, events } = reader.context;
  const { sync } = homeserver;
  const awake = Promise.withResolvers<void>();
  // Holds back each sync that starts from now on. One that is already under way still ends.
  Object.assign(homeserver, {
    sync: async (...question: Parameters<typeof sync>) => {
      await awake.promise;
      return sync(...question);
    },
  });
  // Travels with the sync that was under way. Once it is here, the next one is held and the
  // messages below pile up on the homeserver.
  const last = await ada.say(room, "the last before the night");
  await until(
    () => events.byId(last),
    (found) => found !== undefined,
  );
  await ada.say(room, "breakfast, Kim?", mention(kim));
  // So many messages after the mention that the next sync leaves it out and reports a gap.
  const ids = await ada.chatter(room, 120);
  awake.resolve();
  await until(
    () => events.byId(ids.at(-1) ?? ""),
    (found) => found !== undefined,
  );
  // The gap makes the inbox read the homeserver's list from its newest entry again, although its
  // end had been reached.
  expect((await reader.inboxMentions()).mentions).toMatchObject([
    { message: { preview: "breakfast, Kim?" } },
    { message: { preview: "before you came to this device" } },
  ]);
});

test("a reader who asked not to be disturbed hears no alerts; an invitation is one", async () => {
  const { kim, ada, room, reader } = await meeting();
  const alerts: Alert[] = [];
  await reader.followAlerts((alert) => void alerts.push(alert));
  await reader.setStatus("DoNotDisturb");
  await ada.say(room, "quiet?", mention(kim));
  // The total shows that the mention was taken in, so the empty list of alerts means silence and
  // not delay.
  await until(latest(reader.followUnreadTotal), (count) => count === 2);
  expect(alerts).toEqual([]);
  await reader.setStatus("Online");
  const other = await ada.createRoom({ name: "garden", invite: [kim] });
  await until(
    () => alerts,
    ({ length }) => length === 1,
  );
  // Exactly one alert: going back online must not deliver "quiet?" afterwards. An invitation has
  // no message to lead to, so it carries no event id.
  expect(alerts).toEqual([{ senderName: "Ada", body: "Invited you to garden", roomId: other }]);
});
