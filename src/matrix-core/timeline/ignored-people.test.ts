/*
 * Checks, without a homeserver, that ignoring somebody also hides them where others' messages lead
 * to them: quotes, thread counts, reactions, the thread list, pins and the latest line. The same
 * snapshot is taken before, during and after the ignoring. Ignoring must only filter what is shown
 * and leave the store as it is, or the last snapshot could not equal the first.
 */
import { expect, onTestFinished, test } from "vitest";
import type { PinnedList, ThreadEntry } from "../../shared/core-port/reading.ts";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { until } from "../../testing/plain-session.ts";
import { IGNORED } from "../events/ignored.ts";
import { latestLines } from "../rooms/latest-line.ts";
import { takeOwnAccountData } from "../sync/own-step.ts";

/**
 * Whatever `said` makes without a sender comes from her, so events below without `CLEO` are the
 * ones that vanish.
 */
const ADA = "@ada:test";
const CLEO = { sender: "@cleo:test" };

test("whom the reader ignores is not quoted, pinned, in threads or under messages either, until they are heard again", async () => {
  const room = offlineRoom();
  onTestFinished(() => room.close());
  const inThread = (event_id: string) => ({ "m.relates_to": { rel_type: "m.thread", event_id } });
  const answering = (event_id: string) => ({ "m.relates_to": { "m.in_reply_to": { event_id } } });
  const [hers, other] = [said("Ada's"), said("Cleo's", CLEO)];
  const reacting = { "m.relates_to": { rel_type: "m.annotation", event_id: other.event_id, key: "👍" } };
  const events = [
    hers,
    other,
    said("under Ada's", { ...CLEO, content: inThread(hers.event_id) }),
    said("Cleo under Cleo's", { ...CLEO, content: inThread(other.event_id) }),
    said("Ada under Cleo's", { content: inThread(other.event_id) }),
    said("an answer", { ...CLEO, content: answering(hers.event_id) }),
    said("", { type: "m.reaction", content: reacting }),
    said("Ada's last"),
  ];
  // The order matters: Ada's reply under "Cleo's" is later than the one under "Ada's", which puts
  // that thread first, and "Ada's last" has to be the newest for the latest line to change.
  room.take(...events.map((event) => ({ event })));
  room.context.rooms.setState(room.room, {
    ...hers,
    event_id: "$pins",
    type: "m.room.pinned_events",
    state_key: "",
    content: { pinned: [hers.event_id, other.event_id] },
  });

  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  // Replaced at each telling, so `seen` reads the list as it stands at that moment.
  let threads: readonly ThreadEntry[] = [];
  (await room.openThreadList(room.roomId)).followThreads((told) => {
    threads = told;
  });
  const latest = latestLines(room.context);
  const seen = async () => {
    let pins: PinnedList | undefined;
    room.followPinned(room.roomId, (told) => {
      pins = told;
    });
    // Pins may have to be loaded first; a list with `loading` above 0 would make the snapshot
    // depend on timing.
    const { messages, failed } = (await until(
      () => pins,
      (told) => told?.loading === 0,
    )) ?? { messages: [] };
    return {
      quoted: chat.find("an answer").reply?.kind,
      replies: chat.find("Cleo's").thread?.replyCount,
      reactions: chat.find("Cleo's").reactions.length,
      threads: threads.map(({ root, latest }) => [root.preview, latest?.preview]),
      pinned: [...messages.map(({ body }) => body), failed],
      latest: latest(room.roomId)?.preview,
    };
  };
  const before = await seen();
  expect(before).toEqual({
    quoted: "Ready",
    replies: 2,
    reactions: 1,
    threads: [
      ["Cleo's", "Ada under Cleo's"],
      ["Ada's", "under Ada's"],
    ],
    pinned: ["Cleo's", "Ada's", 0],
    latest: "Ada's last",
  });

  takeOwnAccountData(room.context, IGNORED, { ignored_users: { [ADA]: {} } });
  // Of two replies under "Cleo's" one was Ada's, so 1 is left, and the thread's latest falls back
  // to Cleo's. The thread that Ada began goes altogether, though Cleo replied in it. Her pin is
  // left out without counting as failed, hence still 0.
  expect(await seen()).toEqual({
    quoted: "Unavailable",
    replies: 1,
    reactions: 0,
    threads: [["Cleo's", "Cleo under Cleo's"]],
    pinned: ["Cleo's", 0],
    latest: "an answer",
  });

  takeOwnAccountData(room.context, IGNORED, { ignored_users: {} });
  expect(await seen()).toEqual(before);
});
