/*
 * Feeds hand-made homeserver answers through `applySync` into in-memory stores and checks the room
 * summaries, invitations, rail and space lists that come out. `account` wires one set of stores to
 * one book, and its `sync` sends an answer along the same path for state, timeline, receipts and
 * account data. The book is opened before the first answer and then changes with each one, so the
 * order of the awaited syncs is part of what a test says. The small builders make events whose ids
 * come from one counter shared by all tests, while stores are new for each `account`.
 */
import { expect, test } from "vitest";
import { newSettings } from "../../testing/new-settings.ts";
import { watchAttention } from "../attention/room-attention.ts";
import type { BareEvent, Content, MatrixEvent } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import type { JoinedRoomSync, SyncAnswer } from "../session/answers.ts";
import { ChangeFeed } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import { Database } from "../storage/database.ts";
import { EventStore } from "../storage/event-store.ts";
import { OWN_TABLES } from "../storage/own-tables.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { showAccountData } from "../sync/own-step.ts";
import { applySync, syncPosition } from "../sync/sync-apply.ts";
import { followRail } from "./rail.ts";
import { openRoomBook } from "./room-book.ts";
import { followSpace } from "./space-tree.ts";

/**
 * The reader: `account` opens its session under this id, so receipts, mentions and invitations in
 * the tests are aimed at it.
 */
const KIM = "@kim:t";
const ADA = "@ada:t";
const BEN = "@ben:t";
const ROOM = "!room:t";

/**
 * Runs on across tests and is not set back, which keeps event ids unique. It also serves as the
 * default timestamp, so those events lie a few milliseconds after 1970 and in the order they were
 * built.
 */
let count = 0;
/**
 * Without `key` the `state_key` field is left out altogether, since its presence is what makes an
 * event a state event. An empty string is a real key and is kept. The default sender is Ada, so a
 * message built without naming anyone comes from somebody other than the reader.
 */
function event(
  type: string,
  content: object,
  { key, sender = ADA, time = count }: { key?: string; sender?: string; time?: number } = {},
): MatrixEvent {
  // The default `time` was taken before this line: the first event gets time 0 and the id $1.
  count += 1;
  const id = `$${count}`;
  return {
    event_id: id,
    type,
    sender,
    origin_server_ts: time,
    content,
    ...(key === undefined ? {} : { state_key: key }),
  } as MatrixEvent;
}
/**
 * Sender and state key are the same person, so this is somebody speaking for themselves. A missing
 * name leaves `displayname` out of the content: `member(ADA, undefined, "leave")` tells of a leave
 * that carries no name.
 */
const member = (userId: string, displayname?: string, membership = "join"): MatrixEvent =>
  event("m.room.member", { membership, ...(displayname ? { displayname } : {}) }, { key: userId, sender: userId });
const say = (body: string, sender = ADA): MatrixEvent =>
  event("m.room.message", { msgtype: "m.text", body }, { sender });
/**
 * A receipt without a `thread_id`, so it stands for the whole room and not for one thread.
 */
const read = (eventId: string): BareEvent => ({
  type: "m.receipt",
  content: { [eventId]: { "m.read": { [KIM]: { ts: 1 } } } },
});

/**
 * The book, the attention and `sync` must share these same stores and this one change feed; a book
 * on another feed would not hear what `applySync` writes.
 */
function account() {
  const database = new Database(":memory:", SESSION_TABLES);
  const stores = {
    userId: KIM,
    database,
    own: new Database(":memory:", OWN_TABLES),
    rooms: new RoomStore(database),
    events: new EventStore(database, new Vault(new Uint8Array(32))),
    changes: new ChangeFeed(),
  };
  // The cast hides that just these fields exist; anything else read from the context is undefined
  // at run time. Nobody keeps the controller, so `closing` does not abort during a test.
  const context = { ...stores, closing: new AbortController().signal } as Partial<SessionContext> as SessionContext;
  const book = openRoomBook(context, watchAttention(context));
  // `more` is spread last, so a `rooms` in it replaces the whole default and `room` is then
  // ignored: `sync({}, { rooms: { invite } })` says nothing about ROOM. Without one, even
  // `sync({}, ignore(ADA))` tells of ROOM as joined, with an empty update.
  const sync = (room: JoinedRoomSync, more: Partial<SyncAnswer> = {}): Promise<void> =>
    applySync({ next_batch: "next", rooms: { join: { [ROOM]: room } }, ...more }, syncPosition(stores.rooms), stores, {
      takeKeys: async () => undefined,
      // No event can be decrypted here, so an encrypted one has to be judged by what stands
      // outside its ciphertext.
      decrypt: async () => ({ locked: "keys" }),
      afterSync: () => undefined,
    });
  // `summary` looks the entry up at each call, because a summary held from before a sync would not
  // show what that sync changed.
  return { book, sync, context, summary: () => book.entries.get(ROOM)?.summary };
}

