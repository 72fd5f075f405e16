/*
 * Checks, in an offline room, that a deletion, a vote and the end of a poll show before they are
 * answered and are undone when refused. holds swaps a request of the homeserver for one that stays
 * open until the test calls takes or refuses, so the state in between can be looked at. Each test
 * gets a fresh room, and asserts once right after the call and again after the answer.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import type { ItemId, PollAnswerId } from "../../shared/core-port/identifiers.ts";
import type { PollCardInfo } from "../../shared/core-port/messages.ts";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { HomeserverError } from "../session/homeserver-error.ts";

let room: ReturnType<typeof offlineRoom>;
beforeEach(() => {
  room = offlineRoom();
});
afterEach(() => room.close());

/** Holds the homeserver's answers to a request back. */
function holds(request: "redact" | "send") {
  const waiting: PromiseWithResolvers<{ event_id: string }>[] = [];
  const ask = (): Promise<{ event_id: string }> => {
    const answer = Promise.withResolvers<{ event_id: string }>();
    waiting.push(answer);
    return answer.promise;
  };
  Object.assign(room.context.homeserver, { [request]: ask });
  const next = async (): Promise<PromiseWithResolvers<{ event_id: string }>> => {
    // The action may ask the homeserver only some turns of the event loop later, so this waits for
    // a request instead of taking one from an empty queue. Requests are answered oldest first.
    while (waiting.length === 0) await new Promise(setImmediate);
    return waiting.shift() as PromiseWithResolvers<{ event_id: string }>;
  };
  return {
    takes: async (event_id: string) => (await next()).resolve({ event_id }),
    refuses: async () => (await next()).reject(new HomeserverError({ kind: "Forbidden", message: "no" })),
  };
}

test("a deleted message is gone at once, also for whoever comes back meanwhile, and back when that is refused", async () => {
  const message = said("oops");
  const answer = said("what?", { content: { "m.relates_to": { "m.in_reply_to": { event_id: message.event_id } } } });
  room.take({ event: message }, { event: answer });
  const chat = await room.open();
  await chat.reach((rows) => rows.length > 0);
  const { itemId } = chat.find("oops");
  const deleting = holds("redact");
  const refused = chat.timeline.deleteMessage(itemId);
  expect(chat.texts()).toEqual(["what?"]);
  expect(chat.find("what?").reply?.kind).toBe("Unavailable");
  // Closed with the deletion still unanswered: the new timeline must hide the message too, so that
  // state cannot belong to a single timeline.
  await chat.timeline.close();
  const again = await room.open();
  await again.reach((rows) => rows.length > 0);
  expect(again.texts()).toEqual(["what?"]);
  await deleting.refuses();
  await expect(refused).rejects.toMatchObject({ kind: "Forbidden" });
  expect(again.texts()).toEqual(["oops", "what?"]);

  const taken = again.timeline.deleteMessage(itemId);
  await deleting.takes("$redaction");
  await taken;
  expect(again.texts()).toEqual(["what?"]);
});

test("a vote counts at once, and a poll ends at once, until the homeserver refuses", async () => {
  const answers = ["a", "b"].map((id) => ({ "m.id": id, "m.text": [{ body: id }] }));
  const content = { "m.poll": { kind: "m.disclosed", question: { "m.text": [{ body: "Which?" }] }, answers } };
  room.take({ event: said("", { type: "m.poll.start", sender: room.context.userId, content }) });
  const chat = await room.open();
  const poll = (): PollCardInfo | undefined => chat.rows().find((row) => row.poll)?.poll;
  const state = () => [poll()?.hasVoted, poll()?.totalVotes, poll()?.hasEnded];
  await chat.reach(() => poll() !== undefined);
  const itemId = chat.rows().find((row) => row.poll)?.itemId as ItemId;
  const sending = holds("send");

  const voting = chat.timeline.voteInPoll(itemId, ["a" as PollAnswerId]);
  // Read without an await after the call, so the vote counts before the request is answered; the
  // refusal brings the total from 1 back to 0.
  expect(state()).toEqual([true, 1, false]);
  await sending.refuses();
  await expect(voting).rejects.toMatchObject({ kind: "Forbidden" });
  expect(state()).toEqual([false, 0, false]);

  const again = chat.timeline.voteInPoll(itemId, ["b" as PollAnswerId]);
  await sending.takes("$vote");
  await again;
  expect(state()).toEqual([true, 1, false]);
  const ending = chat.timeline.endPoll(itemId);
  expect(state()).toEqual([true, 1, true]);
  // Refusing the end takes back only the end: the vote that was taken before still counts as 1.
  await sending.refuses();
  await expect(ending).rejects.toMatchObject({ kind: "Forbidden" });
  expect(state()).toEqual([true, 1, false]);
});
