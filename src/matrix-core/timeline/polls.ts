import type { PollAnswer, PollCardInfo, PollEndInfo } from "../../shared/core-port/messages.ts";
import { present } from "../../shared/core-port/present.ts";
import { isRedacted, POLL_END, POLL_RESPONSE, POLL_START } from "../events/event-kinds.ts";
import { endsAtOf, pollOf, questionOf, wordsOf } from "../events/poll-content.ts";
import type { RoomView } from "../events/room-view.ts";
import { type Content, number, record, text, texts } from "../matrix-event.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import type { ItemSources } from "./item-sources.ts";

/** The standard's most answers; further ones are left out. */
const MOST_ANSWERS = 20;

interface Count {
  readonly answers: readonly PollAnswer[];
  readonly totalVotes: number;
  readonly endedAt: number | undefined;
  readonly winners: readonly PollAnswer[];
}

/** The poll as its card shows it. */
export function pollCardOf(stored: StoredEvent, content: Content, sources: ItemSources): PollCardInfo | undefined {
  const poll = pollOf(content);
  if (!poll) return undefined;
  const { answers, totalVotes, endedAt } = countOf(stored, content, responsesTo(stored, sources), sources.view);
  const kind = text(poll.kind);
  const isDisclosed = kind === "m.disclosed" || kind === "org.matrix.msc3381.poll.disclosed";
  const hasEnded = endedAt !== undefined;
  const { view } = sources;
  return present({
    question: questionOf(content) ?? "",
    answers,
    maxSelections: Math.min(mostOf(poll), Math.max(1, answers.length)),
    totalVotes,
    hasEnded,
    hasVoted: answers.some((answer) => answer.isChosen),
    isDisclosed,
    showsResults: isDisclosed || hasEnded,
    endsAtMs: endsAtOf(stored.event, content),
    canEnd: !hasEnded && stored.event.event_id !== "" && mayEnd(stored, view),
  });
}

/** The event that ended a poll; none where only its time has run out. */
export const pollEnder = (poll: StoredEvent, sources: ItemSources): StoredEvent | undefined =>
  endOf(poll, responsesTo(poll, sources), sources.view);

/** The line that tells how a poll ended; none for an end that does not count. */
export function pollEndOf(end: StoredEvent, sources: ItemSources): PollEndInfo | undefined {
  if (!POLL_END.includes(end.event.type) || isRedacted(end) || end.relation === undefined) return undefined;
  const stored = sources.context.events.byId(end.relation.target);
  if (!stored || !POLL_START.includes(stored.event.type) || isRedacted(stored)) return undefined;
  const responses = responsesTo(stored, sources);
  if (endOf(stored, responses, sources.view)?.event.event_id !== end.event.event_id) return undefined;
  const { content, sender, event_id } = stored.event;
  const { winners, totalVotes, endedAt } = countOf(stored, content, responses, sources.view);
  const starter = sources.view.face(sender);
  return {
    pollEventId: event_id,
    question: questionOf(content) ?? "",
    senderId: sender,
    senderName: starter.displayName,
    senderAvatarIndex: starter.avatarIndex,
    endedAtMs: endedAt ?? end.event.origin_server_ts,
    winners: winners.map((answer) => answer.text),
    winnerPercent: totalVotes === 0 ? 0 : (winners[0]?.percent ?? 0),
  };
}

/** How many answers a vote may name. */
const mostOf = ({ max_selections: most }: Content): number => Math.max(1, Math.floor(number(most) ?? 1));

/** The answers by their ids. A second one of the same id could not be told apart from the first. */
function optionsOf({ answers }: Content): ReadonlyMap<string, string> {
  const options = new Map<string, string>();
  for (const one of (Array.isArray(answers) ? answers : []).slice(0, MOST_ANSWERS)) {
    const answer = record(one);
    const id = text(answer?.["m.id"]) ?? text(answer?.id);
    if (id !== undefined && !options.has(id)) options.set(id, wordsOf(answer) ?? "");
  }
  return options;
}

/**
 * The votes in a poll and what ends it, oldest first. There may be thousands. Of an encrypted poll only the encrypted ones:
 * who sent a plain one is the homeserver's word alone.
 */
const responsesTo = ({ event, encrypted }: StoredEvent, { context, underWay }: ItemSources): readonly StoredEvent[] => [
  ...context.events.related(event.event_id, "m.reference").filter((response) => response.encrypted || !encrypted),
  ...underWay.of(event.event_id, "Response").map(({ response }) => response),
];

function countOf(stored: StoredEvent, content: Content, responses: readonly StoredEvent[], view: RoomView): Count {
  const poll = pollOf(content) ?? {};
  const options = optionsOf(poll);
  const most = mostOf(poll);
  // Its maker's app may have been closed as the time ran out, and have sent the end late.
  const end = endOf(stored, responses, view)?.event.origin_server_ts ?? Number.POSITIVE_INFINITY;
  const endsAt = endsAtOf(stored.event, content) ?? Number.POSITIVE_INFINITY;
  const first = endsAt <= Date.now() ? Math.min(end, endsAt) : end;
  const endedAt = first === Number.POSITIVE_INFINITY ? undefined : first;

  /** Everybody's last vote, also a spoiled one: it takes back the one before. */
  const ballots = new Map<string, readonly string[]>();
  for (const response of responses) {
    const { type, sender, content, origin_server_ts: time } = response.event;
    if (!POLL_RESPONSE.includes(type) || isRedacted(response) || time > (endedAt ?? Number.POSITIVE_INFINITY)) continue;
    const chosen = texts(content["m.selections"] ?? record(content["org.matrix.msc3381.poll.response"])?.answers);
    ballots.set(sender, chosen.every((id) => options.has(id)) ? [...new Set(chosen)].slice(0, most) : []);
  }
  const votesOf = (id: string): number => [...ballots.values()].filter((chosen) => chosen.includes(id)).length;
  const counted = [...options].map(([id, words]) => ({ id, text: words, votes: votesOf(id) }));
  const totalVotes = counted.reduce((sum, { votes }) => sum + votes, 0);
  const highest = Math.max(0, ...counted.map(({ votes }) => votes));
  const own = ballots.get(view.userId) ?? [];
  const answers = counted.map((answer) => ({
    ...answer,
    percent: totalVotes === 0 ? 0 : Math.round((answer.votes / totalVotes) * 100),
    isChosen: own.includes(answer.id),
    isWinner: endedAt !== undefined && highest > 0 && answer.votes === highest,
  }));
  return { answers, totalVotes, endedAt, winners: answers.filter((answer) => answer.isWinner) };
}

/** Whether somebody may end a poll: its maker, or whoever may delete others' messages. */
export function mayEnd({ event }: StoredEvent, view: RoomView, userId = view.userId): boolean {
  return event.sender === userId || view.may("ManageMessages", userId);
}

/** The first end by somebody who may end the poll. The homeserver takes one from anybody. */
function endOf(poll: StoredEvent, responses: readonly StoredEvent[], view: RoomView): StoredEvent | undefined {
  return responses.find(
    (end) => POLL_END.includes(end.event.type) && !isRedacted(end) && mayEnd(poll, view, end.event.sender),
  );
}