/**
 * Lists ROOM under each person: `direct(ADA, BEN)` gives both ids the same one-room list, which is
 * how `m.direct` describes a group conversation.
 */
const direct = (...people: string[]): Partial<SyncAnswer> => ({
  account_data: { events: [{ type: "m.direct", content: Object.fromEntries(people.map((id) => [id, [ROOM]])) }] },
});
/**
 * `joined` includes the reader, but the heroes leave them out: `counts(3, ADA, BEN)` is Kim and
 * two others.
 */
const counts = (joined: number, ...heroes: string[]) => ({ "m.joined_member_count": joined, "m.heroes": heroes });

// Each row holds a title, the update of ROOM, the rest of the answer and the expected part of the
// summary. Bots leave the name and the partner but stay in the count: with Kim, Ada and a service
// member, `memberCount` is 3 while `isGroupDm` is false. People who are only invited count too, so
// 1 joined and 2 invited make 3. A name is trimmed, and an empty one counts as no name.
test.each<[string, JoinedRoomSync, Partial<SyncAnswer>, object]>([
  [
    "by its own name",
    { state: { events: [event("m.room.name", { name: " Club " }, { key: "" }), member(ADA, "Ada")] } },
    {},
    { displayName: "Club", isDm: false, isPrivate: true },
  ],
  [
    "by the people in it",
    { summary: counts(3, ADA, BEN), state: { events: [member(ADA, "Ada"), member(BEN, "Ben")] } },
    {},
    { displayName: "Ada, Ben", isDm: false, memberCount: 3 },
  ],
  [
    "by the people in it also once it has lost its name",
    {
      state: { events: [event("m.room.name", { name: "Club" }, { key: "" }), member(ADA, "Ada"), member(BEN, "Ben")] },
      timeline: { events: [event("m.room.name", { name: "" }, { key: "" })] },
    },
    {},
    { displayName: "Ada, Ben", isDm: false },
  ],
  [
    "by the partner of a conversation",
    { summary: counts(2, ADA), state: { events: [member(KIM, "Kim"), member(ADA, "Ada")] } },
    direct(ADA),
    { displayName: "Ada", isDm: true, isGroupDm: false, partnerId: ADA },
  ],
  [
    "by whoever is in the conversation, though the reader's list names somebody else",
    { summary: counts(2, BEN), state: { events: [member(KIM), member(BEN, "Ben")] } },
    direct(ADA),
    { displayName: "Ben", isDm: true, partnerId: BEN },
  ],
  [
    "by a partner who has left",
    {
      summary: counts(1, ADA),
      state: { events: [member(KIM), member(ADA, "Ada")] },
      timeline: { events: [member(ADA, undefined, "leave")] },
    },
    direct(ADA),
    { displayName: "Ada", isDm: true, partnerId: ADA },
  ],
  [
    "by the members of a group conversation",
    { summary: counts(3, ADA, BEN), state: { events: [member(KIM), member(ADA, "Ada"), member(BEN, "Ben")] } },
    direct(ADA),
    { displayName: "Ada, Ben", isGroupDm: true, groupMemberIds: [ADA, BEN] },
  ],
  [
    "by those who were only asked into a group conversation, too",
    {
      summary: { ...counts(1, ADA, BEN), "m.invited_member_count": 2 },
      state: { events: [member(KIM), member(ADA, "Ada", "invite"), member(BEN, "Ben", "invite")] },
    },
    direct(ADA, BEN),
    { displayName: "Ada, Ben", isGroupDm: true, memberCount: 3 },
  ],
  [
    "without a bot that serves the conversation",
    {
      summary: counts(3, ADA, BEN),
      state: {
        events: [
          member(KIM),
          member(ADA, "Ada"),
          member(BEN, "Bridge"),
          event("io.element.functional_members", { service_members: [BEN] }, { key: "" }),
        ],
      },
    },
    direct(ADA),
    { displayName: "Ada", isGroupDm: false, partnerId: ADA, memberCount: 3 },
  ],
  [
    "by one who is called a servant where nobody else is, though the reader's list names somebody",
    {
      summary: counts(2, BEN),
      state: {
        events: [
          member(KIM),
          member(BEN, "Ben"),
          event("io.element.functional_members", { service_members: [BEN] }, { key: "" }),
        ],
      },
    },
    direct(ADA),
    { displayName: "Ben", partnerId: BEN, memberCount: 2 },
  ],
  [
    "without a bridge's bot that nothing marks as a bot",
    {
      summary: counts(3, ADA, BEN),
      state: {
        events: [
          member(KIM),
          member(ADA, "Ada (Telegram)"),
          member(BEN, "Bridge"),
          event("m.bridge", { bridgebot: BEN }, { key: "org.bridge://chat" }),
        ],
      },
    },
    direct(ADA),
    { displayName: "Ada (Telegram)", initials: "A", isGroupDm: false, partnerId: ADA, isBridged: true },
  ],
  [
    "as empty when nobody else is there",
    { state: { events: [member(KIM, "Kim")] } },
    {},
    { displayName: "Empty Room" },
  ],
])("a room is named %s", async (_, room, more, expected) => {
  const { sync, summary } = account();
  await sync(room, more);
  // Matches just the listed fields, so a row can leave out what it has no opinion on.
  expect(summary()).toMatchObject(expected);
});

