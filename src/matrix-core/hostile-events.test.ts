/*
 * Lets the core log in to a fake homeserver that fills its sync answers and history pages with
 * randomly spoilt events, and checks that the good messages set among them still get through.
 * hostility() makes the events from a seed, syncAnswer() puts them into sync answers, and answer()
 * serves those along with replies to other requests. The body of a good message names its round or
 * the endpoint that brought it, which is how the test knows what arrived. Errors logged on the way
 * gather in problems, which must be empty at the end.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import type { MemberGroups } from "../shared/core-port/people.ts";
import { startLog } from "../shared/log.ts";
import { type CoreFolder, coreFolder } from "../testing/core-run.ts";
import { type FakeHomeserver, openFakeHomeserver, type Question } from "../testing/fake-homeserver.ts";
import { allFound, followRoom, followRows } from "../testing/open-messages.ts";
import { until } from "../testing/plain-session.ts";

/** Hostile sync answers, and where their numbers begin: a change of what the core reads deserves thousands of them, once. */
const [ROUNDS, SEED] = [25, 0];

/**
 * Kim is the account that logs in, Ada sends the messages that have to arrive, and Eve is the
 * sender of the generated events until spoiling changes that.
 */
const [KIM, ADA, EVE] = ["@kim:test", "@ada:test", "@eve:test"];
/**
 * The good messages of the sync go to TALK, SECRET gets an encryption event at the head of its
 * timeline, and SPACE gets an odd value in place of a whole timeline.
 */
const [TALK, SECRET, SPACE] = ["!talk:test", "!secret:test", "!space:test"];
/** A room with more history than a sync brings. */
const LONG = "!long:test";

type Json = null | boolean | number | string | readonly Json[] | { readonly [name: string]: Json };
type Parts = { [name: string]: Json };

/** Stands for a number that JSON can say, and JavaScript can't write. */
const ENDLESS = "endless";
/**
 * Written as text and parsed, so that no recursion is needed to build it: deep(2) is
 * {"a":{"a":0}}.
 */
const deep = (levels: number): Json => JSON.parse(`${'{"a":'.repeat(levels)}0${"}".repeat(levels)}`);
/**
 * Values of every JSON type, chosen for the edges of each: an integer too large to be held
 * exactly, names that plain objects inherit, half of a surrogate pair, a string of 25,000
 * characters, and an object nested 3000 levels deep.
 */
const ODD: readonly Json[] = [
  null,
  true,
  0,
  -1.5,
  2 ** 60,
  1.7e18,
  ENDLESS,
  "",
  "constructor",
  "__proto__",
  "m.room.member",
  "\ud800\0\u202e",
  "@\0:",
  "long ".repeat(5000),
  [],
  [null, 7, {}],
  {},
  { "": null, constructor: 7 },
  deep(3000),
];

/**
 * Non-empty strings are left out because they would pass as event ids, and drawing one twice would
 * give two events the same id.
 */
const NO_IDS = ODD.filter((odd) => typeof odd !== "string" || odd === "");

const cipher = {
  algorithm: "m.megolm.v1.aes-sha2",
  ciphertext: "AwgA",
  session_id: "S",
  sender_key: "K",
  device_id: "D",
};
/**
 * The target has the form of the ids that event() below hands out, "$odd", round and count, so
 * relations point at the first event made in round 1.
 */
const about = (rel_type: string) => ({ "m.relates_to": { rel_type, event_id: "$odd 1 1", key: "👍" } });
const poll = { question: { "m.text": "?" }, kind: "m.disclosed", answers: [{ "m.id": "a", "m.text": "A" }] };
const MESSAGES: readonly (readonly [string, Parts])[] = [
  [
    "m.room.message",
    { msgtype: "m.text", body: "**a**", format: "org.matrix.custom.html", formatted_body: "<b>a</b>" },
  ],
  [
    "m.room.message",
    { msgtype: "m.image", body: "a", url: "mxc://a/b", info: { w: 1, h: 1, size: 1, mimetype: "a/b" } },
  ],
  ["m.room.message", { msgtype: "m.text", body: "* b", "m.new_content": { body: "b" }, ...about("m.replace") }],
  ["m.room.message", { msgtype: "m.text", body: KIM, "m.mentions": { user_ids: [KIM] }, ...about("m.thread") }],
  ["m.room.message", { msgtype: "m.key.verification.request", from_device: "D", methods: ["m.sas.v1"], to: KIM }],
  ["m.key.verification.start", { from_device: "D", method: "m.sas.v1", ...about("m.reference") }],
  ["m.room.encrypted", cipher],
  ["m.reaction", about("m.annotation")],
  ["m.room.redaction", { redacts: "$odd 1 2" }],
  ["m.sticker", { body: "a", url: "mxc://a/b", info: {} }],
  ["m.poll.start", { "m.poll": poll, "m.text": [{ body: "?" }] }],
  ["m.poll.response", { "m.selections": ["a"], ...about("m.reference") }],
];
/**
 * Type, state key and content, in that order. The state keys count as much as the contents: "eve"
 * is no full user id, and "constructor" as a type would find an inherited member in a lookup on a
 * plain object.
 */
