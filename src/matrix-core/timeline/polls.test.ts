/*
 * Feeds events into a room without a network and checks what its rows then tell about polls: the
 * votes, the winners and the line at the end. Most tests build a poll with pollEvent, hand it to
 * the room together with events that refer to it by its id, open the room, and wait with reach
 * until the rows show what is asked for. Where the homeserver matters, its calls are replaced on
 * the room's context. The last tests leave the rows aside and run keepOwnPolls on a false clock,
 * to see when it asks for a poll to be ended.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import type { MessageItem } from "../../shared/core-port/messages.ts";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { followRows } from "../../testing/open-messages.ts";
import type { Content } from "../matrix-event.ts";
import type { Outbox } from "../sending/outbox.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { keepValue } from "../storage/kept-values.ts";
import { keepOwnPolls } from "./own-polls.ts";

/** A poll as the standard has it, or in the older words that many clients write. */
function pollEvent(form: "Stable" | "Older", poll: Content) {
  const older = "org.matrix.msc3381.poll.start";
  const words = (text: string) => (form === "Stable" ? { "m.text": [{ body: text }] } : { body: text });
  // Each answer's id is also its words, so that a winner's text can be compared with the id that
  // was voted for.
  const answers = ["a", "b", "c"].map((id) => ({ [form === "Stable" ? "m.id" : "id"]: id, ...words(id) }));
  // The given fields come last, so a test can replace the question or the answers by ill-typed
  // ones, or add a limit.
  const content = { question: words("Which?"), answers, ...poll };
  return said("", {
    type: form === "Stable" ? "m.poll.start" : older,
    content: { [form === "Stable" ? "m.poll" : older]: content },
  });
}

/**
 * The answers are unknown on purpose: some tests send a vote that is no list. Without a form the
 * vote is written in the standard's words.
 */
type Vote = readonly [sender: string, answers: unknown, form?: "Older"];

/**
 * Takes the poll and its responses in one go, in the order given, and reads the card from the
 * first row that has one. The votes come back in the order of the poll's answers, so [1, 0, 1]
 * means one for a, none for b and one for c.
 */
async function counted(poll: ReturnType<typeof pollEvent>, votes: readonly (Vote | "End" | "Foreign end")[]) {
  const room = offlineRoom();
  onTestFinished(room.close);
  const relation = { "m.relates_to": { rel_type: "m.reference", event_id: poll.event_id } };
  const older = "org.matrix.msc3381.poll.response";
  const responses = votes.map((vote) => {
    // Neither this end nor the poll names a sender, so both have the one that said gives them, and
    // the end counts as the maker's own.
    if (vote === "End") return said("", { type: "m.poll.end", content: relation });
    // Somebody other than the maker sends this one. It counts as an end if its sender may delete
    // others' messages, which is not so here.
    if (vote === "Foreign end") return said("", { type: "m.poll.end", sender: "@eve:test", content: relation });
    const [name, answers, form] = vote;
    const content = form ? { [older]: { answers } } : { "m.selections": answers };
    return said("", {
      type: form ? older : "m.poll.response",
      sender: `@${name}:test`,
      content: { ...content, ...relation },
    });
  });
  room.take(...[poll, ...responses].map((event) => ({ event })));
  const rows = await (await room.open()).reach((all) => all.some((row) => row.poll !== undefined));
  const card = rows.find((row) => row.poll)?.poll;
  return { votes: card?.answers.map((answer) => answer.votes), card, ends: rows.flatMap((row) => row.pollEndLines) };
}

