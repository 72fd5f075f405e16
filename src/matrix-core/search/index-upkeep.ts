import { Logger } from "../../shared/log.ts";
import { pause } from "../pause.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { SearchIndex } from "./search-index.ts";

const log = new Logger("matrix-core/search/index-upkeep");

/** What changes together is indexed together, and nothing while the session starts. */
const QUIET_MS = 3000;
/** The rest after each step: whatever the reader does goes before. */
const REST_MS = 30;

/** Brings the index up to date in the background, that of an older account from its newest messages on. */
export function keepIndexed({ changes, closing }: SessionContext, index: SearchIndex): () => void {
  let isRunning = false;
  const run = async (): Promise<void> => {
    if (isRunning) return;
    isRunning = true;
    try {
      await pause(QUIET_MS, closing);
      while (!closing.aborted) {
        const block = index.nextDue();
        if (block === undefined) break;
        index.refresh(block);
        await pause(REST_MS, closing);
      }
    } catch (error) {
      log.warn("the search index could not be brought up to date", { error });
    } finally {
      isRunning = false;
    }
  };
  void run();
  return changes.follow(() => void run());
}
