/*
 * Drives the thread list of an offline room through the changes that can reach it: new replies,
 * edits, reading, redaction, further pages and a gap in the sync. Events go into the room's store
 * first, then a list is opened and followed, and what its follower is told last is compared.
 * Following tells the present threads at once, so the tests look at later calls to see what a
 * change did. Where the homeserver has to answer, its `threads` call is replaced before the step
 * that asks for a page.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { ThreadEntry } from "../../shared/core-port/reading.ts";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { followRows } from "../../testing/open-messages.ts";
import { changesOf, roomChange } from "../session/changes.ts";
import { takeOwnStep } from "../sync/own-step.ts";

/**
 * The relation names the root and not an earlier reply. The list finds its threads by this target,
 * so a root without such a stored reply isn't listed.
 */
const replyTo = (rootId: string | undefined, body: string) =>
  said(body, { content: { msgtype: "m.text", body, "m.relates_to": { rel_type: "m.thread", event_id: rootId } } });

test("a room's thread list looks at those threads alone to which something happens", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const roots = Array.from({ length: 500 }, (_, index) => said(`root ${index}`));
  const replies = roots.map((root) => replyTo(root.event_id, "reply"));
  room.take(...[...roots, ...replies].map((event) => ({ event })));
  const list = await room.openThreadList(room.roomId);
  const told: (readonly ThreadEntry[])[] = [];
  list.followThreads((threads) => told.push(threads));
  await vi.waitFor(() => expect(told.at(-1)).toHaveLength(500));

  // The spy starts after the first telling, which had to look at all 500 threads, so it counts
  // just what later events cost.
  const looked = vi.spyOn(room.context.events, "related");
  room.take({ event: said("something else") });
  // A plain message relates to no thread: the follower isn't called a second time and no relations
  // are looked up.
  expect([told.length, looked.mock.calls.length]).toEqual([1, 0]);

  const late = replyTo(roots[7]?.event_id, "late");
  // The reply drops the kept entry of root 7 alone. It is built anew with two replies and moves to
  // the front, as the newest reply decides the order.
  room.take({ event: late });
  expect(told.at(-1)?.[0]).toMatchObject({ root: { preview: "root 7" }, latest: { preview: "late" }, replyCount: 2 });
  const edited = { body: "* later", "m.new_content": { body: "later", msgtype: "m.text" } };
  const relation = { rel_type: "m.replace", event_id: late.event_id };
  // The edit names the reply, not the root. The list has to go one relation further up, from edit
  // to reply to root 7, to know which entry to forget.
  room.take({ event: said("", { content: { ...edited, "m.relates_to": relation } }) });
  expect(told.at(-1)?.[0]?.latest?.preview).toBe("later");
  // Building one entry may take several lookups, so the bound is loose, yet far below the 500 that
  // a full rebuild would need.
  expect(looked.mock.calls.length).toBeLessThan(30);
});

test("a thread is new to its reader until they have read it", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const soon = Date.now() + 60_000;
  const root = { ...said("root"), origin_server_ts: soon };
  const reply = { ...replyTo(root.event_id, "reply"), origin_server_ts: soon + 1 };
  room.take({ event: root }, { event: reply });
  const list = await room.openThreadList(room.roomId);
  const isNew: (boolean | undefined)[] = [];
  list.followThreads(([thread]) => isNew.push(thread?.hasUnread));
  const replies = followRows(await room.openThread(room.roomId, root.event_id));
  await replies.reach((rows) => rows.at(-1)?.body === "reply");
  replies.seen();
  // The exact list also rules out further tellings: one on following, one when the reader's own
  // receipt drops the unread entry.
  expect(isNew).toEqual([true, false]);
});

test("a thread on an answer that is deleted shows the answer's words no longer", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const { context, roomId, room: number } = room;
  const question = said("question");
  const answer = said("answer", { content: { "m.relates_to": { "m.in_reply_to": { event_id: question.event_id } } } });
  room.take(...[question, answer, replyTo(answer.event_id, "yes")].map((event) => ({ event })));
  const told = vi.fn<(threads: readonly ThreadEntry[]) => void>();
  (await room.openThreadList(roomId)).followThreads(told);
  const previews = () => told.mock.lastCall?.[0].map(({ root }) => root.preview);
  expect(previews()).toEqual(["answer"]);
  // The answer itself relates to the question. The list must ignore that reply relation and forget
  // the entry under the answer's own id, or the old preview would stay.
  takeOwnStep(context, () => {
    context.events.redact(number, said("", { type: "m.room.redaction", redacts: answer.event_id }));
    return changesOf(roomChange({ room: number, roomId, changedEvents: [answer.event_id] }));
  });
  // The thread is still listed, since its reply stands; just the root's preview is emptied.
  expect(previews()).toEqual([""]);
});

