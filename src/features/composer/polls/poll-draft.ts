/*
 * Models a poll being written as an immutable value, with pure functions that begin it, change it
 * and turn it into what is posted. Adding and removing keep the number of answers within the
 * limits, and give back the same draft where a limit forbids the change. Answers are found by key
 * rather than by position, and the keys are dropped on posting.
 */
import type { PollDuration, PollLimits, PostedPoll } from "../../../shared/core-port/composing.ts";

interface DraftAnswer {
  /** Keeps the answer's field while others come and go. */
  readonly key: number;
  readonly text: string;
}

/** A poll while it is written. */
interface PollDraft {
  /** As typed, like the answers: the core trims them. */
  readonly question: string;
  readonly answers: readonly DraftAnswer[];
  readonly allowsMultiple: boolean;
  readonly duration: PollDuration;
}

/**
 * The order of the entries matters, as `POLL_DURATIONS` takes it over.
 */
export const DURATION_WORDS: Readonly<Record<PollDuration, string>> = {
  OneHour: "1 hour",
  FourHours: "4 hours",
  EightHours: "8 hours",
  TwentyFourHours: "24 hours",
  ThreeDays: "3 days",
  OneWeek: "1 week",
};

/** From the shortest to the longest. */
export const POLL_DURATIONS = Object.keys(DURATION_WORDS) as readonly PollDuration[];

const STARTING_DURATION: PollDuration = "TwentyFourHours";

/**
 * Begins with as many blank answers as a poll must have: a minimum of 2 gives the keys 0 and 1.
 */
export const startingDraft = ({ minAnswers }: PollLimits): PollDraft => ({
  question: "",
  answers: Array.from({ length: minAnswers }, (_, key) => ({ key, text: "" })),
  allowsMultiple: false,
  duration: STARTING_DURATION,
});

export const canAddAnswer = ({ answers }: PollDraft, { maxAnswers }: PollLimits): boolean =>
  answers.length < maxAnswers;

export const canRemoveAnswer = ({ answers }: PollDraft, { minAnswers }: PollLimits): boolean =>
  answers.length > minAnswers;

export function withAnswerAdded(draft: PollDraft, limits: PollLimits): PollDraft {
  if (!canAddAnswer(draft, limits)) return draft;
  // One above the highest key present, so it is unique in the list: keys 0 and 2 give 3. The -1
  // lets an empty list begin at 0, where `Math.max` would otherwise give -Infinity.
  const key = Math.max(-1, ...draft.answers.map((answer) => answer.key)) + 1;
  return { ...draft, answers: [...draft.answers, { key, text: "" }] };
}

export function withAnswerRemoved(draft: PollDraft, limits: PollLimits, key: number): PollDraft {
  if (!canRemoveAnswer(draft, limits)) return draft;
  return { ...draft, answers: draft.answers.filter((answer) => answer.key !== key) };
}

/**
 * A key that is no longer in the list changes no text.
 */
export const withAnswerText = (draft: PollDraft, key: number, text: string): PollDraft => ({
  ...draft,
  answers: draft.answers.map((answer) => (answer.key === key ? { key, text } : answer)),
});

export const answerTexts = (answers: PollDraft["answers"]): readonly string[] => answers.map(({ text }) => text);

export const postedPoll = ({ question, answers, allowsMultiple, duration }: PollDraft): PostedPoll => ({
  question,
  answers: answerTexts(answers),
  allowsMultiple,
  duration,
});
