/*
 * Tests reading a room's history against a small simulated homeserver, with the real stores on a
 * database in memory. The server keeps one list of events with two orders, that of the sync and
 * that of the history, so events can come late. The tests mix syncs that leave gaps with pages and
 * opened events, then scroll up to the first message and compare the numbers in the store with all
 * that the server has told. Events are named by their number in the sync's order, which makes a
 * missing or misplaced one visible.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { MatrixEvent } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import { ChangeFeed } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import { Database } from "../storage/database.ts";
import { EventStore } from "../storage/event-store.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { EventSource } from "./event-source.ts";
import { clearLeftRooms } from "./left-rooms.ts";

const ROOM = "!room:x";
const changes = new ChangeFeed();

interface Told {
  readonly event: MatrixEvent;
  /** How many were told by the sync before it. */
  readonly stream: number;
  /** Its place in the history, which is another one for what came late. */
  readonly place: number;
}

/**
 * "s5" stands between events: 0 to 4 are before it and 5 is after it. "t5" is the place of an
 * event itself, which is left out in both directions, so a page that goes on from there does not
 * repeat it.
 */
const isBefore = ({ stream, place }: Told, position: string): boolean =>
  (position.startsWith("s") ? stream : place) < Number(position.slice(1));
const isAfter = ({ stream, place }: Told, position: string): boolean =>
  position.startsWith("s") ? stream >= Number(position.slice(1)) : place > Number(position.slice(1));

/**
 * A homeserver's room. Its sync tells events as they come and its history has them in their order; paging positions of the
 * sync ("s5") and of the history ("t5") lead into the history.
 */
function serverRoom(lateness: () => number) {
  // In the sync's order, so an event's index here equals its `stream` and the number in its id.
  const told: Told[] = [];
  /** What the reader may not see. A page is counted with it and comes without it. */
  const hidden = new Set<number>();
  const history = (): Told[] => told.toSorted((one, other) => one.place - other.place);
  const chunkOf = (found: readonly Told[]): MatrixEvent[] => found.map(({ event }) => event);
  return {
    told,
    hidden,
    grow(count: number): void {
      for (let added = 0; added < count; added += 1) {
        const stream = told.length;
        const event_id = `$${stream}`;
        const event = { event_id, type: "m.room.message", sender: "@a:x", origin_server_ts: Date.now(), content: {} };
        // Lateness moves an event back: number 60 with lateness 5 gets 54.99994, just before
        // number 55 at 54.999945. The tiny fraction keeps two events from sharing a place, which
        // paging by place could not tell apart.
        told.push({ event, stream, place: stream - lateness() - stream / 1e6 });
      }
    },
    homeserver: {
      async messages(_: string, { dir, from, limit, to }: { dir: string; from: string; limit: number; to?: string }) {
        const found =
          dir === "f"
            ? history().filter((one) => isAfter(one, from))
            : history().filter((one) => isBefore(one, from) && (!to || isAfter(one, to)));
        if (dir === "b") found.reverse();
        // The limit is applied before hidden events are taken out, and `end` comes from the full
        // page. So a page may be empty and still lead on; only where nothing lies beyond is there
        // no `end`.
        const page = found.slice(0, limit);
        const seen = page.filter(({ stream }) => !hidden.has(stream));
        return { chunk: chunkOf(seen), state: [], end: page.length > 0 ? `t${page.at(-1)?.place}` : undefined };
      },
      async context(_: string, eventId: string, { limit }: { limit: number }) {
        const all = history();
        const at = all.findIndex(({ event }) => event.event_id === eventId);
        // For number 50 of a history in order and a limit of 20 this gives 40 and 60. The events
        // before are then 47 down to 40: 48 and 49 are missing, though `start` and `end` span
        // them.
        const [from, to] = [Math.max(0, at - limit / 2), at + limit / 2];
        return {
          // As real ones do, it leaves out what was said in the same moment.
          events_before: chunkOf(all.slice(from, Math.max(from, at - 2))).reverse(),
          event: all[at]?.event,
          events_after: chunkOf(all.slice(at + 1, to + 1)),
          start: `t${all[from]?.place}`,
          end: `t${all[Math.min(to, all.length - 1)]?.place}`,
          state: [],
        };
      },
    },
  };
}

let database: Database;
let rooms: RoomStore;
let events: EventStore;
let room: number;

beforeEach(() => {
  database = new Database(":memory:", SESSION_TABLES);
  rooms = new RoomStore(database);
  events = new EventStore(database, new Vault(new Uint8Array(32)));
  room = rooms.ensure(ROOM);
});