test("a reply makes no thread of what was said in another room", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const { rooms, events } = room.context;
  const [secret, here] = [said("a secret"), said("here")];
  events.appendLive(
    rooms.ensure("!other:test"),
    [{ event: secret }, { event: replyTo(secret.event_id, "yes") }],
    undefined,
  );
  // The reply "look" lies in this room but names a root stored in the other one. The query by
  // relation finds that root's id, and the comparison of rooms has to drop it.
  room.take(...[here, replyTo(secret.event_id, "look"), replyTo(here.event_id, "hm")].map((event) => ({ event })));
  const told = vi.fn<(threads: readonly ThreadEntry[]) => void>();
  (await room.openThreadList(room.roomId)).followThreads(told);
  await vi.waitFor(() => expect(told.mock.lastCall?.[0].map(({ root }) => root.preview)).toEqual(["here"]));
});

test("whoever asks for more threads gets some that the list doesn't have yet, unless there are none", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const [known, far] = [said("known"), said("far")];
  room.takeBehindGap(...[known, replyTo(known.event_id, "yes")].map((event) => ({ event })));
  // The token is an index into these pages, and the last page gives none. Two pages repeat what is
  // known; "far" brings its reply along, through which the list finds it.
  const pages = [[known], [known], [far, replyTo(far.event_id, "long ago")], [known]];
  const ask = vi.fn(async (_: string, { from = "0" }: { readonly from?: string | undefined }) => ({
    chunk: pages[Number(from)] ?? [],
    ...(Number(from) < pages.length - 1 && { next_batch: `${Number(from) + 1}` }),
  }));
  Object.assign(room.context.homeserver, { threads: ask });
  const list = await room.openThreadList(room.roomId);
  const told = vi.fn<(threads: readonly ThreadEntry[]) => void>();
  list.followThreads(told);
  const steps = [];
  for (let step = 0; step < 3; step += 1) {
    steps.push([await list.loadMore(), told.mock.lastCall?.[0].length, ask.mock.calls.length]);
  }
  // Each row holds whether the end is reached, the threads told and the requests so far. The first
  // call stops after one page even though it brings nothing new. The second passes over page 1 and
  // stops at page 2, where the count grows from 1 to 2. The third reads page 3, which has no
  // token, and so reports the end.
  expect(steps).toEqual([
    [false, 1, 1],
    [false, 2, 3],
    [true, 2, 4],
  ]);
});

test("where the room's whole history is here there are no more threads to ask for", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const known = said("known");
  room.take(...[known, replyTo(known.event_id, "yes")].map((event) => ({ event })));
  Object.assign(room.context.homeserver, { threads: async () => ({ chunk: [known], next_batch: "more" }) });
  // The homeserver still offers a token, but the stored history has nothing before it, and that
  // decides.
  expect(await (await room.openThreadList(room.roomId)).loadMore()).toBe(true);
});

test("an open thread list shows what began while the reader was away", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const [known, missed] = [said("known"), said("missed")];
  const [early, late] = [replyTo(known.event_id, "early"), replyTo(missed.event_id, "late")];
  room.take(...[known, early].map((event) => ({ event })));
  const told = vi.fn<(threads: readonly ThreadEntry[]) => void>();
  (await room.openThreadList(room.roomId)).followThreads(told);
  // Gives a root the summary that a homeserver bundles with it: the number of replies and the
  // newest one.
  const withThread = (event: typeof known, count: number, latest_event: typeof known) => ({
    ...event,
    unsigned: { "m.relations": { "m.thread": { count, latest_event } } },
  });
  const newest = replyTo(known.event_id, "newest");
  const chunk = [withThread(known, 7, newest), withThread(missed, 1, late)];
  Object.assign(room.context.homeserver, { threads: async () => ({ chunk }) });
  // The gap makes the list ask for threads by itself, in the background, hence the wait below. For
  // "known" the bundled 7 outweighs the few replies in the store.
  room.takeBehindGap({ event: said("later") });
  await vi.waitFor(() =>
    expect(told.mock.lastCall?.[0].map(({ root, replyCount }) => [root.preview, replyCount])).toEqual([
      ["known", 7],
      ["missed", 1],
    ]),
  );
});
