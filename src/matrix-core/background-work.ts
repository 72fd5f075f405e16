import { Logger } from "../shared/log.ts";
import { WriteChain } from "../shared/write-chain.ts";

const log = new Logger("matrix-core/background-work");

const RETRY_MS = 60_000;

type Piece = () => Promise<void>;

/**
 * Gives what starts a piece of work that nobody waits for: one run after another, and a retry a minute after one that
 * failed. Nothing starts any more once `closing` is aborted. Of several pieces one that fails holds up none of the others.
 */
export function backgroundWork(
  what: string,
  closing: AbortSignal,
  work: () => Promise<void> | readonly Piece[],
): () => void {
  const runs = new WriteChain();
  let retry: NodeJS.Timeout | undefined;
  const start = (): void => {
    clearTimeout(retry);
    runs
      .run(async () => {
        const begun = closing.aborted ? [] : work();
        if (!("length" in begun)) return begun;
        const failures: unknown[] = [];
        for (const piece of begun) {
          if (!closing.aborted) await piece().catch((error: unknown) => failures.push(error));
        }
        if (failures.length > 0) throw failures[0];
      })
      .catch((error: unknown) => {
        if (closing.aborted) return;
        log.debug("a piece of work has to be done again", { what, error });
        clearTimeout(retry);
        retry = setTimeout(start, RETRY_MS).unref();
      });
  };
  return start;
}
