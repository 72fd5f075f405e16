/*
 * Drives the message search against a real store in a temporary folder, from taking events in to
 * the hits a reader gets. Events go into the offline room, whose store notes them as due; a search
 * or a background run then brings the index up to date, and the expectations look at hits, counts
 * and what is left to search. Room, index and folder are shared variables, made anew before a test
 * and closed and removed after it. Tests of the homeserver's part put stub methods on the room's
 * homeserver before they ask for results. Expected orders lean on `said` giving later messages a
 * later time unless a time is passed.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import type { SearchFilters, SearchHit, SearchSort } from "../../shared/core-port/reading.ts";
import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import type { MatrixEvent } from "../matrix-event.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { Database } from "../storage/database.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { EventSource } from "../timeline/event-source.ts";
import { filterOf } from "./byte-filter.ts";
import { keepIndexed } from "./index-upkeep.ts";
import { openSearch } from "./message-search.ts";
import { pieceOf, SearchIndex } from "./search-index.ts";

const ADA = "@ada:test";

let folder: string;
let room: ReturnType<typeof offlineRoom>;
let index: SearchIndex;

/**
 * Also called within a test after `room.close()`, to act as a restart on the same folder. The
 * index has to be made anew with the room, because it holds the old context and remembers which
 * blocks are unfolded.
 */
const open = (): void => {
  room = offlineRoom("!room:test", folder);
  index = new SearchIndex(room.context);
};

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "talvero-search-"));
  open();
});
// The store still has its files open in the folder, so it is closed before the folder goes.
afterEach(async () => {
  await room.close();
  rmSync(folder, { recursive: true, force: true });
});

interface Asked extends Partial<SearchFilters> {
  readonly sort?: SearchSort;
  readonly end?: AbortSignal;
}

/**
 * `sort` and `end` are taken out first, so that what remains in `filters` is filters alone. The
 * summaries hold nothing but a room id: the search reads no more of them and hands them back with
 * the hits.
 */
const started = (words: string, { sort = "Newest", end, ...filters }: Asked = {}, roomIds = [room.roomId]) =>
  openSearch(
    room.context,
    new EventSource(room.context),
    index,
    {
      rooms: roomIds.map((roomId) => ({ roomId }) as RoomSummary),
      words,
      sort,
      filters: { from: [], mentions: [], has: [], authorTypes: [], ...filters },
    },
    end ?? new AbortController().signal,
  );

/**
 * Joining the runs undoes the cut into matches and the rest. The texts here are short enough to
 * come whole, without the "…" that a cut would add.
 */
const textsOf = (hits: readonly SearchHit[]): readonly string[] =>
  hits.map(({ runs }) => runs.map(({ text }) => text).join(""));

/** The texts of all that is found. */
async function search(words: string, asked?: Asked): Promise<readonly string[]> {
  // Both "Coming" and "OnHomeserver" count as something left, so this also goes on where a reader
  // would be asked first. Later results contain the earlier ones, which is why the last alone is
  // used.
  const searching = started(words, asked);
  let results = await searching.next();
  while (results?.left) results = await searching.next();
  return results?.rooms.flatMap(({ hits }) => textsOf(hits)) ?? [];
}

/**
 * `content` comes after `more`, so a caller can change the time or the sender of an edit but not
 * what it replaces.
 */
const editOf = ({ event_id }: MatrixEvent, body: string, more: Partial<MatrixEvent> = {}): MatrixEvent =>
  said(`* ${body}`, {
    ...more,
    content: { "m.new_content": { msgtype: "m.text", body }, "m.relates_to": { rel_type: "m.replace", event_id } },
  });

const asked = (question: string): MatrixEvent =>
  said("", { type: "m.poll.start", content: { "m.poll": { question: { "m.text": [{ body: question }] } } } });