const segments = () => database.all<{ segment: number }>("SELECT segment FROM segment WHERE room = ?", room);
/**
 * Turns ids such as "$12" back into 12, in the order of the store. The limit lies above what a
 * test can grow: at most 60 + 60 × 59 = 3600 events in the random one.
 */
const numbersIn = (segment: number): number[] =>
  events.page(room, segment, 10_000).map(({ event }) => Number(event.event_id.slice(1)));
/** Scrolls up from the newest message to the first one; gives all that lies there then. */
async function readBack(source: EventSource): Promise<readonly number[]> {
  // The live run is fetched anew after each page, since a page moves its beginning. It ends when
  // the run has no position before it, which is the history's first message.
  for (let live = events.live(room); live?.before !== undefined; live = events.live(room)) {
    await source.page(ROOM, live, "backwards", 50);
  }
  return numbersIn(events.live(room)?.segment ?? 0);
}

// `lateOneIn` 2 with `latest` 8 makes about half of the events late, by 0 to 8 places. With 1 and
// 0 the lateness is 0 throughout. `seeds` are the first and last seed, both included.
test.each([
  { history: "in order", latest: 0, lateOneIn: 1, toldAtOnce: 10, seeds: [1, 15] },
  { history: "in order, of which the sync tells much", latest: 0, lateOneIn: 1, toldAtOnce: 50, seeds: [1, 15] },
  { history: "with many that came late", latest: 8, lateOneIn: 2, toldAtOnce: 10, seeds: [380, 440] },
  { history: "of which the sync tells little", latest: 8, lateOneIn: 2, toldAtOnce: 5, seeds: [1, 50] },
  { history: "with some that came hours late", latest: 300, lateOneIn: 10, toldAtOnce: 10, seeds: [1, 30] },
])(
  "whatever is read of a history $history, and whenever the sync tells of it, nothing is left out",
  async ({ latest, lateOneIn, toldAtOnce, seeds: [first = 0, last = 0] }) => {
    for (let seed = first; seed <= last; seed += 1) {
      // All choices come from this state, so a seed that fails plays out the same way again. An
      // added or dropped draw changes every later choice of all seeds.
      let state = seed * 7919;
      const upTo = (count: number): number => {
        // `Math.imul` multiplies in 32 bits without losing low digits, and the mask keeps the
        // state from going negative. The low 8 bits are dropped below because they repeat after
        // few steps. The result runs from 0 to `count` - 1.
        state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
        return (state >> 8) % count;
      };
      const server = serverRoom(() => (upTo(lateOneIn) === 0 ? upTo(latest + 1) : 0));
      const context = { homeserver: server.homeserver, rooms, events, database, own: database, changes };
      const source = new EventSource(context as unknown as SessionContext);
      let synced = 0;
      /** An answer of the sync: all that has come since the last one, or after a long absence only the newest of it. */
      const sync = (): void => {
        // With 60 synced, 100 told and 10 at once, this gives 90, and the gap runs from "s60" to
        // "s90". With 65 told it stays at 60 and there is no gap.
        const from = Math.max(synced, server.told.length - toldAtOnce);
        const incoming = server.told.slice(from).map(({ event }) => ({ event }));
        const gap = from > synced ? { before: `s${from}`, since: synced === 0 ? undefined : `s${synced}` } : undefined;
        if (incoming.length > 0) events.appendLive(room, incoming, gap);
        synced = server.told.length;
      };
      server.grow(60);
      sync();
      for (let round = 0; round < 60; round += 1) {
        // Of ten numbers, two grow the room, two sync, one opens an event, three page backwards
        // and two forwards. A choice that is not possible falls to the next that is: with hours of
        // lateness a 4 pages backwards instead, if the run has a beginning to go on from.
        const choice = upTo(10);
        const run = events.segment(room, segments()[upTo(segments().length)]?.segment ?? 0);
        const limit = 1 + upTo(40);
        if (choice < 2) server.grow(upTo(60));
        else if (choice < 4) sync();
        else if (choice < 5 && latest < 100) await source.around(ROOM, `$${upTo(server.told.length)}`);
        else if (choice < 8 && run?.before !== undefined) await source.page(ROOM, run, "backwards", limit);
        else if (run?.after !== undefined) await source.page(ROOM, run, "forwards", limit);
        // What came late is filled in between.
        if (latest > 0) continue;
        // In a history in order each run must be without holes after every round: one that starts
        // at 12 goes on with 13 and 14. Two runs joined over a gap would show here at once.
        for (const { segment } of segments()) {
          const numbers = numbersIn(segment);
          expect(numbers, `seed ${seed}`).toEqual(numbers.map((_, index) => (numbers[0] ?? 0) + index));
        }
      }
      // Tells what has grown since the last sync, so that the comparison with all events is a fair
      // one.
      sync();
      const read = await readBack(source);
      const all = server.told.map(({ stream }) => stream);
      expect(
        read.toSorted((one, other) => one - other),
        `seed ${seed}`,
      ).toEqual(all);
      // With `latest` 8, number 60 may lie at index 44 but not at 43. With 0 each event must lie
      // exactly at its own number.
      const misplaced = read.filter((number, index) => Math.abs(number - index) > 2 * latest);
      expect(misplaced, `seed ${seed}`).toEqual([]);
      // The next seed uses the same room and begins with "$0" again, so its events would otherwise
      // count as known.
      database.run("DELETE FROM event");
      database.run("DELETE FROM segment");
    }
  },
);

