import { useRef, useState } from "react";
import { useToast } from "../toasts/use-toast.ts";
import { useIsShown } from "../use-is-shown.ts";

interface Attempts {
  /** One is under way, or has succeeded: the dialogue goes then. */
  readonly busy: boolean;
  /** What the reader is told of the last one, which failed. */
  readonly problem: string | undefined;
  /**
   * Gives what `run` does, or nothing where that fails; `failed` finds the words for it. Where the dialogue has gone by then
   * a toast says them, unless there are none. Does nothing while busy.
   */
  readonly attempt: <Value>(
    run: () => Promise<Value>,
    failed: (error: unknown, isGone: boolean) => string,
  ) => Promise<Value | undefined>;
}

/** How the one thing goes that a dialogue is for, until it succeeds. */
export function useAttempt(): Attempts {
  const [busy, setBusy] = useState(false);
  const [problem, setProblem] = useState<string>();
  /** Also between two presses that come before the next drawing. */
  const isRunning = useRef(false);
  const isShown = useIsShown();
  const toast = useToast();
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
        const text = failed(error, !isShown());
        if (!isShown() && text !== "") toast({ kind: "Failure", text });
        // Together with the problem, which a field can only then be focused for.
        setProblem(text);
        setBusy(false);
        return undefined;
      }
    },
  };
}
