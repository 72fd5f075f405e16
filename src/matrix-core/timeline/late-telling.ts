import { Logger } from "../../shared/log.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";

const log = new Logger("matrix-core/timeline/late-telling");

const RETRY_MS = 60_000;
const UNTOLD = "timeline/untold-receipts";

/** What was read: of a thread, or of a room with all of its threads. */
export interface ReadUpTo {
  readonly roomId: string;
  readonly eventId: string;
  readonly thread?: string;
}

interface Tell {
  readonly tell: () => Promise<unknown>;
  /** What the next run tells if this one can't. */
  readonly read?: ReadUpTo | undefined;
}

/**
 * Tells the homeserver what the reader has read. `what` names that of which only the latest counts. It completes also when
 * the homeserver can't hear it now, which is told the latest once it is back, and fails when the homeserver refuses.
 */
export type TellOfReading = (what: string, tell: Tell["tell"], read?: ReadUpTo) => Promise<void>;

export function lateTelling({
  own,
  homeserver,
  network,
  synced,
  closing,
}: Pick<SessionContext, "own" | "homeserver" | "network" | "synced" | "closing">): TellOfReading {
  const untold = new Map<string, Tell>();
  let isWaiting = false;

  const attempt = async (what: string, told: Tell): Promise<void> => {
    let isOver = true;
    try {
      await told.tell();
    } catch (error) {
      log.debug("the homeserver did not take what was read", { what, error });
      isOver = !(error instanceof HomeserverError && error.mayPass);
      if (isOver) throw error;
    } finally {
      if (isOver && untold.get(what) === told) untold.delete(what);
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

  const tellOf: TellOfReading = async (what, tell, read) => {
    const told = { tell, read };
    untold.set(what, told);
    await attempt(what, told);
    if (untold.get(what) === told) void tellLate();
  };

  const left = keptValue<readonly (readonly [string, ReadUpTo])[]>(own, UNTOLD) ?? [];
  closing.addEventListener("abort", () => {
    const reads = [...untold].flatMap(([what, { read }]) => (read ? [[what, read] as const] : []));
    try {
      if (reads.length + left.length > 0) keepValue(own, UNTOLD, reads.length > 0 ? reads : undefined);
    } catch (error) {
      log.warn("what was read could not be noted", { error });
    }
  });
  void synced.then(() => {
    for (const [what, read] of left) {
      // What was read since counts.
      if (untold.has(what)) continue;
      const { roomId, eventId, thread } = read;
      tellOf(what, () => homeserver.receipt(roomId, eventId, thread), read).catch(() => undefined);
    }
  });
  return tellOf;
}
