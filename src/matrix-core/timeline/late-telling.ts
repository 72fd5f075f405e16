import { Logger } from "../../shared/log.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";

const log = new Logger("matrix-core/timeline/late-telling");

const RETRY_MS = 60_000;

type Tell = () => Promise<unknown>;

/**
 * Tells the homeserver what the reader has read. `what` names that of which only the latest counts. It completes also when
 * the homeserver can't hear it now, which is told the latest once it is back, and fails when the homeserver refuses.
 */
export type TellOfReading = (what: string, tell: Tell) => Promise<void>;

export function lateTelling({ network, closing }: Pick<SessionContext, "network" | "closing">): TellOfReading {
  const untold = new Map<string, Tell>();
  let isWaiting = false;

  const attempt = async (what: string, tell: Tell): Promise<void> => {
    let isOver = true;
    try {
      await tell();
    } catch (error) {
      log.debug("the homeserver did not take what was read", { what, error });
      isOver = !(error instanceof HomeserverError && error.mayPass);
      if (isOver) throw error;
    } finally {
      if (isOver && untold.get(what) === tell) untold.delete(what);
    }
  };

  const tellLate = async (): Promise<void> => {
    if (isWaiting) return;
    isWaiting = true;
    while (untold.size > 0) {
      await network.wait(RETRY_MS, closing);
      if (closing.aborted) return;
      for (const [what, tell] of [...untold]) await attempt(what, tell).catch(() => undefined);
    }
    isWaiting = false;
  };

  return async (what, tell) => {
    untold.set(what, tell);
    await attempt(what, tell);
    if (untold.get(what) === tell) void tellLate();
  };
}
