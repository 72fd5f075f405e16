import { CoreError } from "../shared/core-error.ts";
import { Logger } from "../shared/log.ts";
import { within } from "../shared/within.ts";
import { WriteChain } from "../shared/write-chain.ts";

const log = new Logger("matrix-core/background-work");

const RETRY_MS = 60_000;
const LONGEST_RETRY_MS = 16 * RETRY_MS;
/** The others go on beside one that takes longer: a homeserver may look in vain for a room's history for minutes. */
const ALONE_MS = 5000;

/**
 * Gives what starts a piece of work that nobody waits for: one run after another, and a retry a minute after one that
 * failed, or later where the homeserver refuses again and again. Nothing starts any more once `closing` is aborted.
 */
export function backgroundWork(what: string, closing: AbortSignal, work: () => Promise<void>): () => void {
  const runs = new WriteChain();
  let retry: NodeJS.Timeout | undefined;
  let refusals = 0;
  const start = (): void => {
    clearTimeout(retry);
    runs
      .run(async () => {
        if (!closing.aborted) await work();
        refusals = 0;
      })
      .catch((error: unknown) => {
        if (closing.aborted) return;
        log.debug("a piece of work has to be done again", { what, error });
        clearTimeout(retry);
        retry = setTimeout(start, Math.min(RETRY_MS * 2 ** refusals, LONGEST_RETRY_MS)).unref();
        // Without a line nobody is asked.
        if (!(error instanceof CoreError) || error.kind !== "Network") refusals += 1;
      });
  };
  return start;
}

/**
 * Does such work for one after another, until `closing` is aborted. Where it fails or hangs, that holds up none of the others;
 * a failure is told at the end.
 */
export async function forEachOf<Item>(
  items: Iterable<Item>,
  closing: AbortSignal,
  work: (item: Item) => Promise<void>,
): Promise<void> {
  const failures: unknown[] = [];
  const late: Promise<unknown>[] = [];
  for (const item of items) {
    if (closing.aborted) return;
    const done = work(item).catch((error: unknown) => failures.push(error));
    if (!(await within(ALONE_MS, done))) late.push(done);
  }
  await Promise.all(late);
  if (failures.length > 0) throw failures[0];
}