it("follows edits, deletions and keys that come late, each at once", async () => {
  const rose = said("a red rose");
  const sealed: MatrixEvent = { ...said(""), type: "m.room.encrypted", content: { session_id: "s" } };
  // The second event has no clear text yet, just the note that its keys are missing, so the first
  // search can't find it.
  room.take({ event: rose }, { event: sealed, clear: { locked: "keys" } }, { event: said("a tulip") });
  expect(await search("rose")).toEqual(["a red rose"]);

  // 90,000,000 ms are 25 hours, so the edit falls on another day than its message.
  const edit = editOf(rose, "a white rose", { origin_server_ts: rose.origin_server_ts + 90_000_000 });
  room.take({ event: edit });
  expect(await search("red")).toEqual([]);
  // The day is that of the message.
  const untilMs = rose.origin_server_ts + 1000;
  // The start of the range is included: the message is found from its very own time on. The next
  // search starts a second later and finds nothing, though the edit was sent after that.
  expect(await search("white", { fromMs: rose.origin_server_ts, untilMs })).toEqual(["a white rose"]);
  expect(await search("white", { fromMs: untilMs })).toEqual([]);

  const clear = { type: "m.room.message", content: { msgtype: "m.text", body: "a hidden rose" } };
  room.context.events.unlock(sealed, clear);
  // The hidden rose leads because its message is newer than the first one; the edit, a day later
  // still, does not move its message up.
  expect(await search("ROSE")).toEqual(["a hidden rose", "a white rose"]);

  const deletion = { type: "m.room.redaction", content: {} };
  // Without its edit the first message has its old words again, while the second one is gone for
  // good.
  for (const { event_id: redacts } of [edit, sealed])
    room.context.events.redact(room.room, said("", { ...deletion, redacts }));
  expect(await search("rose")).toEqual(["a red rose"]);
});

// An update that doesn't come up gives way to the version before it, which goes on with the same index.
it("keeps messages so that earlier versions find them too, and folds what these have written", async () => {
  const { context, room: number } = room;
  const events = [said("See https://example.org", { sender: ADA }), said("A Café")];
  room.take(...events.map((event) => ({ event })));
  // One call works for about 8 ms at most and then returns false if more is due, hence the loop.
  while (!index.refresh(0));
  // The layout that earlier versions read: number, room, time, sender, text and marks. The text is
  // in lower case after a blank but keeps its accents. A folded text follows as a seventh entry
  // just where it differs, so "a café" gets one and the link does not.
  const [link, cafe] = [" see https://example.org", " a café"].map((text, at) => [
    ...[at + 1, number, events[at]?.origin_server_ts, ADA, text, at === 0 ? ["Person", "Link"] : ["Person"]],
  ]);
  expect(index.read(0)).toEqual([link, [...(cafe ?? []), " a cafe"]]);
  // Pieces choose whole blocks, not messages: "café" stands in one of the two, yet both are given.
  expect(index.read(0, [pieceOf("café")])).toHaveLength(2);
  expect(index.nextDue()).toBeUndefined();

  const clear = Buffer.from(JSON.stringify([link, cafe]));
  // An earlier version's filter lacks the byte that marks folded texts. The sealed filter is
  // therefore shorter, and by that length the block is known as unfolded.
  const sealed = [filterOf(clear), clear].map((bytes) => context.vault.seal("search", bytes));
  context.database.run("INSERT OR REPLACE INTO search_text VALUES (0, ?, ?)", ...sealed);
  // The index before has already remembered that no block is unfolded, so it would not notice the
  // row just written.
  index = new SearchIndex(context);
  // No event is due here; block 0 is named because its texts are unfolded. The number 0 is a
  // block, unlike undefined.
  expect(index.nextDue()).toBe(0);
  expect(await search("cafe")).toEqual(["A Café"]);
  expect(index.nextDue()).toBeUndefined();
});

it("finds the newest messages also where the disk takes no index of them", async () => {
  room.take({ event: said("a rose") });
  await search("rose");
  // The block exists by now, and from here on writing it anew fails. The next message can then be
  // found just by merging what is due into the block in memory.
  room.context.database.run(
    "CREATE TEMP TRIGGER full BEFORE INSERT ON main.search_text BEGIN SELECT RAISE(FAIL, 'disk is full'); END",
  );
  room.take({ event: said("a café with a rose") });
  expect(await search("rose")).toEqual(["a café with a rose", "a rose"]);
  // The fold happens in memory too, so the accent is no hindrance where nothing can be written.
  expect(await search("cafe")).toEqual(["a café with a rose"]);
});