// Two rows are worth tracing. A limit of 2.5 is rounded down to 2; the vote c, c, a, b loses its
// double and is then cut to c and a, hence [1, 0, 1]. In the vote for b and x the unknown x spoils
// the whole vote, and the empty one that results still replaces the earlier vote for a, hence [0,
// 0, 0].
test.each<[string, Content, readonly (Vote | "End" | "Foreign end")[], readonly number[]]>([
  [
    "both forms of a vote, also of somebody who has left",
    {},
    [
      ["ada", ["a"]],
      ["gone", ["b"], "Older"],
    ],
    [1, 1, 0],
  ],
  [
    "only everybody's last vote",
    {},
    [
      ["ada", ["a"]],
      ["ada", ["b"]],
    ],
    [0, 1, 0],
  ],
  [
    "a vote for what is no answer as none, also in place of a good one",
    {},
    [
      ["ada", ["a"]],
      ["ada", ["b", "x"]],
    ],
    [0, 0, 0],
  ],
  [
    "a vote without answers as taken back",
    {},
    [
      ["ada", ["a"]],
      ["ada", []],
    ],
    [0, 0, 0],
  ],
  [
    "no more answers than the poll allows, each once",
    { max_selections: 2.5 },
    [["ada", ["c", "c", "a", "b"]]],
    [1, 0, 1],
  ],
  ["no vote that came after the end", {}, [["ada", ["a"]], "End", ["kim", ["b"]]], [1, 0, 0]],
  ["votes after an end by somebody who may not end it", {}, ["Foreign end", ["kim", ["b"]]], [0, 1, 0]],
  [
    "what can be read of ill-typed votes",
    {},
    [
      ["ada", "a"],
      ["kim", { 0: "a" }],
      ["eve", ["c"]],
    ],
    [0, 0, 1],
  ],
])("a poll counts %s", async (_, fields, votes, expected) => {
  // The poll's form changes here while each vote keeps its own, so votes in one form are also
  // counted in polls of the other.
  expect((await counted(pollEvent("Stable", fields), votes)).votes).toEqual(expected);
  expect((await counted(pollEvent("Older", fields), votes)).votes).toEqual(expected);
});

test("an encrypted poll counts no vote and no end that came in the clear", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const poll = pollEvent("Stable", {});
  const relation = { "m.relates_to": { rel_type: "m.reference", event_id: poll.event_id } };
  // Turns an event into what a room holds after decryption: the true type and content go into the
  // clear part, and the outer event keeps just what is passed as wire. For a vote that is its
  // relation to the poll.
  const encrypted = ({ type, content, ...event }: typeof poll, wire: Content) => ({
    event: { ...event, type: "m.room.encrypted", content: wire },
    clear: { type, content },
  });
  const vote = (answer: string) =>
    said("", { type: "m.poll.response", content: { "m.selections": [answer], ...relation } });
  // Both votes have the same sender, and the plain one comes later. Were it let in, it would
  // replace the encrypted one and give [0, 1, 0]; the plain end would close the poll as well.
  room.take(
    encrypted(poll, {}),
    encrypted(vote("a"), relation),
    { event: vote("b") },
    { event: said("", { type: "m.poll.end", content: relation }) },
  );
  const rows = await (await room.open()).reach((all) => all.some((row) => row.poll !== undefined));
  const card = rows.find((row) => row.poll)?.poll;
  expect([card?.hasEnded, card?.answers.map(({ votes }) => votes)]).toEqual([false, [1, 0, 0]]);
});

test("of a poll with too many, doubled or ill-typed answers those are shown that can be voted for", async () => {
  // The first three have no id that is a text. The fourth is kept, with empty words since its text
  // is no list, and the fifth is dropped for repeating the id a.
  const answers = [
    ...[null, 7, { "m.id": 7 }, { "m.id": "a", "m.text": "no list" }, { "m.id": "a", "m.text": [{ body: "twice" }] }],
    ...Array.from({ length: 30 }, (_, index) => ({ "m.id": `${index}`, "m.text": [{ body: `${index}` }] })),
  ];
  const { card } = await counted(pollEvent("Stable", { answers, max_selections: "many", question: 7 }), [
    ["ada", ["0"]],
  ]);
  expect(card).toMatchObject({ question: "", maxSelections: 1, totalVotes: 1, isDisclosed: false });
  // The list is cut to 20 before its entries are looked at, so the unusable ones take up places
  // too: 5 from the first line and 15 numbered ones. Of these a and 0 to 14 remain, 16 answers in
  // all.
  expect(card?.answers.map(({ id }) => id)).toEqual(["a", ...Array.from({ length: 15 }, (_, index) => `${index}`)]);
});

test("an ended poll tells its winners, all of them where there are several", async () => {
  const { card, ends } = await counted(pollEvent("Stable", {}), [["ada", ["a"]], ["kim", ["b"]], "End"]);
  expect([card?.hasEnded, card?.answers.map(({ isWinner }) => isWinner)]).toEqual([true, [true, true, false]]);
  // With one vote each, a and b have 1 of 2 votes, or 50 percent. The line gives the share of the
  // first winner, which is the same for each of them.
  expect(ends).toMatchObject([{ question: "Which?", winners: ["a", "b"], winnerPercent: 50 }]);
});

