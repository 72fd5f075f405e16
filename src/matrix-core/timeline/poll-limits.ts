import type { PollLimits } from "../../shared/core-port/composing.ts";

const LIMITS: PollLimits = { minAnswers: 2, maxAnswers: 10, maxQuestionLength: 300 };

/** Further on, of a text that was pasted by mistake, the number need not be exact: to find it would take long. */
const COUNTED = 3000;

/** The characters of a question as people count them, without the blanks around it. */
function lengthOf(question: string): number {
  const text = question.trim();
  const graphemes = new Intl.Segmenter(undefined, { granularity: "grapheme" });
  let count = 0;
  for (const { index } of graphemes.segment(text)) {
    if (count === COUNTED) return count + text.length - index;
    count += 1;
  }
  return count;
}

/** Whether a poll may be posted. Answers left empty are none. */
export function isCompletePoll(question: string, answers: readonly string[]): boolean {
  const length = lengthOf(question);
  const filled = answers.filter((answer) => answer.trim() !== "").length;
  return length > 0 && length <= LIMITS.maxQuestionLength && filled >= LIMITS.minAnswers && filled <= LIMITS.maxAnswers;
}

/** What the dialogue for a new poll asks. It needs no account. */
export const pollDraftOperations = {
  pollLimits: async (): Promise<PollLimits> => LIMITS,
  pollQuestionLength: async (text: string): Promise<number> => lengthOf(text),
  pollIsComplete: async (question: string, answers: readonly string[]): Promise<boolean> =>
    isCompletePoll(question, answers),
};
