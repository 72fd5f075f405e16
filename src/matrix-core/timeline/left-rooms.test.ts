/*
 * Runs clearLeftRooms on a store and a media folder, with one room left 8 days ago and another 6
 * days ago, and compares what is kept of them before and after. The helper leave writes the
 * memberships into the store, and kept counts what is there. The clearing is started twice, first
 * while the room counts as open and then when it no longer does.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { until } from "../../testing/plain-session.ts";
import { MediaLibrary } from "../media/media-library.ts";
import { SearchIndex } from "../search/search-index.ts";
import { clearLeftRooms } from "./left-rooms.ts";

const DAY_MS = 86_400_000;

let room: ReturnType<typeof offlineRoom>;
beforeEach(() => {
  room = offlineRoom("!left:test");
});
afterEach(() => room.close());

/** The reader has left a room, some days ago, in which there were others. */
function leave(number: number, daysAgo: number): void {
  const { context } = room;
  const member = (userId: string, membership: string) => ({
    event_id: `$${number}${userId}`,
    type: "m.room.member",
    state_key: userId,
    sender: userId,
    origin_server_ts: Date.now() - daysAgo * DAY_MS,
    content: { membership },
  });
  context.rooms.setState(number, member(context.userId, "leave"));
  for (let index = 0; index < 150; index += 1) context.rooms.setState(number, member(`@${index}:test`, "join"));
  context.database.run("UPDATE room SET membership = 'leave' WHERE number = ?", number);
}

/** How much the store has of each room: events, members, and blocks in the search. */
const kept = (number: number): readonly number[] => {
  const { database } = room.context;
  // The index is brought up to date first, or its blocks would lag behind the events. They are
  // counted over the whole store, not for one room.
  const index = new SearchIndex(room.context);
  for (let due = index.nextDue(); due !== undefined; due = index.nextDue()) index.refresh(due);
  return [
    database.all("SELECT 1 FROM event WHERE room = ?", number).length,
    room.context.rooms.states(number, "m.room.member").length,
    database.all("SELECT 1 FROM search_text").length,
  ];
};

test("a week after the reader left a room its messages go, with their pictures and the members, once it is not open any more", async () => {
  const { context } = room;
  const url = "mxc://test/picture";
  const picture = said("picture.png", { content: { msgtype: "m.image", url } });
  room.take({ event: picture }, ...Array.from({ length: 600 }, (_, index) => ({ event: said(`message ${index}`) })));
  const recent = context.rooms.ensure("!recent:test");
  context.events.appendLive(recent, [{ event: said("still here") }], undefined);
  leave(room.room, 8);
  leave(recent, 6);
  mkdirSync(join(context.folder, "media"), { recursive: true });
  for (const file of ["picture", "other"]) {
    writeFileSync(join(context.folder, "media", file), "");
    const source = file === "picture" ? url : "mxc://test/other";
    context.database.run("INSERT INTO media VALUES (?, 'whole', ?, 1, 1)", source, file);
  }
  const before = kept(room.room);
  // The picture and 600 messages make 601 events; the 151 members written by leave join one that
  // was there already.
  expect(before).toEqual([601, 152, 3]);

  let isOpen = true;
  const start = () =>
    clearLeftRooms({ ...context, synced: Promise.resolve() }, new MediaLibrary(context), () => isOpen);
  const end = start();
  // Gives the first run time in which an open room could be cleared. It is ended before `isOpen`
  // changes, so what goes later is the second run's doing.
  await new Promise((done) => setTimeout(done, 100));
  end();
  expect(kept(room.room)).toEqual(before);
  isOpen = false;
  start();
  // The clearing goes on in the background, so the members are polled. The events and the picture
  // are checked right after and must be gone by then; the one search block left is the recent
  // room's.
  await until(
    () => kept(room.room),
    ([, members]) => members === 1,
  );
  expect(kept(room.room)).toEqual([0, 1, 1]);
  expect(kept(recent)).toEqual([1, 151, 1]);
  expect(readdirSync(join(context.folder, "media"))).toEqual(["other"]);
});