test.each([
  ["a conversation", { is_direct: true }, { partnerId: BEN, isGroupDm: false }],
  ["a room without a name", {}, { isDm: false }],
])("an invitation to %s is from whoever sent it, whomever else its state names", async (_, content, expected) => {
  const { sync, summary } = account();
  const own = event("m.room.member", { membership: "invite", ...content }, { key: KIM, sender: BEN });
  // Ada comes first in the state on purpose: taking the first member found would name the wrong
  // person. Both events already have a key, so the fallback to an empty string does not come into
  // play.
  const state = [member(ADA, "Ada"), own].map((told) => ({ ...told, state_key: told.state_key ?? "" }));
  await sync({}, { rooms: { invite: { [ROOM]: { invite_state: { events: state } } } } });
  expect(summary()).toMatchObject({ displayName: "ben", inviter: "ben", ...expected });
});

test("whoever invites under the name of somebody in the reader's rooms has their id behind it", async () => {
  const { book, sync } = account();
  // Gives the book the names an inviter could borrow: "Kim" for the reader and "Hora Moss" for
  // Ada.
  await sync({ timeline: { events: [member(KIM, "Kim"), member(ADA, "Hora Moss")] } });
  // Reuses one room id, so each call replaces the invitation before it and returns the inviter as
  // shown after that sync.
  const inviterNamed = async (name: string, sender = "@eve:evil") => {
    const own = { ...event("m.room.member", { membership: "invite" }, { key: KIM, sender }), state_key: KIM };
    const events = [{ ...member(sender, name), state_key: sender }, own];
    await sync({}, { rooms: { invite: { "!i:evil": { invite_state: { events } } } } });
    return book.entries.get("!i:evil")?.summary.inviter;
  };
  // Nobody in the reader's rooms is called Eve yet, so the bare name will do. The same name needs
  // an id further down, once Ben has taken it.
  expect(await inviterNamed("Eve")).toBe("Eve");
  // The first letter is Cyrillic.
  expect(await inviterNamed("\u041dora  Moss")).toBe("\u041dora Moss (@eve:evil)");
  // Here the sender is Ada herself, so her own name is no borrowed one.
  expect(await inviterNamed("Hora Moss", ADA)).toBe("Hora Moss");
  // An id typed into the name is no proof: the sender's real id still follows at the end.
  expect(await inviterNamed(`Hora Moss (${ADA})`)).toBe(`Hora Moss (${ADA}) (@eve:evil)`);
  // The name has 9 + 80 = 89 characters, of which 30 are kept before the ellipsis. Without the
  // cut, padding could push the id out of view.
  expect(await inviterNamed(`Hora Moss${" .".repeat(40)}`)).toMatch(/^Hora Moss .{20}… \(@eve:evil\)$/);
  // Ben's new name in a shared room is what makes "EVE" a clash, and letter case does not tell the
  // two apart.
  await sync({ timeline: { events: [member(BEN, "Eve")] } });
  expect(await inviterNamed("EVE")).toBe("EVE (@eve:evil)");
  expect(await inviterNamed("kim")).toBe("kim (@eve:evil)");
});

