import { useRef, useState } from "react";

interface KeptOrTold {
  /** What stands under the setting: that the last change was not kept. */
  readonly problem: string | undefined;
  /** Writes a change, and clears what was said of the one before. */
  keep(write: () => Promise<unknown>): void;
}

/** Tells the reader under a setting, and whoever logs it, when a change of it could not be kept. */
export function useKeptOrTold(log: (error: unknown) => void): KeptOrTold {
  const [problem, setProblem] = useState<string>();
  const latest = useRef<Promise<unknown>>(undefined);
  return {
    problem,
    keep: (write) => {
      setProblem(undefined);
      const writing = write();
      latest.current = writing;
      writing.catch((error) => {
        log(error);
        // A later change may be kept all the same.
        if (latest.current === writing) setProblem("The setting could not be kept.");
      });
    },
  };
}