it("knows an account of before, and what came right before the process was killed", async () => {
  await room.close();
  rmSync(join(folder, "store.db"));
  // The steps ahead of the one that brings `search_due` give a store that knows nothing of the
  // index yet.
  const stepsBefore = SESSION_TABLES.slice(
    0,
    SESSION_TABLES.findIndex((step) => step.includes("search_due")),
  );
  new Database(join(folder, "store.db"), stepsBefore).close();
  const before = new Database(join(folder, "store.db"), stepsBefore);
  before.run("INSERT INTO room (number, room_id) VALUES (1, ?)", room.roomId);
  for (const [index, event] of [said("an old rose"), asked("Which rose?")].entries()) {
    before.run(
      `INSERT INTO event (room, segment, position, event_id, sender, time, type, event) VALUES (1, 1, ?, ?, ?, ?, ?, ?)`,
      index,
      event.event_id,
      event.sender,
      event.origin_server_ts,
      event.type,
      JSON.stringify(event),
    );
  }
  before.close();
  // Opening takes the store through the remaining steps, after which the messages already in it
  // have to be found as well.
  open();
  expect(await search("rose")).toEqual(["Which rose?", "an old rose"]);
  // No search runs between taking these and closing, so the index has not read them. That they are
  // due stands in the store and outlasts the restart.
  room.take({ event: said("a new rose") }, { event: asked("A rose or a tulip?") });
  await room.close();
  open();
  expect(await search("rose")).toEqual(["A rose or a tulip?", "a new rose", "Which rose?", "an old rose"]);
});

// Words match inside others, as "arden" in "garden", and all of them must occur. `has` takes
// either kind, but different filters must all hold. The quote in '"b' is escaped in a block, so it
// is looked for as \"b. "person" finds nothing although that mark stands in the block, and a
// mention of someone called "Link" does not count as a link.
it.each<[string, Asked, readonly string[]]>([
  ["party", {}, ["see the plan of the party", "Garden party", "a party in the garden"]],
  ["arden", {}, ["Garden party", "a party in the garden"]],
  ["party garden", { sort: "Oldest" }, ["a party in the garden", "Garden party"]],
  ["a party", { sort: "MostRelevant" }, ["a party in the garden", "see the plan of the party", "Garden party"]],
  ["花", {}, ["今日は花見"]],
  ['"b', {}, ['say "b\\c"']],
  ["dont", {}, []],
  ["don't", {}, ["they don’t"]],
  ["DON’T", {}, ["they don’t"]],
  ["", { from: ["@ben:test"] }, ["Garden party"]],
  ["garden", { from: [ADA] }, ["a party in the garden"]],
  ["", { mentions: ["@kim:test"] }, ["see the plan of the party"]],
  ["", { mentions: ["@kim:test", "@ben:test"], has: ["Link"] }, []],
  ["", { has: ["Link"] }, ["see https://example.org"]],
  ["", { has: ["Link", "Picture"] }, ["rose.png", "see https://example.org"]],
  ["", { authorTypes: ["Bot"] }, ["beep"]],
  ["", { pinned: true }, ["a party in the garden"]],
  ["person", {}, []],
])("finds %j with %j", async (words, filters, found) => {
  const pinned = said("a party in the garden");
  room.take(
    { event: pinned },
    { event: said("Garden party", { sender: "@ben:test" }) },
    {
      event: said("see the plan of the party", {
        content: { "m.mentions": { user_ids: ["@kim:test", "Link"] } },
      }),
    },
    { event: said("今日は花見") },
    { event: said('say "b\\c"') },
    { event: said("they don’t") },
    { event: said("see https://example.org") },
    { event: said("rose.png", { content: { msgtype: "m.image", url: "mxc://test/rose" } }) },
    { event: said("beep", { content: { msgtype: "m.notice" } }) },
  );
  const content = { pinned: [pinned.event_id] };
  // Pins are read from the room's state when the search looks through the index, so setting them
  // after the messages were taken is enough.
  room.context.rooms.setState(room.room, said("", { type: "m.room.pinned_events", state_key: "", content }));
  expect(await search(words, filters)).toEqual(found);
});

it("counts all of many, gives the newest first, whenever they came into the store, and then the others", async () => {
  const time = 1_800_000_000_000;
  // Times fall while numbers rise: the newest message came into the store first. Taking the last
  // block first would not do to find the newest 100.
  const events = Array.from({ length: 700 }, (_, at) => said(`rose ${at}`, { origin_server_ts: time - at }));
  room.take(...events.map((event) => ({ event })));
  const searching = started("rose");
  const first = await searching.next();
  // The first look stops at 100 hits, so this count is not yet the whole one.
  expect([first?.left, first?.rooms[0]?.count]).toEqual(["Coming", 100]);
  const whole = await searching.next();
  const texts = textsOf(whole?.rooms[0]?.hits ?? []);
  expect([whole?.left, whole?.rooms[0]?.count, texts.length, texts[0], texts[99]]).toEqual([
    ...[undefined, 700, 100, "rose 0", "rose 99"],
  ]);
  // The calls go one after the other, as the second starts where the first left off: 100 to 199,
  // then 200 to 299.
  const more = [await searching.moreIn(room.roomId), await searching.moreIn(room.roomId)];
  expect(more.flatMap(textsOf)).toEqual(Array.from({ length: 200 }, (_, at) => `rose ${at + 100}`));
  expect(await searching.next()).toBeUndefined();
  expect((await search("rose", { sort: "Oldest" }))[0]).toBe("rose 699");
  expect(await search("rose", { end: AbortSignal.abort() })).toEqual([]);
});