test("a room that waits on Home with a mention of the reader counts what is said there after it", async () => {
  const { book, sync } = account();
  const settings = newSettings();
  settings.write("roomsPlacement", "HomeSection");
  // Gets one value for each time the rail is told, so `at(-1)` is what it shows now; undefined
  // means no room stands among the direct messages.
  const waiting: (number | undefined)[] = [];
  const rail = followRail(
    book,
    settings,
    () => undefined,
    ({ directMessages: [first] }) => {
      waiting.push(first?.room.unreadMessages);
    },
  );
  const mention = { body: "Kim?", "m.mentions": { user_ids: [KIM] } };
  await sync({ timeline: { events: [member(KIM), event("m.room.message", mention)] } });
  await sync({ timeline: { events: [say("there?")] } });
  // The mention and the plain message after it: 1 + 1 = 2.
  expect(waiting.at(-1)).toBe(2);
  settings.write("roomsPlacement", "Server");
  expect(waiting.at(-1), "it waits in a place of its own").toBeUndefined();
  // Once closed, the rail must not react to the setting going back. Were it still listening, the
  // last value would be a number again and not undefined.
  rail.close();
  settings.write("roomsPlacement", "HomeSection");
  expect(waiting.at(-1)).toBeUndefined();
});

test("a space's list is told anew when a channel's look changes, not with each message in a busy one", async () => {
  const { book, sync, context } = account();
  const space = {
    state: {
      events: [
        event("m.room.create", { type: "m.space" }, { key: "" }),
        event("m.space.child", { via: ["t"] }, { key: ROOM }),
        member(KIM),
      ],
    },
  };
  // The space names ROOM as its child before the account has joined ROOM, so the child link has to
  // wait for a room that comes with the next sync.
  await sync({}, { rooms: { join: { "!space:t": space } } });
  await sync({ timeline: { events: [member(KIM)] } });
  const told: unknown[] = [];
  // Stands in for the directory of rooms the reader could join: it has none and loads nothing, so
  // whatever is told comes from the book.
  const directory = {
    joinable: new Map(),
    forMembers: new Set<string>(),
    isUntold: () => false,
    follow: () => () => undefined,
    load: async () => undefined,
  };
  followSpace(context, book, directory, "!space:t", ({ rooms: [room] }) => {
    told.push([room?.isUnread, room?.unreadMentions]);
  });
  for (const body of ["one", "two", "three"]) await sync({ timeline: { events: [say(body)] } });
  const mention = event("m.room.message", { body: "Kim?", "m.mentions": { user_ids: [KIM] } });
  await sync({ timeline: { events: [mention] } });
  // Four syncs add just two tellings to the first state: "one" makes the channel unread, "two" and
  // "three" change neither field, and the mention raises the count to 1.
  expect(told).toEqual([
    [false, 0],
    [true, 0],
    [true, 1],
  ]);
});