test("a vote after the poll's time never counts, also where its maker's app sends the end days later", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const poll = pollEvent("Stable", {});
  // No end has been sent at first, so the poll is over just because this time lies before the
  // present. The times that said gives must be far enough in the past for that.
  const endsAt = poll.origin_server_ts + 60_000;
  const relation = { "m.relates_to": { rel_type: "m.reference", event_id: poll.event_id } };
  const vote = (name: string, answer: string, time: number) =>
    said("", {
      type: "m.poll.response",
      sender: `@${name}:test`,
      origin_server_ts: time,
      content: { "m.selections": [answer], ...relation },
    });
  room.take({ event: { ...poll, content: { ...poll.content, "io.talvero.poll_duration": 60_000 } } });
  // One vote falls a millisecond before the limit and two after it, both for b. If the late ones
  // counted, b would win by 2 to 1.
  room.take(
    ...[vote("ada", "a", endsAt - 1), vote("kim", "b", endsAt + 1), vote("eve", "b", endsAt + 2)].map((event) => ({
      event,
    })),
  );
  const chat = await room.open();
  const rows = await chat.reach((all) => all.some((row) => row.poll));
  const winners = () =>
    chat
      .rows()
      .find((row) => row.poll)
      ?.poll?.answers.filter((answer) => answer.isWinner);
  expect(winners()).toMatchObject([{ text: "a", votes: 1 }]);
  // The end is dated a day after the limit. The earlier of the two times holds, so the votes that
  // came in between stay out and the line names the limit as the time of the end.
  room.take({ event: said("", { type: "m.poll.end", origin_server_ts: endsAt + 86_400_000, content: relation }) });
  expect(winners()).toMatchObject([{ text: "a", votes: 1 }]);
  expect(chat.rows().at(-1)?.pollEndLines).toMatchObject([{ winners: ["a"], endedAtMs: endsAt }]);
  // The end adds no row of its own: its line hangs on the row that was last before.
  expect(rows.length).toBe(chat.rows().length);
});

test("a thread's poll ends in the thread, and nowhere in its room", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const root = said("root");
  const inThread = { "m.relates_to": { rel_type: "m.thread", event_id: root.event_id } };
  const poll = pollEvent("Stable", {});
  const later = said("later", { content: inThread });
  // The later message gives the thread a last row after the poll, and it is this row that must
  // carry the line about the end.
  room.take({ event: root }, { event: { ...poll, content: { ...poll.content, ...inThread } } }, { event: later });
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  const thread = followRows(await room.openThread(room.roomId, root.event_id));
  await thread.reach((rows) => rows.at(-1)?.body === "later");
  const relation = { "m.relates_to": { rel_type: "m.reference", event_id: poll.event_id } };
  room.take({ event: said("", { type: "m.poll.end", content: relation }) });
  const ends = (rows: readonly MessageItem[]) => rows.map(({ pollEndLines }) => pollEndLines.length);
  // The end refers to the poll and not to the thread, so its place has to be found through the
  // poll. The thread's last row has the one line, and no row of the room has any.
  expect([ends(chat.rows()).includes(1), ends(thread.rows()).slice(-3)]).toEqual([false, [0, 0, 1]]);
  // Counts what the thread's follower has been told so far. A message in the room must not make it
  // one more.
  const { length } = thread.batches;
  room.take({ event: said("in the room") });
  expect(thread.batches, "of what happens elsewhere").toHaveLength(length);
});

test("the end of a poll is told with its winner also where the poll began long before what is loaded", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const poll = pollEvent("Stable", {});
  const relation = { "m.relates_to": { rel_type: "m.reference", event_id: poll.event_id } };
  const vote = said("", { type: "m.poll.response", content: { "m.selections": ["b"], ...relation } });
  // The poll and its vote can be had from the homeserver alone; the room itself takes just a
  // message and the end. The vote is made before the end, since one with a later time would not
  // count.
  Object.assign(room.context.homeserver, { event: async () => poll, relations: async () => ({ chunk: [vote] }) });
  room.take({ event: said("before the end") }, { event: said("", { type: "m.poll.end", content: relation }) });
  const chat = await room.open();
  // Waits for the winner and not merely for the line, because poll and votes have to be fetched
  // first.
  const rows = await chat.reach((all) => all.some((row) => row.pollEndLines[0]?.winners.length === 1));
  expect(rows.at(-1)).toMatchObject({ body: "before the end", pollEndLines: [{ question: "Which?", winners: ["b"] }] });
});