it("calls nothing whole that broke off", async () => {
  room.take({ event: said("a rose") });
  const searching = started("rose");
  // A generator that threw is finished and would answer undefined, which means that all was given.
  // `next` therefore starts a new run, and the one after the failure finds the rose.
  vi.spyOn(index, "blocks").mockImplementationOnce(() => {
    throw new Error("the disk can't be read");
  });
  await expect(searching.next()).rejects.toThrow();
  expect((await searching.next())?.rooms[0]?.count).toBe(1);
});

it("leaves every room its share, however busy another one is", async () => {
  const { context } = room;
  const quiet = context.rooms.ensure("!quiet:test");
  const old = Array.from({ length: 5 }, (_, at) => ({ event: said(`an old rose ${at}`) }));
  context.database.transaction(() => context.events.appendLive(quiet, old, undefined));
  room.take(...Array.from({ length: 300 }, (_, at) => ({ event: said(`rose ${at}`) })));
  const searching = started("rose", {}, [room.roomId, "!quiet:test"]);
  await searching.next();
  // The first results held the newest 100, all of the busy room. Now that room shows 20, its most
  // among several rooms. The quiet one's hits come after place 100, so it gets the 3 that each
  // room is sure of, and `moreIn` has the other two.
  const rooms = (await searching.next())?.rooms.map(({ count, hits }) => [count, hits.length]);
  expect(rooms).toEqual([
    [300, 20],
    [5, 3],
  ]);
  expect(textsOf(await searching.moreIn("!quiet:test"))).toEqual(["an old rose 1", "an old rose 0"]);
});

/** A homeserver that has endless roses, each page of them older than the one before. */
const endlessRoses = () => {
  // The first request carries no token and counts as page 0. Page n has one rose, n seconds before
  // the base time, and points to page n + 1.
  const search = vi.fn(async (_: object, from = "0") => {
    const event = said(`rose ${from}`, { origin_server_ts: 1_600_000_000_000 - Number(from) * 1000 });
    return { found: [{ roomId: room.roomId, event }], next_batch: `${Number(from) + 1}` };
  });
  // Looking up a writer fails, and the results have to come all the same.
  const member = async () => Promise.reject(new Error("nobody"));
  Object.assign(room.context.homeserver, { search, member });
  return search;
};

it("asks the homeserver for a part only, says so, and goes on from there when the reader wants it", async () => {
  room.takeBehindGap({ event: said("a new rose") });
  const asked = endlessRoses();
  // Pages 0 to 14 are too new for this limit; page 15 has the first rose that counts.
  const searching = started("rose", { untilMs: 1_600_000_000_000 - 14_500 });
  const states: unknown[] = [];
  for (let results = await searching.next(); states.length < 21; results = await searching.next()) {
    states.push([results?.left, results?.rooms[0]?.count ?? 0, asked.mock.calls.length]);
  }
  // One result comes ahead of each request. After 10 requests the reader is asked, and the next
  // call goes on with page 10. At the last state 19 requests have brought pages 0 to 18, of which
  // 15 to 18 match: 4 hits.
  expect([states[0], states[10], states[11], states[20]]).toEqual([
    ["Coming", 0, 0],
    ["OnHomeserver", 0, 10],
    ["Coming", 0, 10],
    ["Coming", 4, 19],
  ]);
});

it("asks the homeserver for little where there is enough to show, unless the oldest is asked for", async () => {
  room.takeBehindGap(...Array.from({ length: 100 }, (_, at) => ({ event: said(`a rose ${at}`) })));
  const asked = endlessRoses();
  const searching = started("rose");
  let results = await searching.next();
  expect([results?.left, results?.rooms[0]?.count]).toEqual(["Coming", 100]);
  while (results?.left === "Coming") results = await searching.next();
  // With 100 hits at hand a round ends after 3 requests, each with one rose: 103.
  expect([results?.left, results?.rooms[0]?.count, asked.mock.calls.length]).toEqual(["OnHomeserver", 103, 3]);
  // What is here says nothing about the oldest, so no "Coming" is given. The first results come
  // after a full round of 10 requests, pages 0 to 9.
  const oldest = await started("rose", { sort: "Oldest" }).next();
  expect([oldest?.left, textsOf(oldest?.rooms[0]?.hits ?? [])[0]]).toEqual(["OnHomeserver", "rose 9"]);
});