test("the rail counts a room in no space from when its invitation is accepted", async () => {
  const { book, sync } = account();
  // Hides the `counts` helper of the module inside this test.
  const counts: number[] = [];
  followRail(
    book,
    newSettings(),
    () => undefined,
    ({ rooms }) => {
      counts.push(rooms.roomCount);
    },
  );
  const invitation = { ...event("m.room.member", { membership: "invite" }, { key: KIM }), state_key: KIM };
  await sync({}, { rooms: { invite: { [ROOM]: { invite_state: { events: [invitation] } } } } });
  await sync({ timeline: { events: [member(KIM)] } });
  // 0 is told at the start and 1 on joining. The invitation in between causes no telling at all,
  // or the list would be [0, 0, 1].
  expect(counts).toEqual([0, 1]);
});

test("what is unread follows receipts, edits, deletions and gaps, and not the reader's own words", async () => {
  const { sync, summary } = account();
  const unread = () => [summary()?.isUnread, summary()?.unreadMessages];
  const first = say("first");
  // The receipt comes in the same answer as the message it names, so the message must be known by
  // the time the receipt is counted.
  await sync({ timeline: { events: [member(KIM), first] }, ephemeral: { events: [read(first.event_id)] } });
  expect(unread()).toEqual([false, 0]);
  const second = say("second");
  // The topic is a state event between two messages and does not count, which leaves 2.
  await sync({ timeline: { events: [second, event("m.room.topic", { topic: "x" }, { key: "" }), say("third")] } });
  expect(unread()).toEqual([true, 2]);
  const edit = { "m.relates_to": { rel_type: "m.replace", event_id: second.event_id } };
  await sync({ timeline: { events: [event("m.room.message", { body: "* second", ...edit })] } });
  expect(unread()).toEqual([true, 2]);
  // Deleting "second" takes it off the count, from 2 to 1; the edit that pointed to it adds
  // nothing either.
  await sync({ timeline: { events: [{ ...event("m.room.redaction", {}), redacts: second.event_id }] } });
  expect(unread()).toEqual([true, 1]);
  // The reader's own message neither counts as unread nor marks "third" before it as read; that
  // takes the receipt below.
  const own = { ...say("my answer", KIM), unsigned: { transaction_id: "mine" } };
  await sync({ timeline: { events: [own] } });
  expect(unread()).toEqual([true, 1]);
  await sync({ ephemeral: { events: [read(own.event_id)] } });
  expect(unread()).toEqual([false, 0]);
  // After a gap only the homeserver knows how many there were.
  await sync({
    timeline: { events: [say("much later")], limited: true, prev_batch: "p" },
    unread_notifications: { notification_count: 40 },
  });
  // Counting the stored events would give far fewer, since the answer is `limited` and what came
  // before "much later" was not sent.
  expect(unread()).toEqual([true, 40]);
  const newest = say("newest");
  // This answer brings no `unread_notifications`, so the receipt alone has to clear the 40 taken
  // over from the homeserver.
  await sync({ timeline: { events: [newest] }, ephemeral: { events: [read(newest.event_id)] } });
  expect(unread()).toEqual([false, 0]);
});

/**
 * The content replaces the earlier list as a whole, so `ignore()` with nobody in it makes everyone
 * heard again.
 */
const ignore = (...people: string[]): Partial<SyncAnswer> => ({
  account_data: {
    events: [
      { type: "m.ignored_user_list", content: { ignored_users: Object.fromEntries(people.map((id) => [id, {}])) } },
    ],
  },
});

test("the invitations of somebody go when the reader ignores them, and are back once they are heard", async () => {
  const { book, sync } = account();
  const by = (sender: string) => {
    const invitation = event("m.room.member", { membership: "invite" }, { key: KIM, sender });
    return { invite_state: { events: [{ ...invitation, state_key: KIM }] } };
  };
  // Leaves ROOM out because the syncs that only carry account data also tell of it as joined.
  const invited = () => [...book.entries.keys()].filter((roomId) => roomId !== ROOM);
  await sync({}, { rooms: { invite: { "!a:t": by(ADA), "!b:t": by(BEN), "!c:t": by(ADA) } } });
  expect(invited()).toHaveLength(3);
  await sync({}, ignore(ADA));
  expect(invited()).toEqual(["!b:t"]);
  // The homeserver does not send the invitations again here, so Ada's two must have been kept
  // while they were hidden.
  await sync({}, ignore());
  expect(invited()).toHaveLength(3);
});

