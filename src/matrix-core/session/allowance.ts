import { pause } from "../pause.ts";
import { HomeserverError, waitLine } from "./homeserver-error.ts";

/** What the reader did fails when it is to wait for longer than this in all; what nobody waits for goes on. */
const READER_LIMIT_MS = 2 * 60_000;
/** However long a homeserver asks to wait, it is asked again after this. */
export const LONGEST_ASKED_MS = 5 * 60_000;
const SHORTEST_MS = 500;
/** After a refusal requests go out one by one, no slower than this. */
const SLOWEST_MS = 10_000;
/** Each request that is taken shortens the way to the next one so far: one refusal says little of what comes later. */
const RECOVERY = 0.75;
/** A longer wait is one person's or one room's, and holds up nothing else. */
const SHARED_MS = 30_000;
/**
 * Most homeservers take ten joins at once and then one in ten seconds. A large space's channels would use them up before the
 * first refusal tells of that, and the reader's own join would wait. So only some of the ten go out in the background.
 */
const JOIN_MS = 10_000;
const JOINS_AT_ONCE = 10;
const JOINS_IN_BACKGROUND = 6;
/**
 * A refused invitation can count against the invited person all the same, who may get five in a row. So the next try comes
 * when each limit that it meets has room again, and not only the first one that the homeserver names.
 */
const INVITATION_MS = 6000;

/** One of the reader's requests while it waits for room at the homeserver. */
interface Waiting {
  /** It goes before those that are not. */
  readonly isUrgent: boolean;
  /** Which of all requests it is. It keeps that over refusals: what the reader did first is done first. */
  readonly place: number;
  readonly go: () => void;
}

/** One limit of the homeserver's, as far as its refusals tell of it. */
interface Limit {
  /** When it has room for the next request; long ago when it has room for several. */
  freeAt: number;
  /** How long it takes until there is room for one more; nothing is known before the first refusal. */
  paceMs: number;
  /** The reader's requests that wait for it, the next one first. */
  line: Waiting[];
  /** Lets the next one of the line go. */
  clock?: ReturnType<typeof setTimeout>;
  /** How many requests are under way that messages have to wait for. */
  urgent: number;
  /** How long a request counts, where the usual limit is known, and until when those do that went out. */
  readonly usualMs: number;
  countsUntil: number;
}

interface AllowanceOptions {
  /** Ends every wait. */
  readonly closing?: AbortSignal | undefined;
  /** Hears until when something that the reader did has to wait, by the clock, as far as that is known. */
  readonly onWait?: ((untilMs: number) => void) | undefined;
}

/**
 * The homeserver's rate limits: how much it takes from the account in a time. It counts messages, joins, invitations and
 * the like apart, and so do the waits here, which throttle the requests: as long as it asks, then one after another. What
 * the reader does goes first: while it waits, nothing goes out in the background, which leaves room for one more of
 * theirs at any time.
 */
export class Allowance {
  readonly #limits = new Map<string, Limit>();
  readonly #closing: AbortSignal;
  readonly #onWait: (untilMs: number) => void;
  /** Until then something that the reader did waits for certain; as long as it goes on waiting, that moves on. */
  #readerWaitsUntil = 0;
  /** What `onWait` has heard last. */
  #toldUntil = 0;
  #lastPlace = 0;

  constructor({ closing = new AbortController().signal, onWait = () => undefined }: AllowanceOptions = {}) {
    this.#closing = closing;
    this.#onWait = onWait;
  }