it("reads the room's history where its homeserver doesn't search", async () => {
  room.takeBehindGap({ event: said("a new rose") });
  Object.assign(room.context.homeserver, {
    search: async () => Promise.reject(new HomeserverError({ kind: "Refused", message: "disabled" })),
    // Without an `end` the history has reached its beginning, so the search can finish.
    messages: async () => ({ chunk: [said("an old rose", { origin_server_ts: 1 })], state: [] }),
  });
  expect(await search("rose")).toEqual(["a new rose", "an old rose"]);
});

it("reads an encrypted room's history, which no homeserver can search", async () => {
  const encryption = { algorithm: "m.megolm.v1.aes-sha2" };
  room.context.rooms.setState(room.room, said("", { type: "m.room.encryption", state_key: "", content: encryption }));
  room.takeBehindGap({ event: said("a new rose") });
  // The rose is on the second page, so the search must follow `end` past a page without a match.
  // The search below that is asked once stops before its first step, which leaves both pages to
  // the next one.
  const pages = [{ chunk: [said("a tulip", { origin_server_ts: 2 })], end: "2" }, { chunk: [said("an old rose")] }];
  Object.assign(room.context.homeserver, { messages: async () => ({ state: [], ...pages.shift() }) });
  const searching = started("rose");
  expect(await searching.next()).toMatchObject({ left: "Coming", rooms: [{ count: 1 }] });
  expect(await search("rose")).toHaveLength(2);
});

it("says that not all was searched where the homeserver is silent, and takes what comes late", async () => {
  room.takeBehindGap({ event: said("a new rose") });
  const answer = Promise.withResolvers<unknown>();
  const asked = vi.fn(() => answer.promise);
  Object.assign(room.context.homeserver, { search: asked, member: async () => Promise.reject(new Error("nobody")) });
  // The round's limit is measured with `performance` and the waiting with timers, so both must
  // move together.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const searching = started("rose");
  await searching.next();
  for (let tries = 1; tries <= 2; tries += 1) {
    // The promise is kept, not awaited, until the clock has moved; awaiting it first would hang.
    // The second try needs two calls, since its round begins with a "Coming".
    const late = tries === 1 ? searching.next() : searching.next().then(() => searching.next());
    await vi.advanceTimersByTimeAsync(10_000);
    expect(await late).toMatchObject({ left: "OnHomeserver", rooms: [{ count: 1 }] });
    // A silent request ends its round, so there is one for each try.
    expect(asked).toHaveBeenCalledTimes(tries);
  }
  vi.useRealTimers();
  // The answer names no next page, so the search ends with it. The old rose counts once, although
  // every request so far waits for this same answer.
  answer.resolve({ found: [{ roomId: room.roomId, event: said("an old rose", { origin_server_ts: 1 }) }] });
  let results = await searching.next();
  while (results?.left) results = await searching.next();
  expect(results?.rooms[0]?.count).toBe(2);
});

it("is brought up to date in the background", async () => {
  room.take(...Array.from({ length: 700 }, (_, at) => ({ event: said(`rose ${at}`) })));
  const end = keepIndexed(room.context, index);
  await vi.waitUntil(() => index.nextDue() === undefined, 30_000);
  end();
  // Block 0 has the numbers 0 to 255, and events are numbered from 1, which leaves 255.
  expect(index.read(0)).toHaveLength(255);
});

it("leaves no word of an encrypted message on the disk", async () => {
  const clear = { type: "m.room.message", content: { msgtype: "m.text", body: "chrysanthemum" } };
  room.take({ event: { ...said(""), type: "m.room.encrypted", content: {} }, clear });
  // The search makes the index write its block, without which the files would prove nothing about
  // it.
  expect(await search("chrysanthemum")).toEqual(["chrysanthemum"]);
  // The name's beginning also covers the files that SQLite keeps beside the database while it is
  // open.
  for (const file of readdirSync(folder).filter((name) => name.startsWith("store.db")))
    expect(readFileSync(join(folder, file)).includes("chrysanth")).toBe(false);
});
