import type { PollAnswer, PollCardInfo } from "../../../shared/core-port/messages.ts";
import type { Ballot } from "./ballots.ts";

/** "Posting": the homeserver does not have the poll yet. */
type PollCardState = "Ended" | "Posting" | "Voted" | "Results" | "Choosing";

/** The sign at an answer's end: what it can be chosen with, or that it has the reader's vote. */
export type AnswerMarkKind = "Ring" | "Box" | "Vote" | "None";

export interface AnswerLook {
  readonly answer: PollAnswer;
  readonly mark: AnswerMarkKind;
  readonly selectable: boolean;
  readonly selected: boolean;
  readonly voted: boolean;
  readonly showsResult: boolean;
  readonly winner: boolean;
}

export interface PollButtons {
  readonly showResults: boolean;
  /** "Faded" until an answer is chosen. */
  readonly vote?: "Ready" | "Faded";
  readonly goBack: boolean;
  readonly removeVote: boolean;
}

/** Everything that a poll's card shows. */
interface PollCardLook {
  readonly kind: PollCardState;
  readonly prompt?: string;
  readonly answers: readonly AnswerLook[];
  readonly votes: string;
  /** Follows the votes: how long the poll runs, or that it has ended. */
  readonly after?: string;
  readonly buttons: PollButtons;
}

function pollCardState({ hasEnded, hasVoted, isDisclosed }: PollCardInfo, isSent: boolean, { looking }: Ballot) {
  if (hasEnded) return "Ended";
  if (!isSent) return "Posting";
  if (hasVoted) return "Voted";
  return looking && isDisclosed ? "Results" : "Choosing";
}

/** What the card shows of a poll, given whether it was sent, the reader's ballot and the time. */
export function pollCardLook(poll: PollCardInfo, isSent: boolean, ballot: Ballot, nowMs: number): PollCardLook {
  const kind = pollCardState(poll, isSent, ballot);
  const isChoosing = kind === "Choosing";
  const isSettled = kind === "Voted" || kind === "Ended";
  const takesSeveral = poll.maxSelections > 1;
  const showsResult = kind === "Results" || (isSettled && poll.showsResults);
  const markOf = ({ isChosen }: PollAnswer): AnswerMarkKind => {
    if (isChoosing) return takesSeveral ? "Box" : "Ring";
    return isSettled && isChosen ? "Vote" : "None";
  };
  const answers = poll.answers.map((answer) => ({
    answer,
    mark: markOf(answer),
    selectable: isChoosing,
    selected: isChoosing && ballot.selected.includes(answer.id),
    voted: !isChoosing && answer.isChosen,
    showsResult,
    winner: kind === "Ended" && answer.isWinner,
  }));
  const after = afterOf(poll, nowMs);
  return {
    kind,
    ...(kind !== "Ended" && { prompt: takesSeveral ? "Select one or more answers" : "Select one answer" }),
    answers,
    votes: votesText(poll.totalVotes),
    ...(after !== undefined && { after }),
    buttons: {
      showResults: isChoosing && poll.isDisclosed,
      ...(isChoosing && { vote: answers.some(({ selected }) => selected) ? "Ready" : "Faded" }),
      goBack: kind === "Results",
      removeVote: kind === "Voted",
    },
  };
}

/** What the answers have got, for whoever hears the card; none where that may not be seen yet. */
export function spokenResults({ answers }: Pick<PollCardLook, "answers">): string {
  const shown = answers.filter(({ showsResult }) => showsResult);
  return shown
    .map(({ answer, mark }) => `${answer.text}: ${votesText(answer.votes)}${mark === "Vote" ? ", yours" : ""}`)
    .join("; ");
}

export const votesText = (count: number): string => (count === 1 ? "1 vote" : `${count} votes`);

function afterOf({ hasEnded, endsAtMs }: PollCardInfo, nowMs: number): string | undefined {
  if (hasEnded) return "Poll ended";
  return endsAtMs === undefined ? undefined : pollTimeLeft(endsAtMs, nowMs);
}

const MINUTE_MS = 60_000;

/** How long a poll still runs. None once its time is over, until it is told to have ended. */
function pollTimeLeft(endsAtMs: number, nowMs: number): string | undefined {
  const left = endsAtMs - nowMs;
  if (left <= 0) return undefined;
  const minutes = Math.max(1, Math.round(left / MINUTE_MS));
  if (minutes < 60) return `${minutes}m left`;
  const hours = Math.round(minutes / 60);
  return hours <= 24 ? `${hours}h left` : `${Math.round(hours / 24)}d left`;
}