  /** Sends a request when there is room for it, and again after a refusal. */
  async ask<Answer>(
    kind: string,
    isBackground: boolean,
    request: () => Promise<Answer>,
    signal = this.#closing,
    isUrgent = false,
  ): Promise<Answer> {
    const limit = this.#limit(kind);
    // An invitation is an event too; refused as one, it would count against the invited person all the same.
    const limits = kind === INVITATION ? [limit, this.#limit(EVENT)] : [limit];
    const end = AbortSignal.any([signal, this.#closing]);
    let askedMs = 0;
    this.#lastPlace += 1;
    const place = this.#lastPlace;
    for (;;) {
      for (const one of limits) await (isBackground ? this.#gap(one, end) : this.#turn(one, isUrgent, place, end));
      throwIfEnded(end);
      try {
        const answer = await request();
        limit.paceMs *= RECOVERY;
        return answer;
      } catch (error) {
        const waitMs = this.#heed(kind, error);
        askedMs += waitMs;
        if (waitMs === 0 || end.aborted || (!isBackground && askedMs > READER_LIMIT_MS)) throw error;
        if (waitMs <= SHARED_MS) continue;
        if (!isBackground) this.#readerWaits(waitMs);
        // Every other turn is the reader's.
        await pause(isBackground ? Math.min(2 * waitMs, LONGEST_ASKED_MS) : waitMs, end);
      }
    }
  }

  /** Sends what goes before all else that waits, such as a deletion or a ban: others read and write on until then. */
  async askFirst<Answer>(
    kind: string,
    isBackground: boolean,
    request: () => Promise<Answer>,
    signal?: AbortSignal,
  ): Promise<Answer> {
    const limit = this.#limit(kind);
    limit.urgent += 1;
    try {
      return await this.ask(kind, isBackground, request, signal, true);
    } finally {
      limit.urgent -= 1;
    }
  }

  /** Sends at once and once only what the reader waits for and its caller repeats in a way of its own. */
  async askNow<Answer>(kind: string, request: () => Promise<Answer>): Promise<Answer> {
    const { urgent, paceMs, freeAt } = this.#limit(kind);
    if (urgent > 0 && paceMs >= SHORTEST_MS) {
      const retryAfterMs = Math.max(0, freeAt - performance.now()) + SHORTEST_MS;
      throw new HomeserverError({ kind: "RateLimited", message: waitLine(retryAfterMs), retryAfterMs });
    }
    try {
      return await request();
    } catch (error) {
      const waitMs = this.#heed(kind, error);
      if (waitMs > 0) this.#readerWaits(waitMs);
      throw error;
    }
  }

  #limit(kind: string): Limit {
    const limit: Limit = this.#limits.get(kind) ?? {
      freeAt: 0,
      paceMs: 0,
      line: [],
      urgent: 0,
      usualMs: kind === JOIN ? JOIN_MS : 0,
      countsUntil: 0,
    };
    this.#limits.set(kind, limit);
    return limit;
  }

  /** Gives how long the homeserver asks to wait; 0 when it doesn't. */
  #heed(kind: string, error: unknown): number {
    if (!(error instanceof HomeserverError) || error.kind !== "RateLimited") return 0;
    const least = kind === INVITATION ? INVITATION_MS : SHORTEST_MS;
    const waitMs = Math.min(Math.max(error.retryAfterMs ?? 0, least), LONGEST_ASKED_MS);
    if (waitMs > SHARED_MS) return waitMs;
    const limit = this.#limit(kind);
    limit.paceMs = Math.min(Math.max(limit.paceMs, waitMs), SLOWEST_MS);
    limit.freeAt = performance.now() + waitMs;
    return waitMs;
  }

  /** Waits in the line of the reader's requests. */
  async #turn(limit: Limit, isUrgent: boolean, place: number, end: AbortSignal): Promise<void> {
    throwIfEnded(end);
    const { promise: turn, resolve: go } = Promise.withResolvers<void>();
    const waiting: Waiting = { isUrgent, place, go };
    const leave = (): void => {
      limit.line = limit.line.filter((other) => other !== waiting);
      this.#serve(limit);
      go();
    };
    limit.line.push(waiting);
    limit.line.sort((a, b) => Number(b.isUrgent) - Number(a.isUrgent) || a.place - b.place);
    end.addEventListener("abort", leave);
    this.#serve(limit);
    await turn;
    end.removeEventListener("abort", leave);
  }

  /** Lets those of the line go that there is room for, and the next one once there is. */
  #serve(limit: Limit): void {
    clearTimeout(limit.clock);
    while (limit.line.length > 0) {
      const waitMs = limit.freeAt - performance.now();
      if (waitMs > 0) {
        limit.clock = setTimeout(() => this.#serve(limit), Math.ceil(waitMs));
        this.#readerWaits(waitMs, (limit.line.length - 1) * limit.paceMs);
        return;
      }
      takeRoom(limit);
      limit.line.shift()?.go();
    }
  }

  /** Waits until there is room beside all that the reader does. */
  async #gap(limit: Limit, end: AbortSignal): Promise<void> {
    const wait = (): number => {
      const sparingAt = limit.countsUntil - (JOINS_IN_BACKGROUND - 1) * limit.usualMs;
      return Math.max(limit.freeAt + limit.paceMs, this.#readerWaitsUntil, sparingAt) - performance.now();
    };
    for (let waitMs = wait(); waitMs > 0; waitMs = wait()) {
      await pause(Math.ceil(waitMs), end);
      throwIfEnded(end);
    }
    takeRoom(limit);
  }

  #readerWaits(ms: number, moreMs = 0): void {
    const now = performance.now();
    // The next of the line says so too by then. How long the whole line takes is a guess, and mostly it is quicker.
    this.#readerWaitsUntil = Math.max(this.#readerWaitsUntil, now + ms + SHORTEST_MS);
    const until = now + ms + moreMs;
    // Much is told again, and what takes longest counts.
    if (until - this.#toldUntil < SHORTEST_MS) return;
    this.#toldUntil = until;
    this.#onWait(Date.now() + ms + moreMs);
  }
}

function takeRoom(limit: Limit): void {
  limit.freeAt += limit.paceMs;
  const now = performance.now();
  const countsUntil = Math.max(limit.countsUntil, now) + limit.usualMs;
  limit.countsUntil = Math.min(countsUntil, now + JOINS_AT_ONCE * limit.usualMs);
}

function throwIfEnded(end: AbortSignal): void {
  if (end.aborted) throw new HomeserverError({ kind: "Network", message: "the homeserver was not asked in time" });
}

const EVENT = "event";
const INVITATION = "invitation";
const JOIN = "join";

/** What homeservers count apart, by their requests; everything else by where its path begins. */
export function kindOf(method: string, path: string): string {
  if (path.startsWith("/join/")) return JOIN;
  if (method !== "GET" && /^\/rooms\/[^/]+\/(invite$|state\/m\.room\.member\/)/.test(path)) return INVITATION;
  const isEvent =
    method !== "GET" && /^\/(profile|rooms\/[^/]+\/(send|state|redact|leave|kick|ban|unban))\b/.test(path);
  return isEvent ? EVENT : `${method} ${path.split("/")[1]}`;
}
