import { uptime } from "node:os";
import type { SyncState } from "../../shared/core-port/account.ts";
import { Logger } from "../../shared/log.ts";
import { pause } from "../pause.ts";
import { isEmpty, type SyncAnswer } from "../session/answers.ts";
import type { Homeserver, Presence } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { Network } from "../session/network.ts";
import { waitAfter } from "../session/wait-after.ts";
import { returnOf, silenceOf } from "./silence.ts";

const log = new Logger("matrix-core/sync/sync-loop");

/** How long the homeserver holds an answer back while nothing happens: not long, so that the reader soon sees when none comes. */
const POLL_MS = 7000;
/** The same while the reader is away. */
const AWAY_POLL_MS = 30_000;
/** What an answer may take in all; the first one of a large account is slow, and so is one after months on a slow line. */
const ANSWER_MS = 60_000;
const LONGEST_ANSWER_MS = 10 * 60_000;
/**
 * After a break the first try may go out on a connection that is dead. Later ones get longer: the homeserver may have much
 * to tell.
 */
const FIRST_TRY_MS = 10_000;

/** After so long without an answer the reader has missed what the next one tells. */
const MISSED_S = 60;

/** After an answer that brought nothing, though the homeserver should have held it back. */
const LONGEST_IDLE_WAIT_MS = 5000;

const FIRST_FILTER = syncFilter(5);
const FILTER = syncFilter(50);

interface SyncLoopOptions {
  readonly homeserver: Homeserver;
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

interface SyncLoop {
  /** Completes once the first answer of this run is in the store. */
  readonly synced: Promise<void>;
  /** How the reader is seen by others from the next request on, and whether they are away from the app. */
  setPresence(presence: Presence, isAway: boolean): void;
  /** Ends it; completes once no answer is being applied any more. */
  stop(): Promise<void>;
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
export function startSyncLoop({ homeserver, position, apply, onState, network, begin }: SyncLoopOptions): SyncLoop {
  const stopping = new AbortController();
  let presence: Presence = "online";
  let isAway = false;
  let failures = 0;
  let failedAt = 0;
  /** Aborted when the homeserver answers others again, but not the request that it was sent in its silence. */
  let returned: AbortSignal | undefined;
  /** Answers in a row that came too soon. */
  let idle = 0;
  /** When the last answer came, by the time that the machine has been up, its sleep included. */
  let answeredAt = Number.NEGATIVE_INFINITY;
  /** Whether the last request was answered. */
  let isReached = false;
  /** The homeserver doesn't know the position any more: it tells the whole account anew. */
  let isForgotten = false;
  /** Where an answer that brought nothing led to. That is not written down: from where it began the same would come. */
  let ahead: string | undefined;
  const { promise: synced, resolve: tellSynced } = Promise.withResolvers<void>();

  let state: SyncState = "Idle";
  const setState = (next: SyncState): void => {
    if (next === state) return;
    log.info("the sync is in another state", { before: state, now: next });
    state = next;
    onState(next);
  };

  /** Gives how long to wait before the next request. */
  const ask = async (): Promise<number> => {
    const since = isForgotten ? undefined : (ahead ?? position());
    const poll = isAway ? AWAY_POLL_MS : POLL_MS;
    // After a failure the first answer comes at once, so that the state is told soon.
    const timeout = since === undefined || !isReached ? 0 : poll;
    const isBroken = !isReached && state !== "Idle";
    const limit = isBroken ? Math.min(LONGEST_ANSWER_MS, FIRST_TRY_MS * 2 ** failures) : ANSWER_MS;
    const began = performance.now();
    const answered = new AbortController();
    const ends = [stopping.signal];
    returned =
      isBroken && network.heardAt < failedAt ? returnOf(homeserver, network, poll, answered.signal) : undefined;
    if (returned) ends.push(returned);
    // A whole account may fill the line for longer than a silence takes.
    else if (since !== undefined) ends.push(silenceOf(homeserver, network, poll, answered.signal));
    const answer = await homeserver
      .sync(
        { since, filter: since === undefined ? FIRST_FILTER : FILTER, timeout, set_presence: presence },
        {
          timeoutMs: since === undefined ? LONGEST_ANSWER_MS : limit,
          signal: AbortSignal.any(ends),
        },
      )
      .finally(() => answered.abort());
    const isTooSoon = performance.now() - began < timeout / 2 && (answer.next_batch === since || isEmpty(answer));
    const missed = uptime() - answeredAt > MISSED_S;
    await apply(answer, since, missed);
    ahead = isEmpty(answer) ? answer.next_batch : undefined;
    answeredAt = uptime();
    failures = 0;
    isReached = true;
    isForgotten = false;
    setState("Running");
    tellSynced();
    idle = isTooSoon ? idle + 1 : 0;
    return isTooSoon ? Math.min(LONGEST_IDLE_WAIT_MS, 250 * 2 ** idle) : 0;
  };

  const run = async (): Promise<void> => {
    await Promise.race([begin, new Promise((stopped) => stopping.signal.addEventListener("abort", stopped))]);
    while (!stopping.signal.aborted) {
      const { cut } = network;
      try {
        const wait = await ask();
        if (wait > 0) await pause(wait, stopping.signal);
      } catch (error) {
        isReached = false;
        if (stopping.signal.aborted) break;
        if (error instanceof HomeserverError && error.status === 400 && !isForgotten && position() !== undefined) {
          log.warn("the homeserver takes the position of the sync no more", { error });
          isForgotten = true;
          continue;
        }
        if (cut.aborted) {
          failures = 0;
          continue;
        }
        if (returned?.aborted) continue;
        failures += 1;
        failedAt = performance.now();
        const isOffline = error instanceof HomeserverError && error.kind === "Network";
        setState(!isOffline ? "Error" : network.isTrusted ? "Offline" : "Untrusted");
        if (failures === 1) log.warn("a sync failed", { error });
        if (isOffline) network.missed();
        const wait = waitAfter(error, failures);
        await (isOffline ? network.wait(wait, stopping.signal) : pause(wait, stopping.signal));
      }
    }
    setState("Terminated");
  };
  const running = run();

  return {
    synced,
    setPresence(next, away) {
      presence = next;
      isAway = away;
    },
    async stop() {
      stopping.abort();
      await running;
    },
  };
}

function syncFilter(limit: number): string {
  return JSON.stringify({ room: { timeline: { limit }, state: { lazy_load_members: true } } });
}