const STATE: readonly (readonly [string, string, Parts])[] = [
  ["m.room.member", EVE, { membership: "join", displayname: "Eve", avatar_url: "mxc://a/b" }],
  ["m.room.member", "eve", { membership: "invite" }],
  ["m.room.create", "", { room_version: "12", additional_creators: [EVE] }],
  ["m.room.name", "", { name: "a" }],
  ["m.room.topic", "", { topic: "a" }],
  ["m.room.avatar", "", { url: "mxc://a/b" }],
  ["m.room.canonical_alias", "", { alias: "#a:test", alt_aliases: ["#b:test"] }],
  ["m.room.power_levels", "", { users: { [EVE]: 50 }, events: { "m.room.name": 50 }, notifications: { room: 50 } }],
  ["m.room.join_rules", "", { join_rule: "restricted", allow: [{ type: "m.room_membership", room_id: SPACE }] }],
  ["m.room.history_visibility", "", { history_visibility: "shared" }],
  ["m.room.tombstone", "", { body: "a", replacement_room: "!b:test" }],
  ["m.room.pinned_events", "", { pinned: ["$odd 1 1"] }],
  ["m.space.child", "!a:test", { via: ["test"], order: "a", suggested: true }],
  ["m.space.parent", SPACE, { via: ["test"], canonical: true }],
  ["constructor", "", {}],
];
/**
 * Events that come without id and timestamp. One list serves ephemeral events, account data,
 * presence and to-device messages alike, so each of these places also gets kinds that belong in
 * another.
 */
const BARE: readonly (readonly [string, Parts])[] = [
  ["m.typing", { user_ids: [EVE] }],
  ["m.receipt", { "$odd 1 1": { "m.read": { [EVE]: { ts: 1, thread_id: "main" } } } }],
  ["m.presence", { presence: "online", status_msg: "a", last_active_ago: 1 }],
  ["m.tag", { tags: { "m.favourite": { order: 0.5 } } }],
  ["m.fully_read", { event_id: "$odd 1 1" }],
  ["m.direct", { [EVE]: ["!a:test"] }],
  ["m.ignored_user_list", { ignored_users: { "@b:test": {} } }],
  ["m.push_rules", { global: { override: [{ rule_id: "a", enabled: true, actions: ["notify"], conditions: [] }] } }],
  ["m.room_key", { algorithm: "m.megolm.v1.aes-sha2", room_id: SECRET, session_id: "S", session_key: "K" }],
  [
    "m.room.encrypted",
    { algorithm: "m.olm.v1.curve25519-aes-sha2", sender_key: "K", ciphertext: { K: { type: 0, body: "a" } } },
  ],
  ["m.key.verification.request", { from_device: "D", transaction_id: "T", methods: ["m.sas.v1"], timestamp: 1 }],
  ["m.secret.request", { action: "request", name: "a", request_id: "R", requesting_device_id: "D" }],
];

/** The same numbers for the same seed, so that a fault can be found again. */
function randomFrom(seed: number): (below: number) => number {
  // The state stays a 32-bit integer through "| 0", and ">>> 0" makes the result unsigned before
  // the remainder is taken, so the answer lies between 0 and below - 1. With below at 0 it would
  // be NaN.
  let state = seed;
  return (below) => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below;
  };
}

