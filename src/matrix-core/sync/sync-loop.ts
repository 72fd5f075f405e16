import type { SyncState } from "../../shared/core-port/account.ts";
import { Logger } from "../../shared/log.ts";
import type { Homeserver, SyncAnswer } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";

const log = new Logger("matrix-core/sync/sync-loop");

/** How long the homeserver holds an answer back while nothing happens. */
const POLL_MS = 30_000;
/** What an answer may take beyond that; the first one of a large account is slow. */
const POLL_GRACE_MS = 30_000;
const FIRST_POLL_MS = 10 * 60_000;

const LONGEST_WAIT_MS = 30_000;

/** The clock is looked at this often; when it jumped by more than the slack, the machine slept. */
const CLOCK_LOOK_MS = 5_000;
const CLOCK_SLACK_MS = 15_000;

const FIRST_FILTER = syncFilter(5);
const FILTER = syncFilter(50);

export type Presence = "online" | "unavailable" | "offline";

interface SyncLoopOptions {
  readonly homeserver: Homeserver;
  /** Where the next answer goes on; none before the first one. */
  readonly position: () => string | undefined;
  /** Brings an answer into the store, and with it the new position. */
  readonly apply: (answer: SyncAnswer) => Promise<void>;
  readonly onState: (state: SyncState) => void;
}

interface SyncLoop {
  /** Completes once the first answer of this run is in the store. */
  readonly synced: Promise<void>;
  /** How the reader is seen by others from the next request on. */
  setPresence(presence: Presence): void;
  /** Ends it; completes once no answer is being applied any more. */
  stop(): Promise<void>;
}

/** Asks the homeserver for what is new, again and again, and recovers by itself from whatever comes between. */
export function startSyncLoop({ homeserver, position, apply, onState }: SyncLoopOptions): SyncLoop {
  const stopping = new AbortController();
  let round = new AbortController();
  let presence: Presence = "online";
  let failures = 0;
  let tellSynced: () => void;
  const synced = new Promise<void>((resolve) => {
    tellSynced = resolve;
  });

  let state: SyncState = "Idle";
  const setState = (next: SyncState): void => {
    if (next === state) return;
    log.info("the sync is in another state", { before: state, now: next });
    state = next;
    onState(next);
  };

  let clock = Date.now();
  const watch = setInterval(() => {
    const slept = Math.abs(Date.now() - clock - CLOCK_LOOK_MS) > CLOCK_SLACK_MS;
    clock = Date.now();
    if (!slept) return;
    log.info("the clock jumped; the sync asks anew");
    failures = 0;
    round.abort();
  }, CLOCK_LOOK_MS);
  watch.unref();

  const ask = async (): Promise<void> => {
    const since = position();
    const answer = await homeserver.sync(
      {
        since,
        filter: since === undefined ? FIRST_FILTER : FILTER,
        // After a failure the first answer comes at once, so that the state is told soon.
        timeout: since === undefined || state !== "Running" ? 0 : POLL_MS,
        set_presence: presence,
      },
      { timeoutMs: since === undefined ? FIRST_POLL_MS : POLL_MS + POLL_GRACE_MS, signal: round.signal },
    );
    await apply(answer);
    failures = 0;
    setState("Running");
    tellSynced();
  };

  const run = async (): Promise<void> => {
    while (!stopping.signal.aborted) {
      round = new AbortController();
      try {
        await ask();
      } catch (error) {
        if (stopping.signal.aborted) break;
        if (round.signal.aborted) continue;
        failures += 1;
        setState(error instanceof HomeserverError && error.kind === "Network" ? "Offline" : "Error");
        if (failures === 1) log.warn("a sync failed", { error });
        await pause(waitAfter(error, failures), round.signal);
      }
    }
    clearInterval(watch);
    setState("Terminated");
  };
  const running = run();

  return {
    synced,
    setPresence(next) {
      presence = next;
    },
    async stop() {
      stopping.abort();
      round.abort();
      await running;
    },
  };
}

/** How long to wait before the next try: as the homeserver asks, else longer after each failure. */
export function waitAfter(error: unknown, failures: number): number {
  const asked = error instanceof HomeserverError ? error.retryAfterMs : undefined;
  if (asked !== undefined) return Math.min(Math.max(asked, 0), 5 * 60_000);
  const wait = Math.min(LONGEST_WAIT_MS, 500 * 2 ** (failures - 1));
  return wait * (0.75 + Math.random() / 2);
}

/** Waits; ends early when `signal` is aborted. */
export function pause(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal.aborted) return resolve();
    const done = (): void => {
      clearTimeout(timer);
      signal.removeEventListener("abort", done);
      resolve();
    };
    const timer = setTimeout(done, ms);
    signal.addEventListener("abort", done);
  });
}

function syncFilter(limit: number): string {
  return JSON.stringify({ room: { timeline: { limit }, state: { lazy_load_members: true } } });
}
