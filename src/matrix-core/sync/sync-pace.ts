import { HomeserverError } from "../session/homeserver-error.ts";
import type { Network } from "../session/network.ts";
import { waitAfter } from "../session/wait-after.ts";

/** What an answer may take in all; the first one of a large account is slow, and so is one after months on a slow line. */
const ANSWER_MS = 60_000;
const LONGEST_ANSWER_MS = 10 * 60_000;
/**
 * After a break the first try may go out on a connection that is dead. Later ones get longer: the homeserver may have much
 * to tell.
 */
const FIRST_TRY_MS = 10_000;

/** How long a homeserver may take to say that it is there; longer where it is known to take long. */
const PATIENCE_MS = 2000;
const LONGEST_PATIENCE_MS = 15_000;

/**
 * Between tries without a line to the homeserver. Where this machine's own network stays, as behind a router that has lost its
 * line, only the next try finds it back.
 */
const LONGEST_OFFLINE_WAIT_MS = 8000;

/** So much sooner than a held request was cut off the next one is to be answered, and no sooner than this. */
const CUT_LEAD_MS = 1000;
const SHORTEST_HOLD_MS = 500;

/** Between requests for the whole account, from where the homeserver soon refuses to go on. */
const LONGEST_REFUSAL_WAIT_MS = 5 * 60_000;
const SOON_MS = 3 * LONGEST_REFUSAL_WAIT_MS;

/** After an answer that brought nothing, though the homeserver should have held it back. */
const LONGEST_IDLE_WAIT_MS = 5000;

/**
 * So many answers in a second are too many for longer than a moment: anybody can send the reader's devices something at any
 * time, and each time the homeserver is asked anew. What comes in between comes together.
 */
const EACH_MS = 200;
const MOMENT_MS = 40 * EACH_MS;

/** How the loop and the homeserver stand. */
type Contact =
  /** Nothing was answered in this run yet, and nothing has failed. */
  | "New"
  /** The last request was answered. */
  | "Following"
  /** The last request was answered no more, or not as it should be. */
  | "Broken";

/** What a request for news is given. */
export interface Terms {
  /** By then something should have been heard of a homeserver that is there. */
  readonly pollMs: number;
  /** How long it may take to say that it is there. */
  readonly patienceMs: number;
  /** How long the homeserver holds its answer back while nothing happens. */
  readonly holdMs: number;
  /** What the answer may take in all. */
  readonly limitMs: number;
  /** So much later than others it is overdue. */
  readonly dueMs: number;
  /** The homeserver's silence ends it early. */
  readonly endsInSilence: boolean;
}

/** The pace of the sync: what each request is given, and how long the loop waits before it, by how those before it went. */
export class SyncPace {
  readonly #network: Pick<Network, "heardAt">;
  #contact: Contact = "New";
  /** Failures in a row. */
  #failures = 0;
  #failedAt = 0;
  /** How long the homeserver takes for an answer, beside the time for which it holds that back. */
  #tookMs = 0;
  /** Answers in a row that came too soon. */
  #idle = 0;
  /** When the answers so far would be through, had they come one each time. */
  #throughAt = 0;
  /** Positions in a row that the homeserver refused soon after the one before. */
  #refused = 0;
  #refusedAt = Number.NEGATIVE_INFINITY;
  /** What stands before the homeserver may not wait for longer. */
  #longestHoldMs = Number.POSITIVE_INFINITY;

  constructor(network: Pick<Network, "heardAt">) {
    this.#network = network;
  }

  /** For the next request, which asks for the whole account or for what is new. */
  terms(isWhole: boolean, pollMs: number): Terms {
    const isBroken = this.#contact === "Broken";
    const isSilent = isBroken && this.#network.heardAt < this.#failedAt;
    const tryMs = isBroken ? Math.min(LONGEST_ANSWER_MS, FIRST_TRY_MS * 2 ** this.#failures) : ANSWER_MS;
    return {
      pollMs,
      patienceMs: Math.min(LONGEST_PATIENCE_MS, Math.max(PATIENCE_MS, 1.5 * this.#tookMs)),
      // After a failure the first answer comes at once, so that the state is told soon.
      holdMs: isWhole || this.#contact !== "Following" ? 0 : Math.min(pollMs, this.#longestHoldMs),
      limitMs: isWhole ? LONGEST_ANSWER_MS : tryMs,
      // Nobody may have taken what is asked in a silence. A whole account is much work.
      dueMs: isSilent ? 0 : isWhole ? ANSWER_MS : pollMs + this.#tookMs,
      // A whole account may fill the line for longer than a silence takes.
      endsInSilence: !isSilent && !isWhole,
    };
  }

  /** An answer came after so long. It was held back to the end where it brought nothing, and else nobody knows for how long. */
  took(ms: number, holdMs: number, isQuiet: boolean): void {
    const leastMs = Math.max(0, ms - holdMs);
    this.#tookMs = isQuiet ? leastMs : Math.max(leastMs, Math.min(this.#tookMs, ms));
  }

  /** The answer is in the store. Gives how long to wait. */
  answered(isTooSoon: boolean): number {
    this.#contact = "Following";
    this.#failures = 0;
    this.#idle = isTooSoon ? this.#idle + 1 : 0;
    const now = performance.now();
    this.#throughAt = Math.max(this.#throughAt, now) + EACH_MS;
    const floodMs = Math.max(0, this.#throughAt - now - MOMENT_MS);
    return isTooSoon ? Math.min(LONGEST_IDLE_WAIT_MS, 250 * 2 ** this.#idle) : floodMs;
  }

  /**
   * Something on the way gave up after this time, while the homeserver held its answer back. Gives whether that says nothing
   * of the homeserver: then the next request is held for a shorter time.
   */
  cutOff(afterMs: number): boolean {
    const next = Math.floor(afterMs) - CUT_LEAD_MS;
    if (next < SHORTEST_HOLD_MS) return false;
    this.#longestHoldMs = next;
    return true;
  }

  /**
   * The homeserver refuses to go on, and the whole account is asked for, which is much work for it. Gives how long to wait:
   * not at all the first time.
   */
  refused(): number {
    this.madeAnew();
    const now = performance.now();
    this.#refused = now - this.#refusedAt < SOON_MS ? this.#refused + 1 : 1;
    this.#refusedAt = now;
    return this.#refused === 1 ? 0 : waitAfter(undefined, 2 * this.#refused, LONGEST_REFUSAL_WAIT_MS);
  }

  /** The request is made anew at once, which says nothing of the homeserver. */
  madeAnew(): void {
    if (this.#contact === "Following") this.#contact = "Broken";
  }

  /** The request is made anew as the network is another one: what failed on the one before counts no more. */
  networkChanged(): void {
    this.madeAnew();
    this.#failures = 0;
  }

  /** Gives how long to wait: longer after each failure in a row. */
  failed(error: unknown): number {
    this.#contact = "Broken";
    this.#failures += 1;
    this.#failedAt = performance.now();
    const isOffline = error instanceof HomeserverError && error.kind === "Network";
    return waitAfter(error, this.#failures, isOffline ? LONGEST_OFFLINE_WAIT_MS : undefined);
  }
}