/** Events of every kind that the core reads, most with something about them that no honest server sends. */
function hostility(round: number) {
  const random = randomFrom(SEED + round);
  const oneOf = <Value>(values: readonly Value[]): Value => values[random(values.length)] as Value;
  // An array gets an odd element added, and what is neither array nor object becomes an odd value.
  // An object has one name dropped (1 in 4), overwritten with an odd value (1 in 4) or spoilt
  // further inside (1 in 2). It copies instead of changing its argument, as the templates above
  // serve all rounds.
  const spoil = (value: Json): Json => {
    if (typeof value !== "object" || value === null) return oneOf(ODD);
    if (Array.isArray(value)) return [...value, oneOf(ODD)];
    // The three extra names may be missing from the object. Then there is nothing to descend into,
    // and an odd value is put under the new name.
    const name = oneOf([...Object.keys(value), "unsigned", "state_key", "constructor"]);
    const { [name]: old = null, ...others } = value as Parts;
    return random(4) === 0 ? others : { ...others, [name]: random(3) === 0 ? oneOf(ODD) : spoil(old) };
  };
  // One event in five stays whole, so that well-formed events are mixed with the spoilt ones.
  const maybeSpoilt = (event: Parts): Parts => (random(5) === 0 ? event : (spoil(event) as Parts));
  let count = 0;
  const event = (type: string, content: Parts, more: Parts = {}): Json => {
    count += 1;
    const unsigned = { age: 1, "m.relations": { "m.thread": { count: 1, latest_event: {} }, "m.replace": {} } };
    // The id is added after the spoiling, so spoil() can't touch it, and apart from the one in
    // thirty that gets no proper id the events stay distinct.
    const event = maybeSpoilt({ type, sender: EVE, origin_server_ts: Date.now(), content, unsigned, ...more });
    // An id that another event has already would say that the two are one.
    return { event_id: random(30) === 0 ? oneOf(NO_IDS) : `$odd ${round} ${count}`, ...event };
  };
  const some = <Value>(make: () => Value): Value[] => Array.from({ length: 12 }, make);
  const state = (): Json => {
    const [type, state_key, content] = oneOf(STATE);
    return event(type, content, { state_key });
  };
  return {
    oneOf,
    events: () => some(() => (random(2) === 0 ? state() : event(...oneOf(MESSAGES)))),
    state: () => some(state),
    encryption: () => event("m.room.encryption", { ...cipher, rotation_period_ms: 1 }, { state_key: "" }),
    bare: () =>
      some(() => {
        const [type, content] = oneOf(BARE);
        return maybeSpoilt({ type, sender: EVE, content });
      }),
  };
}

/**
 * JSON.stringify would write Infinity as null. So the quoted word is replaced in the finished text
 * by 1e999, which is valid JSON and which JSON.parse reads as Infinity.
 */
const json = (value: unknown): string => JSON.stringify(value).replaceAll(`"${ENDLESS}"`, "1e999");
const joined = (who: string): Json => ({
  event_id: `$joined ${who}`,
  type: "m.room.member",
  state_key: who,
  sender: who,
  origin_server_ts: 1,
  content: { membership: "join" },
});
/**
 * The id follows from the body, "good 1" becoming "$good 1", so the test can open or expect a
 * message by an id that it knows beforehand.
 */
const good = (body: string): Json => ({
  event_id: `$${body}`,
  type: "m.room.message",
  sender: ADA,
  origin_server_ts: Date.now(),
  content: { msgtype: "m.text", body },
});

/** The first answer brings the rooms; each later one is hostile, but for one message. Then nothing more happens. */
function syncAnswer(round: number): object {
  if (round === 0) {
    // Ada joins all four rooms here, and no later state event has her as its state key. That is
    // why the member list can be expected to name her after all the rounds.
    const state = { events: [joined(KIM), joined(ADA)] };
    const timeline = { events: [], limited: true, prev_batch: "before" };
    const join = { [TALK]: { state }, [SECRET]: { state }, [SPACE]: { state }, [LONG]: { state, timeline } };
    return { next_batch: "1", rooms: { join } };
  }
  const { events, state, encryption, bare, oneOf } = hostility(round);
  // A function, so that each room draws its own values. As all draws come from one sequence,
  // changing their order or number changes what a given seed produces from there on.
  const room = () => ({
    state: { events: state() },
    ephemeral: { events: bare() },
    account_data: { events: bare() },
    summary: { "m.heroes": oneOf(ODD), "m.joined_member_count": oneOf(ODD) },
    unread_notifications: { notification_count: oneOf(ODD), highlight_count: oneOf(ODD) },
  });
  return {
    next_batch: `${round + 1}`,
    rooms: {
      join: {
        [TALK]: { ...room(), timeline: { events: [...events(), good(`good ${round}`), ...events()] } },
        [SECRET]: {
          ...room(),
          timeline: { events: [encryption(), ...events()], limited: oneOf(ODD), prev_batch: oneOf(ODD) },
        },
        [SPACE]: { ...room(), timeline: oneOf(ODD) },
        "!odd:test": oneOf(ODD),
      },
      invite: { [`!invited ${round}:test`]: { invite_state: { events: state() } }, "!odd:test": oneOf(ODD) },
      knock: oneOf(ODD),
      leave: { "!left:test": room() },
    },
    presence: { events: bare() },
    account_data: { events: bare() },
    to_device: { events: bare() },
    device_lists: { changed: [EVE, oneOf(ODD)], left: oneOf(ODD) },
    device_one_time_keys_count: { signed_curve25519: oneOf(ODD) },
    device_unused_fallback_key_types: oneOf(ODD),
  };
}

let folder: CoreFolder;
let homeserver: FakeHomeserver;
let problems: string[];
let stopLog: () => void;
let asked: number;

