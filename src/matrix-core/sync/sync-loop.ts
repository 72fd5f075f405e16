import { uptime } from "node:os";
import { reasonOf } from "../../shared/core-error.ts";
import type { SyncState } from "../../shared/core-port/account.ts";
import { Logger } from "../../shared/log.ts";
import { pause } from "../pause.ts";
import { isEmpty, type SyncAnswer } from "../session/answers.ts";
import type { Presence, Questions } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { Network } from "../session/network.ts";
import { askForNews } from "./asking.ts";
import { SyncPace } from "./sync-pace.ts";
import { SyncPosition } from "./sync-position.ts";

const log = new Logger("matrix-core/sync/sync-loop");

/**
 * How long the homeserver holds an answer back while nothing happens: not long, so that the reader soon sees when none
 * comes.
 */
const POLL_MS = 7000;
/**
 * How long it holds an answer back while the reader is away. Not much longer: an answer that is lost on the way is
 * missed only after this.
 */
const AWAY_POLL_MS = 12_000;

/** After so long without an answer the reader has missed what the next one tells. */
const MISSED_S = 60;

const FIRST_FILTER = syncFilter(5);
const FILTER = syncFilter(50);

interface SyncLoopOptions {
  readonly homeserver: Questions;
  /** Where the next answer goes on; none before the first one. */
  readonly position: () => string | undefined;
  /**
   * Brings an answer into the store, and with it the new position, unless nothing came. `since` is the one that the answer
   * goes on from; `missed` tells that it is the first one for a while.
   */
  readonly apply: (answer: SyncAnswer, since: string | undefined, missed: boolean) => Promise<void>;
  readonly onState: (state: SyncState) => void;
  readonly network: Network;
  /** The first request waits until this completes. */
  readonly begin?: Promise<void> | undefined;
}

/**
 * Asks the homeserver for what is new, by long polling, again and again, and recovers by itself from whatever comes
 * between, with a backoff. One session has one loop, from its opening to its end; `core-session.ts` starts the families
 * before its first answer can be there, so that they miss no step.
 *
 * Each round asks from `position` on and waits until `apply` has the answer and the new position in the store, so at most
 * one answer is under way, and a process that is killed goes on where the store is. Nobody follows the loop for news:
 * those come through the change feed (`session/changes.ts`).
 */
export function startSyncLoop({ homeserver, position, apply, onState, network, begin }: SyncLoopOptions) {
  const stopping = new AbortController();
  const place = new SyncPosition(position);
  const pace = new SyncPace(network);
  const { promise: synced, resolve: tellSynced } = Promise.withResolvers<void>();
  let presence: Presence = "online";
  let isAway = false;
  /** When the last answer came, by the time that the machine has been up, its sleep included. */
  let answeredAt = Number.NEGATIVE_INFINITY;
  /** Why the last request failed; none after an answer. */
  let failure: string | undefined;

  let state: SyncState = "Idle";
  const setState = (next: SyncState): void => {
    if (next === state) return;
    log.info("the sync is in another state", { before: state, now: next });
    state = next;
    onState(next);
  };

  /** Asks once and has the answer in the store. Gives how long to wait before the next request. */
  const ask = async (): Promise<number> => {
    const { cut } = network;
    const { since } = place;
    const isWhole = since === undefined;
    const terms = pace.terms(isWhole, isAway ? AWAY_POLL_MS : POLL_MS);
    const { holdMs } = terms;
    const query = { since, filter: isWhole ? FIRST_FILTER : FILTER, timeout: holdMs, set_presence: presence };
    const began = performance.now();
    try {
      const { answer, tookMs } = await askForNews(homeserver, network, query, terms, stopping.signal);
      const isQuiet = isEmpty(answer);
      pace.took(tookMs, holdMs, isQuiet);
      const isTooSoon = performance.now() - began < holdMs / 2 && (answer.next_batch === since || isQuiet);
      await apply(answer, since, uptime() - answeredAt > MISSED_S);
      place.goOn(answer);
      answeredAt = uptime();
      failure = undefined;
      setState("Running");
      tellSynced();
      return pace.answered(isTooSoon);
    } catch (error) {
      if (error instanceof HomeserverError && error.status === 400 && place.forget()) {
        log.warn("the homeserver takes the position of the sync no more", { error });
        return pace.refused();
      }
      if (cut.aborted) pace.networkChanged();
      else if (!isCutOff(error, performance.now() - began, holdMs)) throw error;
      return 0;
    }
  };

  /** Whether a proxy's patience ended before the homeserver's, with which the next request reckons. */
  const isCutOff = (error: unknown, afterMs: number, holdMs: number): boolean =>
    error instanceof HomeserverError && error.status === 504 && afterMs < holdMs && pace.cutOff(afterMs);

  /** Tells of a failure and waits until the next try is worth it. */
  const recover = async (error: unknown): Promise<void> => {
    const isOffline = error instanceof HomeserverError && error.kind === "Network";
    const reason = reasonOf(error);
    // What fails after an outage is often something else than the outage.
    if (reason !== failure) log.warn("a sync failed", { error });
    failure = reason;
    const waitMs = pace.failed(error);
    setState(!isOffline ? "Error" : network.isTrusted ? "Offline" : "Untrusted");
    // What stands before a homeserver may answer for one that is out of reach.
    const isOut = error instanceof HomeserverError && error.mayBeDone;
    if (isOut) network.missed();
    // One that answers others all the time and fails at this has a rest all the same.
    const restMs = isOffline ? 0 : isOut ? waitMs / 4 : waitMs;
    await pause(restMs, stopping.signal);
    if (network.isOut) await network.wait(waitMs - restMs, stopping.signal);
  };

  const run = async (): Promise<void> => {
    await Promise.race([begin, new Promise((stopped) => stopping.signal.addEventListener("abort", stopped))]);
    while (!stopping.signal.aborted) {
      try {
        const waitMs = await ask();
        if (waitMs > 0) await pause(waitMs, stopping.signal);
      } catch (error) {
        if (!stopping.signal.aborted) await recover(error);
      }
    }
    setState("Terminated");
  };
  const running = run();

  return {
    /** Completes once the first answer of this run is in the store. */
    synced,
    /** How the reader is seen by others from the next request on, and whether they are away from the app. */
    setPresence(next: Presence, away: boolean): void {
      presence = next;
      isAway = away;
    },
    /** Ends it; completes once no answer is being applied any more. */
    async stop(): Promise<void> {
      stopping.abort();
      await running;
    },
  };
}

function syncFilter(limit: number): string {
  return JSON.stringify({
    room: { timeline: { limit, unread_thread_notifications: true }, state: { lazy_load_members: true } },
  });
}