test("what somebody wrote waits no more once the reader ignores them, and waits again when they are heard", async () => {
  const { sync, summary } = account();
  const mentioning = { msgtype: "m.text", body: "Kim!", "m.mentions": { user_ids: [KIM] } };
  // Ada's mention and Ben's "hi" make 2 messages and 1 mention. Ignoring Ada leaves just Ben's,
  // hence [1, 0], and hearing her again has to bring the old numbers back from what is stored.
  await sync({ timeline: { events: [member(KIM), member(ADA), event("m.room.message", mentioning), say("hi", BEN)] } });
  const waiting = () => [summary()?.unreadMessages, summary()?.unreadMentions];
  expect(waiting()).toEqual([2, 1]);
  await sync({}, ignore(ADA));
  expect(waiting()).toEqual([1, 0]);
  await sync({}, ignore());
  expect(waiting()).toEqual([2, 1]);
});

test("somebody whose clock is years ahead neither hides what comes later nor mentions the reader for ever", async () => {
  const { sync, summary } = account();
  const unread = () => [summary()?.unreadMessages, summary()?.unreadMentions];
  const content = { body: "Kim!", "m.mentions": { user_ids: [KIM] } };
  // Fifty years ahead in milliseconds. If events were ordered by this clock, anything sent in the
  // next decades would seem older than the one already read.
  const ahead = event("m.room.message", content, { time: Date.now() + 50 * 365 * 86_400_000 });
  const receipt = (eventId: string): BareEvent => ({
    type: "m.receipt",
    content: { [eventId]: { "m.read": { [KIM]: { ts: Date.now() } } } },
  });
  await sync({ timeline: { events: [member(KIM), ahead] } });
  expect(unread()).toEqual([1, 1]);
  await sync({ ephemeral: { events: [receipt(ahead.event_id)] } });
  expect(unread()).toEqual([0, 0]);
  const later = event("m.room.message", { body: "later" }, { time: Date.now() + 60_000 });
  // The gap comes without a count from the homeserver, so `later` has to be found unread by its
  // place after the receipt, although its timestamp is far smaller than that of the event read
  // before.
  await sync({ timeline: { events: [later], limited: true, prev_batch: "p" } });
  expect(unread()[0]).toBe(1);
  await sync({ ephemeral: { events: [receipt(later.event_id)] } });
  expect(unread()).toEqual([0, 0]);
});

test("an edit from another room mentions nobody there", async () => {
  const { sync, summary } = account();
  const events = [member(KIM), ...Array.from({ length: 5 }, () => say("elsewhere"))];
  const relation = { "m.relates_to": { rel_type: "m.replace", event_id: events.at(-1)?.event_id } };
  // The edit is sent to ROOM but names a message that lives in "!other:t". The relation must not
  // be followed across rooms, or the mention would be counted for an event that no receipt in ROOM
  // can reach.
  const edit = event("m.room.message", { body: "* Kim!", "m.mentions": { user_ids: [KIM] }, ...relation });
  const elsewhere = { timeline: { events } };
  // Both rooms are joined in one answer, so the edited message is already stored when the edit
  // arrives.
  await sync({}, { rooms: { join: { "!other:t": elsewhere, [ROOM]: { timeline: { events: [member(KIM)] } } } } });
  await sync({ timeline: { events: [edit] }, ephemeral: { events: [read(edit.event_id)] } });
  expect(summary()).toMatchObject({ isUnread: false, unreadMentions: 0 });
});