beforeEach(async () => {
  folder = coreFolder();
  problems = [];
  asked = 0;
  // A failed sync counts as a problem at whatever level it is logged, since the core could try
  // again and the test would otherwise pass.
  stopLog = startLog(({ level, category, message, fields }) => {
    if (level !== "error" && message !== "a sync failed") return;
    problems.push(`${category}: ${message} ${(fields.error as Error | undefined)?.stack}`);
  });
  homeserver = await openFakeHomeserver(answer);
});
afterEach(async () => {
  await folder.remove();
  await homeserver.close();
  stopLog();
});

function answer({ path, query }: Question) {
  if (path === "/sync") {
    // The token is the number of the round: no token gives round 0, whose answer names "1", which
    // brings round 1, and so on.
    const round = Number(query.get("since") ?? 0);
    // After round 25 the token is "26", and the promise returned for it never settles, like a long
    // poll during which nothing happens.
    return round > ROUNDS ? new Promise<never>(() => undefined) : json(syncAnswer(round));
  }
  // Only one of the two groups can match, and join() turns the other into an empty string, so door
  // is the bare name, such as "messages" or "search".
  const door = /^\/rooms\/!talk:test\/(\w+)|^\/(search|notifications)/.exec(path)?.slice(1).join("");
  if (door === undefined) return undefined;
  asked += 1;
  // Seeds far above those of the sync rounds give these replies events of their own, with ids that
  // no sync has used.
  const { events, state } = hostility(100_000 + asked);
  const chunk = [...events(), good(`found by ${door}`), ...events()];
  switch (door) {
    case "context": {
      // Before the room's creation nothing would be asked for.
      const events_before = [...events(), good("before")];
      return json({ event: good("found by context"), events_before, state: state(), start: "start" });
    }
    case "search": {
      // The room id is set last, so that spoiling can't move a result out of the room that was
      // searched.
      const results = chunk.map((event) => ({ result: { ...(event as Parts), room_id: LONG } }));
      return json({ search_categories: { room_events: { results } } });
    }
    case "notifications":
      return json({ notifications: chunk.map((event) => ({ event, room_id: TALK, ts: 1 })) });
    default:
      // Serves messages, relations and threads, which all carry their events in chunk.
      return json({ chunk, state: state() });
  }
}

test("whatever a stranger's server sends, the sync goes on and every message beside it can be read", async () => {
  const session = await (await folder.open()).loginWithPassword(homeserver.address, "kim", "password");
  const talk = await followRoom(session, TALK);
  await until(talk.texts, (texts) => texts.includes(`good ${ROUNDS}`), 100_000);
  const arrived = talk.texts().filter((text) => text.startsWith("good "));
  // Compares the whole list, so a message that was lost, doubled or out of order fails too.
  expect(arrived).toEqual(Array.from({ length: ROUNDS }, (_, index) => `good ${index + 1}`));

  // Opening at an event calls for its context, paging back from there for messages, the thread for
  // relations and the thread list for threads. Each adds a good message that the search further
  // down relies on.
  const around = followRows(await session.openTimeline(TALK, "$found by context"));
  await around.reach((rows) => rows.some(({ body }) => body === "found by context"));
  await around.timeline.paginateBackwards(50);
  await around.reach((rows) => rows.some(({ body }) => body === "found by messages"));
  const thread = followRows(await session.openThread(TALK, "$good 1"));
  await thread.timeline.paginateBackwards(50);
  await session.openThreadList(TALK).then((list) => list.loadMore());
  const members: MemberGroups[] = [];
  const follower = session.followMembers(TALK, (groups) => members.push(groups));
  // Checked without waiting, so the first groups have to be handed over within followMembers
  // itself.
  expect(JSON.stringify(members)).toContain(ADA);
  follower.close();
  const place = { kind: "Server" } as never;
  const filters = { from: [], mentions: [], has: [], authorTypes: [] };
  const hits = async (roomId: string): Promise<readonly string[]> => {
    const first = await session.searchMessages(place, roomId, "found", filters, "Newest");
    const { rooms } = await allFound(session, first);
    return rooms.flatMap((room) => room.hits.map(({ eventId }) => eventId));
  };
  // These two were never part of a sync. They are found because the steps above fetched them, so
  // the search must come after those.
  expect(await hits(TALK)).toEqual(expect.arrayContaining(["$found by relations", "$found by threads"]));
  expect(await hits(LONG)).toEqual(["$found by search"]);
  const { mentions } = await session.inboxMentions();
  expect(mentions.map(({ eventId }) => eventId)).toContain("$found by notifications");
  // Stays last, so that it covers the errors of all the steps before it.
  expect(problems).toEqual([]);
});
