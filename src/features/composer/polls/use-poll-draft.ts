/*
 * Keeps a poll's draft in React state, has the core check it as it changes, and posts it. The
 * question's length and the draft's completeness come back asynchronously through `useCheck`, and
 * the latter decides with `busy` whether posting is possible. `usePollLimits` reads the limits
 * separately, and they must be there before `usePollDraft` is called, since the first draft is
 * built from them.
 */
import { useCallback, useEffect, useState } from "react";
import { useAttempt } from "../../../common/controls/dialogs/use-attempt.ts";
import { useOwnClose } from "../../../common/controls/dialogs/use-own-close.ts";
import { useRead } from "../../../common/controls/use-read.ts";
import type { Core } from "../../../common/core/core.ts";
import type { PollDuration, PollLimits } from "../../../shared/core-port/composing.ts";
import { Logger } from "../../../shared/log.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import {
  answerTexts,
  canAddAnswer,
  canRemoveAnswer,
  postedPoll,
  startingDraft,
  withAnswerAdded,
  withAnswerRemoved,
  withAnswerText,
} from "./poll-draft.ts";

const logger = new Logger("features/composer/polls/use-poll-draft");

const POST_PROBLEM = "The poll could not be posted.";

type PollCore = Pick<Core, "pollLimits" | "pollQuestionLength" | "pollIsComplete" | "startPoll">;

async function readLimits(core: Pick<Core, "pollLimits">): Promise<PollLimits | undefined> {
  try {
    return await core.pollLimits();
  } catch (error) {
    logger.warn("a poll's limits could not be read", { error });
    return undefined;
  }
}

/** What polls may be like; nothing until the core has said so. */
export function usePollLimits(core: Pick<Core, "pollLimits">): PollLimits | undefined {
  const limits = useRead(core, [], readLimits);
  // A read that is under way and one that failed both give undefined, so a caller can't tell them
  // apart.
  return limits === "Reading" ? undefined : limits;
}

/** What the core says of the draft: the answer to the newest `ask`, and the one before until that is there. */
function useCheck<Value>(what: string, ask: () => Promise<Value>): Value | undefined {
  const [value, setValue] = useState<Value>();
  // Runs again whenever `ask` is another function. Callers must therefore keep it stable with
  // `useCallback`, or the core would be asked after every render.
  useEffect(() => {
    // Each run has its own flag, which the cleanup lowers on the next `ask` or on unmounting. If
    // the answer for "a" arrives after the question has become "ab", it is dropped, even if it
    // comes last.
    let isNewest = true;
    ask().then(
      (answer) => {
        // Wrapped in a function because React would call a `Value` that is itself a function as an
        // updater.
        if (isNewest) setValue(() => answer);
      },
      (error: unknown) => logger.warn("the core could not check the poll", { what, error }),
    );
    return () => {
      isNewest = false;
    };
  }, [what, ask]);
  return value;
}

/** A poll that the reader writes, and its posting into a timeline. */
export function usePollDraft(core: PollCore, key: TimelineKey, limits: PollLimits, onClose: () => void) {
  // The limits shape the draft on the first render only. Later ones count for adding and removing,
  // but don't rebuild it.
  const [draft, setDraft] = useState(() => startingDraft(limits));
  const { busy, problem, attempt } = useAttempt();
  const ownClose = useOwnClose(onClose);

  const { question, answers } = draft;
  const questionLength = useCheck(
    "length",
    useCallback(() => core.pollQuestionLength(question), [core, question]),
  );
  // Changing the duration or the multiple choice keeps the same `answers` array, so neither asks
  // the core again.
  const isComplete = useCheck(
    "complete",
    useCallback(() => core.pollIsComplete(question, answerTexts(answers)), [core, question, answers]),
  );
  // Before the first answer `isComplete` is undefined, which counts as not complete.
  const canPost = isComplete === true && !busy;

  // Closes only once the core has taken the poll. A rejection skips `ownClose`, and `failed`
  // supplies the words for it.
  const post = async (): Promise<void> => {
    await core.startPoll(key, postedPoll(draft));
    ownClose();
  };
  const failed = (error: unknown): string => {
    logger.warn("a poll could not be posted", { ...key, error });
    return POST_PROBLEM;
  };

  return {
    draft,
    questionLength,
    canPost,
    problem,
    canAdd: canAddAnswer(draft, limits),
    canRemove: canRemoveAnswer(draft, limits),
    // This and the other changes build on `before`, not on the rendered `draft`, so two of them
    // ahead of one render don't undo each other.
    changeQuestion: (text: string) => setDraft((before) => ({ ...before, question: text })),
    changeAnswer: (answer: number, text: string) => setDraft((before) => withAnswerText(before, answer, text)),
    addAnswer: () => setDraft((before) => withAnswerAdded(before, limits)),
    removeAnswer: (answer: number) => setDraft((before) => withAnswerRemoved(before, limits, answer)),
    changeAllowsMultiple: () => setDraft((before) => ({ ...before, allowsMultiple: !before.allowsMultiple })),
    chooseDuration: (duration: PollDuration) => setDraft((before) => ({ ...before, duration })),
    // Checks `canPost` itself, so a call does nothing while a posting runs, whichever control it
    // came from.
    post: () => {
      if (canPost) void attempt(post, failed);
    },
  };
}

export type PollDrafting = ReturnType<typeof usePollDraft>;
