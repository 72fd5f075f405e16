import { useAttempt } from "../../common/controls/dialogs/use-attempt.ts";
import { useFocusBack } from "../../common/controls/focus/use-focus-back.ts";
import { nameInSentence } from "../../common/controls/name-in-sentence.ts";
import { type ProblemLines, problemLineOf, SERVER_PROBLEMS, withReason } from "../../common/controls/problem-lines.ts";

const CREATE_PROBLEMS: ProblemLines = {
  ...SERVER_PROBLEMS,
  Forbidden: withReason("The homeserver refused to create it"),
  NotFound: "The space is no longer known to this device.",
  InvalidSetting: "The category is no longer in the space.",
};

/** What the reader is told of a room, space, channel or category that could not be made. */
const createProblemOf = (error: unknown): string =>
  problemLineOf(CREATE_PROBLEMS, error) ?? "It could not be created. The log holds the details.";

/** Whether something of that name can be made now. */
export const mayCreate = (name: string, busy: boolean): boolean => !busy && name.trim() !== "";

/** How one form's creations go, one at a time. Closing the form stops none: a toast tells then of a failure. */
export function useCreation(): {
  readonly busy: boolean;
  readonly problem: string | undefined;
  /** Gives what was made, or calls `failed` and gives nothing. */
  readonly create: <Made>(
    name: string,
    make: () => Promise<Made>,
    failed: (error: unknown) => void,
  ) => Promise<Made | undefined>;
} {
  const { busy, problem, attempt } = useAttempt();
  useFocusBack(busy);
  return {
    busy,
    problem,
    create: (name, make, failed) =>
      attempt(make, (error, isGone) => {
        failed(error);
        const line = createProblemOf(error);
        return isGone ? `${nameInSentence(name)}: ${line}` : line;
      }),
  };
}
