import { useRef, useState } from "react";

interface Attempts {
  /** One is under way, or has succeeded: the dialogue goes then. */
  readonly busy: boolean;
  /** What the reader is told of the last one, which failed. */
  readonly problem: string | undefined;
  /** Gives what `run` does, or nothing where that fails; `failed` finds the words for it. Does nothing while busy. */
  readonly attempt: <Value>(
    run: () => Promise<Value>,
    failed: (error: unknown) => string,
  ) => Promise<Value | undefined>;
}

/** How the one thing goes that a dialogue is for, until it succeeds. */
export function useAttempt(): Attempts {
  const [busy, setBusy] = useState(false);
  const [problem, setProblem] = useState<string>();
  /** Also between two presses that come before the next drawing. */
  const isRunning = useRef(false);
  return {
    busy,
    problem,
    attempt: async (run, failed) => {
      if (isRunning.current) return undefined;
      isRunning.current = true;
      setBusy(true);
      setProblem(undefined);
      try {
        return await run();
      } catch (error) {
        isRunning.current = false;
        // Together with the problem, which a field can only then be focused for.
        setProblem(failed(error));
        setBusy(false);
        return undefined;
      }
    },
  };
}