test("reading on to the present leads over a stretch that the reader may not see", async () => {
  const server = serverRoom(() => 0);
  const context = {
    homeserver: server.homeserver,
    rooms,
    events,
    database,
    own: database,
    changes,
  } as unknown as SessionContext;
  const source = new EventSource(context);
  server.grow(400);
  // 200 hidden events in a row. With pages of 30, at least five in succession come back empty,
  // which must not be taken for the end of the history.
  for (let number = 100; number < 300; number += 1) server.hidden.add(number);
  await source.around(ROOM, "$50");
  const segment = events.placeOf("$50")?.segment ?? 0;
  for (let page = 0; page < 10; page += 1) {
    // Fetched anew for each page, since the run's end moves as it is read.
    const run = events.segment(room, segment);
    if (run) await source.page(ROOM, run, "forwards", 30);
  }
  expect(numbersIn(segment).at(-1)).toBe(399);
});

test("a message that came late can be opened amid those that the sync brought, and none of them is lost", async () => {
  // Only number 60 is late, by 5, and so lies between 54 and 55. The first sync brings 50 to 59,
  // so its place is amid them although no sync has told of it.
  const server = serverRoom(() => (server.told.length === 60 ? 5 : 0));
  const source = new EventSource({
    homeserver: server.homeserver,
    rooms,
    events,
    database,
    own: database,
    changes,
  } as unknown as SessionContext);
  const sync = (since?: string): void => {
    const from = server.told.length - 10;
    const news = server.told.slice(from).map(({ event }) => ({ event }));
    events.appendLive(room, news, { before: `s${from}`, since });
  };
  server.grow(60);
  sync();
  server.grow(90);
  await source.around(ROOM, "$60");
  // 150 events are told by now, so this brings 140 to 149 and leaves a gap from 60 on, in which
  // the opened message was told.
  sync("s60");
  expect((await readBack(source)).toSorted((one, other) => one - other)).toEqual(
    server.told.map(({ stream }) => stream),
  );
});

test("whoever comes back to a room that is being cleared finds all that was said there", async () => {
  const server = serverRoom(() => 0);
  // `synced` is already fulfilled and `closing` never aborts, so nothing outside the test holds
  // the clearing up or ends it.
  const context = {
    ...{ homeserver: server.homeserver, rooms, events, database, own: database, changes, userId: "@a:x" },
    ...{ synced: Promise.resolve(), closing: new AbortController().signal },
  } as unknown as SessionContext;
  const source = new EventSource(context);
  /** The newest messages come with the sync, and the reader scrolls up to the first one. */
  const readAll = async (): Promise<readonly number[]> => {
    const [from, since] = [server.told.length - 10, "s0"];
    const news = server.told.slice(from).map(({ event }) => ({ event }));
    events.appendLive(room, news, { before: `s${from}`, since });
    return readBack(source);
  };
  server.grow(500);
  expect(await readAll()).toHaveLength(500);

  const member = { type: "m.room.member", state_key: "@a:x", sender: "@a:x", origin_server_ts: 0 };
  rooms.setState(room, { ...member, content: { membership: "leave" } });
  const left = (): number => database.all("SELECT 1 FROM event").length;
  // The clearing is to be caught halfway: of 500 events fewer than 300 are left when it is ended,
  // and the room is then joined again with part of its history gone.
  const end = clearLeftRooms(context, { drop: async () => undefined }, () => left() < 300);
  await vi.waitFor(() => expect(left()).toBeLessThan(300));
  end();
  database.run("UPDATE room SET membership = 'join' WHERE number = ?", room);
  server.grow(100);
  // No event is late here, so the order is compared too, without sorting: 0 to 599, whether an
  // event was cleared before or not.
  expect(await readAll()).toEqual(server.told.map(({ stream }) => stream));
});
