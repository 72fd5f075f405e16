/*
 * Checks that paging back through a room brings up all its messages when some come late, when
 * stored events were cleared or when pages are short. A LateServer answers both the sync, whose
 * events are appended to the store, and the message requests. The tests spelled out here page back
 * until the timeline reports its start, then compare the texts seen with the server's event ids;
 * the wandering ones leave that to a helper whose list must be empty.
 */
import { expect, test, vi } from "vitest";
import { LateServer } from "../../testing/late-server.ts";
import { offlineRoom } from "../../testing/offline-room.ts";
import { wander } from "../../testing/wandering-reader.ts";
import { clearLeftRooms } from "./left-rooms.ts";

test.each([
  { history: "in order", lateOneIn: 1, latest: 0, toldAtOnce: 50 },
  { history: "in which many come late", lateOneIn: 2, latest: 8, toldAtOnce: 10 },
  { history: "in which some come hours late", lateOneIn: 10, latest: 300, toldAtOnce: 10 },
])("however somebody wanders through a history $history, nothing is missing there in the end", async (kind) => {
  for (let seed = 1; seed <= 15; seed += 1) expect(await wander(seed, kind)).toEqual([]);
});

test("whoever comes back to a room that is being cleared finds all that was said there", async () => {
  const { context, room, open, close } = offlineRoom();
  const server = new LateServer();
  const messages = async (_: string, query: Parameters<LateServer["messages"]>[0]) => server.messages(query);
  Object.assign(context.homeserver, { messages });
  const { database, events, rooms, userId } = context;
  /** The newest messages come with the sync, and the reader scrolls up to the first one. */
  const readAll = async (): Promise<readonly string[]> => {
    // Only the ten newest come with the sync. The batch token is stored along with them, as it
    // marks where reading back goes on.
    const { events: news = [], prev_batch: before } = server.sync(undefined, 10)?.timeline ?? {};
    database.transaction(() => {
      events.appendLive(
        room,
        news.map((event) => ({ event })),
        { before, since: "" },
      );
    });
    const chat = await open();
    // Texts are gathered after each page, and the set drops those that several pages show.
    const texts = new Set<string>();
    for (let isAll = false; !isAll; ) {
      isAll = await chat.timeline.paginateBackwards(100);
      for (const text of chat.texts()) texts.add(text);
    }
    await chat.timeline.close();
    return [...texts].toSorted();
  };
  for (let said = 0; said < 500; said += 1) server.say();
  expect(await readAll()).toEqual(server.eventIds.toSorted());

  const member = { type: "m.room.member", state_key: userId, sender: userId, origin_server_ts: 0 };
  rooms.setState(room, { ...member, content: { membership: "leave" } });
  database.run("UPDATE room SET membership = 'leave' WHERE number = ?", room);
  const left = (): number => database.all("SELECT 1 FROM event").length;
  const cleared = { ...context, synced: Promise.resolve() };
  const end = clearLeftRooms(cleared, { drop: async () => undefined }, () => left() < 300);
  // All 500 messages were stored by the first reading, so fewer than 300 rows means that the
  // clearing has begun to take effect.
  await vi.waitFor(() => expect(left()).toBeLessThan(300));
  end();
  database.run("UPDATE room SET membership = 'join' WHERE number = ?", room);
  // Of these 100 the next sync brings ten, so the other 90 have to be read back across the gap, as
  // do the cleared ones.
  for (let said = 0; said < 100; said += 1) server.say();
  expect(await readAll()).toEqual(server.eventIds.toSorted());
  await close();
});

test("what came late in a gap is there also where a page of the homeserver's holds only a part of it", async () => {
  const { context, room, open, close } = offlineRoom();
  const server = new LateServer();
  // A page holds at most 100 events, however many are asked for, so the gap below cannot be filled
  // in one go.
  const messages = async (_: string, query: Parameters<LateServer["messages"]>[0]) =>
    server.messages({ ...query, limit: Math.min(100, query.limit) });
  Object.assign(context.homeserver, { messages });
  const sync = (since: string | undefined, limit: number): void => {
    const { events = [], prev_batch: before } = server.sync(since, limit)?.timeline ?? {};
    const incoming = events.map((event) => ({ event }));
    context.database.transaction(() => context.events.appendLive(room, incoming, { before, since }));
  };
  for (let said = 0; said < 200; said += 1) server.say();
  sync(undefined, 200);
  // Taken before the late messages are said, so that the next sync counts them as new.
  const since = server.now;
  // That makes 150 late messages, and 30 more follow in order. The sync after them brings ten of
  // the 180, which leaves 170 in the gap: two pages at least.
  for (let late = 170; late > 20; late -= 1) server.say({ late });
  for (let said = 0; said < 30; said += 1) server.say();
  sync(since, 10);
  const chat = await open();
  const texts = new Set<string>();
  for (let isAll = false; !isAll; ) {
    isAll = await chat.timeline.paginateBackwards(100);
    for (const text of chat.texts()) texts.add(text);
  }
  expect([...texts].toSorted()).toEqual(server.eventIds.toSorted());
  await close();
});
