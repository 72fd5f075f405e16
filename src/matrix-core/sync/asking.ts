import { Logger } from "../../shared/log.ts";
import { pause } from "../pause.ts";
import type { SyncAnswer } from "../session/answers.ts";
import { besideItself } from "../session/beside-itself.ts";
import type { Homeserver, Query } from "../session/homeserver.ts";
import type { Network } from "../session/network.ts";
import { transfer } from "../session/transfers.ts";
import { silenceOf } from "./silence.ts";
import type { Terms } from "./sync-pace.ts";

const log = new Logger("matrix-core/sync/asking");

const LOOK_MS = 1000;

interface News {
  readonly answer: SyncAnswer;
  /** How long the homeserver took for it. */
  readonly tookMs: number;
}

/** Asks for what is new, and where the answer is overdue once more beside that. */
export async function askForNews(
  homeserver: Pick<Homeserver, "sync" | "versions">,
  network: Network,
  query: Query,
  terms: Terms,
  end: AbortSignal,
): Promise<News> {
  const { pollMs, limitMs, dueMs, endsInSilence } = terms;
  const answered = new AbortController();
  const silence = endsInSilence ? [silenceOf(homeserver, network, terms, answered.signal)] : [];
  const signal = AbortSignal.any([end, answered.signal, ...silence]);
  /** When these calls began, or something of an answer came. */
  let heardAt = performance.now();
  const onCame = (): void => {
    heardAt = performance.now();
  };

  /** Waits until the homeserver has answered others for so much longer. Asks it whether it is there, if nobody else does. */
  const overdue = async (lateMs: number, settled: AbortSignal): Promise<void> => {
    await pause(lateMs, settled);
    let asked = performance.now();
    while (!settled.aborted && network.heardAt <= heardAt + lateMs) {
      await pause(LOOK_MS, settled);
      if (settled.aborted || performance.now() - Math.max(asked, network.heardAt) < pollMs) continue;
      asked = performance.now();
      homeserver.versions().catch(() => undefined);
    }
    // If it has the call after all, its answer is near.
    await pause(LOOK_MS, settled);
  };

  const call = async (): Promise<News> => {
    const began = performance.now();
    const timeoutMs = Math.max(0, Math.round(limitMs - (performance.now() - heardAt)));
    const answer = await transfer({ onCame, end: signal }, () => homeserver.sync(query, { timeoutMs, signal }));
    return { answer, tookMs: performance.now() - began };
  };

  const ask = (lateMs: number): Promise<News> => {
    const again = (): Promise<News> => {
      log.info("the sync's answer is overdue, and asked for once more", { lateMs });
      // The time that it has for what was asked in its silence begins now.
      if (lateMs === 0) heardAt = performance.now();
      return ask(Math.max(pollMs, 2 * lateMs));
    };
    return besideItself(call, (settled) => overdue(lateMs, settled), again);
  };

  return ask(dueMs).finally(() => answered.abort());
}