test("mentions wait until they are read or deleted, whatever the reader has read in a thread", async () => {
  const { sync, summary } = account();
  const waiting = () => [summary()?.unreadMentions, summary()?.unreadMessages];
  const call = (body: string) =>
    event("m.room.message", { msgtype: "m.text", body, "m.mentions": { user_ids: [KIM] } });
  await sync({ timeline: { events: [member(KIM)] } });
  const [first, second] = [call("Kim?"), call("Kim!")];
  // One sync for each call, so the pair goes from [1, 1] to [2, 2].
  for (const [index, one] of [first, second].entries()) {
    await sync({ timeline: { events: [one] } });
    expect(waiting()).toEqual([index + 1, index + 1]);
  }
  await sync({ timeline: { events: [{ ...event("m.room.redaction", {}), redacts: first.event_id }] } });
  expect(waiting()).toEqual([1, 1]);

  // A receipt with a `thread_id` speaks for that thread alone. The second call is in the main
  // timeline, so it keeps waiting until the receipt without a thread below.
  const inThread = { [second.event_id]: { "m.read": { [KIM]: { ts: 1, thread_id: "$thread" } } } };
  await sync({ ephemeral: { events: [{ type: "m.receipt", content: inThread }] } });
  expect(waiting()).toEqual([1, 1]);
  await sync({ ephemeral: { events: [read(second.event_id)] } });
  expect(waiting()).toEqual([0, 0]);
});

test("a new name of the reader's makes no room one that they have just joined, nor does a new version", async () => {
  const { book, sync, context } = account();
  await sync({ state: { events: [member(KIM, "Kim")] } });
  const joined = book.entries.get(ROOM)?.since;
  await sync({ timeline: { events: [member(KIM, "Kimberly")] } });
  // `expect.any(Number)` is needed because two missing values would also be equal.
  expect([joined, book.entries.get(ROOM)?.since]).toEqual([expect.any(Number), joined]);
  // Overwrites the note of who made the stored summaries, so the next book does not take them as
  // they are but builds them anew; `since` has to outlive that.
  context.rooms.keep("rooms/summaries", "other rules");
  const updated = openRoomBook(context, watchAttention(context));
  expect(updated.entries.get(ROOM)?.since).toBe(joined);
});

test("votes, the end of a poll and a request to verify somebody are no messages that wait", async () => {
  const { sync, summary } = account();
  const joined = member(KIM);
  const poll = event("m.poll.start", {});
  const about = { "m.relates_to": { rel_type: "m.reference", event_id: poll.event_id } };
  const request = { msgtype: "m.key.verification.request", body: "Your client can't do this" };
  // Of these only the poll itself waits, so the count is 1 against the homeserver's 3. The
  // encrypted event stays locked, and just its open relation to the poll shows that it is no
  // message.
  const events = [
    joined,
    poll,
    event("m.poll.response", about),
    event("m.room.encrypted", about),
    event("m.poll.end", about),
    event("m.room.message", request),
  ];
  // The homeserver can't tell one encrypted event from another, and counts them all.
  await sync({ timeline: { events }, unread_notifications: { notification_count: 3 } });
  expect(summary()).toMatchObject({ isUnread: true, unreadMessages: 1 });
});

/**
 * The rail test above has a local of the same name that hides this helper there.
 */
const settings = (type: string, content: object): Partial<SyncAnswer> => ({
  account_data: { events: [{ type, content: content as Content }] },
});
// The last column is what the summary must hold once the data has come through. In the first row a
// count of 1 also shows that the message, told twice, was counted once.
test.each<[string, Partial<SyncAnswer>, object]>([
  ["a conversation", direct(ADA), { isDm: true, unreadMessages: 1 }],
  [
    "a mute",
    settings("m.push_rules", { global: { override: [{ rule_id: ROOM, enabled: true, actions: [] }] } }),
    { isMuted: true },
  ],
  ["who is ignored", settings("m.ignored_user_list", { ignored_users: { [ADA]: {} } }), { unreadMessages: 0 }],
])(
  "a step that is taken back leaves the rooms as they were, and comes through whole later: %s",
  async (_, data, there) => {
    const { book, sync, context, summary } = account();
    await sync({ summary: counts(2, ADA), state: { events: [member(KIM), member(ADA, "Ada")] } });
    const before = summary();
    // A derive step that throws makes the whole sync reject, so what was written before it has to
    // be undone, in the stores and in the book alike.
    const stop = context.changes.derive(() => {
      throw new Error("the disk is full");
    });
    const answer = { timeline: { events: [say("hello")] } };
    await expect(sync(answer, data)).rejects.toThrow("the disk is full");
    // Compares by identity: the very same summary object must still be there, not an equal one
    // built again.
    expect(summary()).toBe(before);
    stop();
    // Another one can get through before the homeserver tells the same again.
    await sync(answer);
    // The message and the account data now come in two steps instead of one, and must lead to the
    // same result.
    await sync({}, data);
    expect(summary()).toMatchObject(there);
    // A second book over the same stores must agree with the running one entry by entry and in the
    // same order. A difference would mean that memory and database had drifted apart.
    const again = openRoomBook(context, watchAttention(context));
    expect([...again.entries]).toEqual([...book.entries]);
  },
);