test("votes that fell into a gap of the sync are counted", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const poll = pollEvent("Stable", {});
  const relation = { "m.relates_to": { rel_type: "m.reference", event_id: poll.event_id } };
  const votes: object[] = [];
  // The list is copied at each call, so a vote pushed later shows up when the homeserver is asked
  // again, and not in an answer already given.
  Object.assign(room.context.homeserver, { relations: async () => ({ chunk: [...votes] }) });
  room.take({ event: poll });
  const chat = await room.open();
  await chat.reach((all) => all.some((row) => row.poll));
  // Leaves time for a first question about the votes to be answered with none. Otherwise the vote
  // pushed next could be found by that one, and the test would say nothing about the gap.
  await sleep(50);
  votes.push(said("", { type: "m.poll.response", content: { "m.selections": ["b"], ...relation } }));
  room.takeBehindGap({ event: said("late") });
  await chat.reach((all) => all.some((row) => row.poll?.totalVotes === 1));
});

test("the reader's vote counts at once, and no more once they take it back", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  let votes = 0;
  // The homeserver takes the vote but tells of no relations, and no sync brings the vote back.
  // What the card shows can therefore come from the reader's own action alone.
  Object.assign(room.context.homeserver, {
    relations: async () => ({ chunk: [] }),
    send: async () => {
      votes += 1;
      return { event_id: `$vote ${votes}` };
    },
  });
  room.take({ event: pollEvent("Stable", {}) });
  const chat = await room.open();
  const rows = await chat.reach((all) => all.some((row) => row.poll));
  const itemId = rows.find((row) => row.poll)?.itemId ?? "";
  const card = () => chat.rows().find((row) => row.poll)?.poll;
  await chat.timeline.voteInPoll(itemId, ["b"]);
  expect(card()).toMatchObject({ hasVoted: true, totalVotes: 1 });
  await chat.timeline.removePollVote(itemId);
  expect(card()).toMatchObject({ hasVoted: false, totalVotes: 0 });
});

test("an answer to a poll quotes its question", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const poll = pollEvent("Stable", {});
  const answer = said("Well", { content: { "m.relates_to": { "m.in_reply_to": { event_id: poll.event_id } } } });
  room.take({ event: poll }, { event: answer });
  const rows = await (await room.open()).reach((all) => all.some((row) => row.reply !== undefined));
  // A poll has no body here, so the quoted line has to be taken from its question.
  expect(rows.at(-1)?.reply?.firstLine).toMatchObject([{ text: "Which?" }]);
});

test("a vote does not overtake the one before it on a slow way", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  room.take({ event: pollEvent("Stable", {}) });
  const { timeline, reach } = await room.open();
  const poll = (await reach((rows) => rows.some((row) => row.poll))).find((row) => row.poll);
  const arrived: unknown[] = [];
  // The first vote takes 50 ms and the second none. Sent side by side, they would arrive as b and
  // then a, and the vote the reader had dropped would be the last and count.
  const waits = [50, 0];
  const send = async (_room: string, _type: string, _transaction: string, content: Content) => {
    await sleep(waits.shift());
    arrived.push(content["m.selections"]);
    return { event_id: `$vote-${arrived.length}` };
  };
  Object.assign(room.context.homeserver, { send });
  const first = timeline.voteInPoll(poll?.itemId ?? "", ["a"]);
  // One wait left means that the first vote is already on its way. The second is cast after that,
  // which is the case where it could overtake.
  await vi.waitFor(() => expect(waits).toHaveLength(1));
  await Promise.all([first, timeline.voteInPoll(poll?.itemId ?? "", ["b"])]);
  expect(arrived).toEqual([["a"], ["b"]]);
});

/**
 * Two failures that call for different answers: a missing network passes, so the poll is tried
 * again, while a refusal is final and must not be repeated.
 */
