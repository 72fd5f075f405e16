/*
 * These tests run against a room without a homeserver, whose requests are replaced where a test
 * needs an answer or a failure. Two of them page backwards through a room's files with `loadMore`;
 * the other two follow new files and keep the last news in `told`. Events enter through `take` or
 * straight through the store, and a change made straight in the store has to be published by hand
 * before a follower hears of it.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { FileNews } from "../../shared/core-port/reading.ts";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { IGNORED } from "../events/ignored.ts";
import type { MatrixEvent } from "../matrix-event.ts";
import { changesOf, type RoomChange, roomChange } from "../session/changes.ts";
import { takeOwnAccountData } from "../sync/own-step.ts";

test("an encrypted room's files are found newest first, and a later page looks through no message again", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  room.context.rooms.setState(room.room, {
    event_id: "$encryption",
    type: "m.room.encryption",
    sender: "@ada:test",
    state_key: "",
    origin_server_ts: 0,
    content: { algorithm: "m.megolm.v1.aes-sha2" },
  });
  // Every hundredth message is a picture, from 0.png to 4900.png: 50 files among 5000 messages.
  const messages = Array.from({ length: 5000 }, (_, index) =>
    index % 100 === 0 ? said(`${index}.png`, { content: { msgtype: "m.image", url: "mxc://a/b" } }) : said("words"),
  );
  room.take(...messages.map((event) => ({ event })));
  // The spy still calls the real method; it only keeps the id lists that were returned, to be
  // added up below.
  const listed = vi.spyOn(room.context.events, "idsBetween");

  const files = room.openRoomFiles(room.roomId);
  const names: string[] = [];
  for (let hasMore = true; hasMore; ) {
    const page = await files.loadMore();
    names.push(...page.files.map(({ media }) => media.filename));
    hasMore = page.hasMore;
  }
  expect(names).toEqual(Array.from({ length: 50 }, (_, index) => `${4900 - index * 100}.png`));
  const looked = listed.mock.results.reduce((sum, { value }) => sum + value.length, 0);
  // Fewer than 10000 ids may be listed over all pages together. Starting again from the newest
  // message for each page would soon exceed that.
  expect(looked).toBeLessThan(2 * messages.length);

  takeOwnAccountData(room.context, IGNORED, { ignored_users: { "@ada:test": {} } });
  expect((await room.openRoomFiles(room.roomId).loadMore()).files).toEqual([]);
});

test("a plain room's files that are here need no homeserver, which finds the others", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const { events, homeserver } = room.context;
  const picture = (name: string) => said(name, { content: { msgtype: "m.image", url: "mxc://a/b" } });
  const here = Array.from({ length: 30 }, (_, index) => picture(`${index}`));
  // The token `earlier` marks older history that is not stored here, which is why the first page
  // reports more although it holds all 30 pictures.
  events.appendLive(
    room.room,
    [...here, said("words")].map((event) => ({ event })),
    { before: "earlier", since: "" },
  );
  const files = room.openRoomFiles(room.roomId);
  const names = async () => {
    const page = await files.loadMore();
    return [page.files.map(({ media }) => media.filename), page.hasMore];
  };
  const newest = here.map(({ content }) => content.body).reverse();
  const ask = vi.fn(async () => Promise.reject(new Error("offline")));
  Object.assign(homeserver, { messages: ask });
  expect(await names()).toEqual([newest, true]);
  expect(ask).not.toHaveBeenCalled();
  // A failed request rejects the page but does not end the list: the same `files` goes on below
  // once the homeserver answers.
  await expect(names()).rejects.toThrow("offline");
  // The picture is named after the token it was asked with, so the name `earlier` proves that the
  // request went on from the stored place. Without an `end` in the answer there is nothing older,
  // hence no further page.
  const answer = async (_: string, { from }: { from: string }) => ({ chunk: [picture(from)], state: [] });
  Object.assign(homeserver, { messages: answer });
  expect(await names()).toEqual([["earlier"], false]);
});

test("files that come into the room are told, also once their keys have come, and no longer when they are deleted", () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  let told: FileNews | undefined;
  const names = () => told?.files.map(({ media }) => media.filename);
  const picture = (name: string) => said(name, { content: { msgtype: "m.image", url: "mxc://a/b" } });
  const before = picture("before.png");
  room.take({ event: before });
  const follower = room.followNewFiles(room.roomId, (news) => {
    told = news;
  });
  room.take({ event: said("words") });
  const { changes } = room.context;
  const tell = (change: Partial<RoomChange>) =>
    changes.publish(changesOf(roomChange({ room: room.room, roomId: room.roomId, ...change })));
  // As what somebody wrote while they were ignored.
  tell({ events: [{ event: before, live: false }] });
  expect(told).toBeUndefined();
  const sealed: MatrixEvent = { ...said(""), type: "m.room.encrypted", content: { session_id: "s" } };
  const shed = picture("shed.png");
  room.take({ event: sealed, clear: { locked: "keys" } }, { event: shed });
  expect(names()).toEqual(["shed.png"]);

  // Unlocking changes only the store; the follower learns of it by the change published next.
  room.context.events.unlock(sealed, picture("roof.png"));
  tell({ changedEvents: [sealed.event_id] });
  // The sealed event came before shed.png, yet roof.png is told after it: news keeps the order in
  // which files became known.
  expect(names()).toEqual(["shed.png", "roof.png"]);
  for (const { event_id: eventId } of [shed, before]) {
    room.context.events.redact(room.room, said("", { type: "m.room.redaction", redacts: eventId, content: {} }));
    tell({ changedEvents: [eventId] });
  }
  expect(names()).toEqual(["roof.png"]);
  // `before` was never told as new, but its deletion is, since a list loaded earlier may still
  // show it.
  expect(told?.deleted).toEqual([shed.event_id, before.event_id]);
  follower.close();
  room.take({ event: picture("late.png") });
  expect(names()).toEqual(["roof.png"]);
});

test("files that were shared in a gap of the sync are told too", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  let told: FileNews | undefined;
  const picture = (name: string) => said(name, { content: { msgtype: "m.image", url: "mxc://a/b" } });
  room.take({ event: picture("before.png") });
  room.followNewFiles(room.roomId, (news) => {
    told = news;
  });
  const missed = [picture("roof.png"), picture("shed.png")];
  // The answer has to be in place before the gap arises, as filling it asks the homeserver.
  Object.assign(room.context.homeserver, { messages: async () => ({ chunk: missed, state: [] }) });
  room.takeBehindGap({ event: picture("late.png") });
  const names = () => told?.files.map(({ media }) => media.filename);
  // The gap is filled after late.png has been told, so the older files follow it, and the test has
  // to wait for them.
  await vi.waitFor(() => expect(names()).toEqual(["late.png", "roof.png", "shed.png"]));
});