test("what the homeserver has yet to take shows at once, and no more after an end that came before", async () => {
  const { sync, summary, context } = account();
  await sync({ state: { events: [member(KIM), event("m.room.name", { name: "Club" }, { key: "" })] } });
  const favourite = () => ({ tags: { "m.favourite": {} } });
  // Shows the tag before any sync has confirmed it.
  showAccountData(context, "m.tag", favourite, ROOM);
  expect(summary()?.isPinned).toBe(true);
  // Just the room store is new, over the same database, as after a restart. The name is still
  // there, but the pin that was merely shown must not have been written into the stored entry.
  const restarted = { ...context, rooms: new RoomStore(context.database) };
  const { entries } = openRoomBook(restarted, watchAttention(restarted));
  expect(entries.get(ROOM)?.summary).toMatchObject({ isPinned: false, displayName: "Club" });
});

test("a closed conversation is back with the next message, whatever the clocks of its people say", async () => {
  const { book, sync } = account();
  const isClosed = () => book.entries.get(ROOM)?.isClosed;
  const tell = (time: number) => sync({ timeline: { events: [event("m.room.message", { body: "hi" }, { time })] } });
  const close = () => {
    // Read at the moment of closing, since `until` has to be the activity of the message that came
    // last.
    const content = { until: book.entries.get(ROOM)?.lastActivity };
    return sync({ account_data: { events: [{ type: "io.talvero.closed_conversation", content }] } });
  };
  await sync({ state: { events: [member(KIM), member(ADA, "Ada")] } }, direct(ADA));
  const nextYear = Date.now() + 365 * 86_400_000;
  // The last message claims to be a minute older than now, and so older than the activity the
  // conversation was closed at, yet it must open it again.
  for (const time of [nextYear, Date.now(), Date.now() - 60_000]) {
    await tell(time);
    // `lastActivity` may lie at most 10 ms past the present, even for a message dated next year. A
    // missing value falls back to `nextYear` and so fails the check.
    expect([isClosed(), (book.entries.get(ROOM)?.lastActivity ?? nextYear) <= Date.now() + 10]).toEqual([false, true]);
    await close();
    expect(isClosed()).toBe(true);
  }
});

test.each([
  ["the same build", "sources", "as stored"],
  ["another build", "another", "Club"],
])("an entry that %s stored", async (_, maker, name) => {
  const { sync, context } = account();
  await sync({ state: { events: [event("m.room.name", { name: "Club" }, { key: "" }), member(KIM)] } });
  // Changes the stored row behind the store's back, so "as stored" can only appear if the new book
  // reads that row; a rebuilt entry gets "Club" from the room's state.
  context.database.run("UPDATE room SET summary = json_set(summary, '$.summary.displayName', 'as stored')");
  // Decides which of the two happens: with "sources" the new book keeps the stored entry, with
  // "another" it builds the entry again.
  context.rooms.keep("rooms/summaries", maker);
  const book = openRoomBook(context, watchAttention(context));
  expect(book.entries.get(ROOM)?.summary.displayName).toBe(name);
});

test("a room tells that its reader may only read there for as long as that is so", async () => {
  const { sync, summary } = account();
  const told: unknown[] = [];
  // The reader is given no level and so stands at 0: a needed level of 50 shuts them out, 0 does
  // not. When writing is allowed the field is undefined, not false.
  for (const level of [0, 50, 0]) {
    await sync({ state: { events: [event("m.room.power_levels", { events_default: level }, { key: "" })] } });
    told.push(summary()?.isReadOnly);
  }
  expect(told).toEqual([undefined, true, undefined]);
});