const OUT = new HomeserverError({ kind: "Network", message: "no network" });
const GONE = new HomeserverError({ kind: "Forbidden", message: "not in the room" });

test.each([
  ["ended at the next start, once", OUT, 2],
  ["left as it is where its maker may not end it any more", GONE, 1],
])("a poll whose time ran out while the app was closed is %s", async (_, failure, times) => {
  const room = offlineRoom();
  onTestFinished(room.close);
  // The date is replaced along with the timers, because the end of a poll is compared with the
  // present time and both have to move together.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { context, roomId } = room;
  // The transaction id is what links this event to the kept entry below, which knows the poll by
  // that id and not by its event id.
  const poll = said("", { type: "m.poll.start", sender: context.userId, unsigned: { transaction_id: "poll" } });
  room.take({ event: poll });
  keepValue(context.own, "timeline/own-polls", [{ roomId, transactionId: "poll", endsAt: Date.now() - 1 }]);
  const tried: unknown[] = [];
  // Starts afresh over the same context, as a new start of the app would, so what the first run
  // kept or forgot is there for the second. The empty outbox says that the poll is no longer
  // waiting to be sent.
  const start = () =>
    keepOwnPolls(
      { ...context, synced: Promise.resolve() },
      { get: () => undefined } as Partial<Outbox> as Outbox,
      async (...ended) => {
        tried.push([ended[0], ended[1].event.event_id]);
        // Just the first try fails. With the missing network a second one follows and succeeds.
        if (tried.length === 1) throw failure;
      },
    );
  for (let run = 0; run < 2; run += 1) {
    const polls = start();
    await vi.advanceTimersByTimeAsync(100_000);
    // The same number is expected after both runs. So the second try after a network failure falls
    // within the first run's 100 seconds, and the second start finds nothing left to end.
    expect(tried).toEqual(Array(times).fill([roomId, poll.event_id]));
    polls.close();
  }
});

test("a poll ends in time where its maker's machine slept until then", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { context, roomId } = room;
  const hours = 3_600_000;
  const endsAt = Date.now() + 8 * hours;
  room.take({
    event: said("", { type: "m.poll.start", sender: context.userId, unsigned: { transaction_id: "poll" } }),
  });
  const ended: string[] = [];
  const outbox = { get: () => undefined } as Partial<Outbox> as Outbox;
  const polls = keepOwnPolls({ ...context, synced: Promise.resolve() }, outbox, async (id) => void ended.push(id));
  polls.started(roomId, "poll", endsAt);
  await vi.advanceTimersByTimeAsync(hours);
  expect(ended).toEqual([]);
  // Timers stand still meanwhile.
  vi.setSystemTime(endsAt);
  // The date has jumped 7 hours without moving the timers, so a single timer set for 8 hours would
  // still have 7 to go. To end the poll within this minute, the clock has to be looked at again
  // and again.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(ended).toEqual([roomId]);
  polls.close();
});

test("a poll that was made without a network runs its whole time from when it is out", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { context, roomId } = room;
  const hour = 3_600_000;
  let isOut = false;
  // As long as this returns something, the poll counts as still waiting to be sent.
  const outbox = { get: () => (isOut ? undefined : {}) } as Partial<Outbox> as Outbox;
  const ended: string[] = [];
  const polls = keepOwnPolls({ ...context, synced: Promise.resolve() }, outbox, async (id) => void ended.push(id));
  polls.started(roomId, "poll", Date.now() + hour);
  // Runs past the hour that was named at the start. The poll is not out yet, so nothing may be
  // ended here; the check further down covers this stretch too.
  await vi.advanceTimersByTimeAsync(2 * hour);
  const content = { "io.talvero.poll_duration": hour };
  const unsigned = { transaction_id: "poll" };
  // The poll goes out 2 hours after it was made. Its time is counted from here, which puts the end
  // at 3 hours and not at 1.
  const event = said("", {
    type: "m.poll.start",
    sender: context.userId,
    origin_server_ts: Date.now(),
    content,
    unsigned,
  });
  room.take({ event });
  isOut = true;
  // Stops one minute before the new end. The next step of two minutes goes one minute beyond it,
  // which leaves some room for when the clock is looked at.
  await vi.advanceTimersByTimeAsync(hour - 60_000);
  expect(ended).toEqual([]);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(ended).toEqual([roomId]);
  polls.close();
});
