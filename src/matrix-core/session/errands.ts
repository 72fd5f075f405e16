import { once } from "node:events";
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { pause } from "../pause.ts";
import type { Vault } from "../secrets/vault.ts";
import type { Database } from "../storage/database.ts";
import { SEALED_FOR } from "../storage/own-tables.ts";
import { newTransactionId, writtenAt } from "../transaction-id.ts";
import type { Gate } from "./homeserver.ts";
import { HomeserverError } from "./homeserver-error.ts";
import { type Matter, type Standing, watchOthers } from "./others-decisions.ts";
import { type SessionContext, type WritingContext, writing } from "./session-context.ts";
import { waitAfter } from "./wait-after.ts";

const log = new Logger("matrix-core/session/errands");

const LONGEST_WAIT_MS = 5 * 60_000;
const MOST_TRIES = 100;
const LOOK_MS = 50;
/** What has to wait for longer looks again how things stand before it goes out. */
const HELD_UP_MS = 1000;

/** What the reader asked for, as it is noted on the disk. */
interface Noted<Ask> {
  /** Stays from the first try to the last, also in later runs. */
  readonly id: string;
  readonly ask: Ask;
  /** Some of it stands on the homeserver, so the rest is done too, however long that takes. */
  isBegun: boolean;
  /** Its cause is "Left". */
  readonly isLeft: boolean;
  /** How often it has failed, in all runs. */
  failures: number;
  /** How what it changes stood when its turn came. */
  stood?: Standing | undefined;
}

/** How it comes that an errand is carried out. */
type Cause =
  | "Asked"
  /** After a failure that may not have been one, which the next sync would tell. */
  | "AskedAgain"
  /** The app's end broke it off, and the reader has not asked for it since: others may have undone what of it was done. */
  | "BrokenOff"
  /** Whoever asked was told that it failed. What of it stands on the homeserver all the same is finished, and no more. */
  | "Left";

/** An errand to whoever carries it out. */
export interface Errand extends Readonly<Pick<Noted<never>, "id" | "isBegun">> {
  readonly cause: Cause;
  /** Says that some of it stands on the homeserver. */
  begin(): void;
  /** The session's, with the requests that change something. */
  readonly context: WritingContext;
  /** Those requests. What nobody waits for lets the reader's own go first, and all end their waits with the errand. */
  readonly homeserver: WritingContext["homeserver"];
  /** Aborted when it is wanted no more, and when the session closes. */
  readonly end: AbortSignal;
}

/** How errands of one kind are carried out. */
interface Manner<Ask, Result> extends Matter<Ask> {
  /**
   * May run again at any time, and does only what is still missing. What it has changed it takes in at once: told by the sync
   * alone, that would pass for another's decision.
   */
  readonly work: (ask: Ask, errand: Errand) => Promise<Result>;
  /**
   * What the reader decides by it, such as whether somebody is banned. Of several decisions about one thing the last
   * counts.
   */
  readonly about?: (ask: Ask) => string;
  /** Shows it as done. Gives what ends that, once the homeserver has taken it or refuses it. */
  readonly show?: (ask: Ask) => (isDone: boolean) => void;
  /** Whoever asks waits for the homeserver's first word alone, and hears of no failure that may pass. */
  readonly isQuiet?: boolean;
  /** Whoever asks waits for the end of it, and hears where the homeserver asks to wait for long. */
  readonly hearsOfWaits?: boolean;
  /** Counts as the reader's own click also where nobody waits for it. */
  readonly isUrgent?: boolean;
  /** It runs once more after its asker was told of a failure, `isLeft`, to look whether it came about all the same. */
  readonly looksBack?: boolean;
}

interface Running<Ask, Result> extends Noted<Ask> {
  cause: Cause;
  /** Whoever asked hears of failures that may pass. */
  isAwaited: boolean;
  readonly stop: (reason: Stop) => void;
  /** Aborted once it was stopped. A request of it may be on its way yet. */
  readonly stopped: AbortSignal;
  readonly outcome: Promise<Result>;
  /** What whoever asked waits for. */
  readonly answer: Promise<Result>;
}

/**
 * Something that the reader did later counts in its place, or it is wanted no more, which whoever asked for it hears.
 */
type Stop = "Outdated" | "Unwanted";

interface Errands<Ask, Result> {
  /**
   * Carries out an errand. It fails where the homeserver refuses it, and where nothing of it could be begun. The same one
   * asked for again, before it has ended or after a failure that may not have been one, goes on where the first one stands.
   */
  run(ask: Ask): Promise<Result>;
  /**
   * Carries one out for which nobody waits: it goes on over every failure that may pass, and of a refusal only the log hears.
   * Completes with the homeserver's first word.
   */
  runInBackground(ask: Ask): Promise<void>;
  /** Has one that is under way go on so: nobody waits for it any longer. */
  goOnInBackground(ask: Ask): void;
  /** Ends those that are wanted no more; completes once none of their requests is on its way. */
  drop(isUnwanted: (ask: Ask) => boolean, reason?: Stop): Promise<void>;
}

/** Errands of one moment keep their order too. */
let lastTime = 0;

/**
 * The one road by which the homeserver hears of what the reader does, but for messages, which have their `Outbox`. An errand
 * is on the disk before it shows as done and before its first request. So neither a lost answer nor a homeserver that asks
 * to wait nor the app's end loses it or leaves it half done: the next start goes on with it, after a look at how things
 * stand by then.
 */
export function openErrands<Ask extends object, Result = void>(
  context: SessionContext,
  name: string,
  manner: Manner<Ask, Result>,
): Errands<Ask, Result> {
  const { own, vault, network, synced, closing, turns } = context;
  const running = new Map<string, Running<Ask, Result>>();
  const keyOf = (ask: Ask): string => manner.about?.(ask) ?? JSON.stringify(ask);
  const others = watchOthers(context, manner, keyOf);

  const note = ({ id, ask, isBegun, isLeft, failures, stood }: Noted<Ask>): void => {
    try {
      const sealed = vault.sealJson(SEALED_FOR.errand, { id, ask, isBegun, isLeft, failures, stood });
      own.run("INSERT OR REPLACE INTO meta (name, value) VALUES (?, ?)", `${PLACE}${name}/${id}`, sealed);
    } catch (error) {
      // It is carried out all the same.
      log.warn("an errand could not be noted", { name, error });
    }
  };
  const unnote = ({ id }: Noted<Ask>): void => void own.run("DELETE FROM meta WHERE name = ?", `${PLACE}${name}/${id}`);
  const forget = (errand: Noted<Ask>): void => {
    const now = running.get(keyOf(errand.ask));
    if (now === errand) running.delete(keyOf(errand.ask));
    // The next try of the same one has its place.
    if (now === errand || now?.id !== errand.id) unnote(errand);
  };

  /**
   * An errand is noted and shows; it waits for the first sync if the app's end has broken it off, and for its turn behind those
   * about the same thing; then it is tried until it is done or refused. Whoever has decided otherwise meanwhile ends it, until
   * some of it stands.
   */
  const start = (noted: Noted<Ask>, cause: Cause, isInBackground = false): Promise<Result> => {
    const { ask } = noted;
    /** It goes on with what the app's end or a failure has left, and nobody waits for it. */
    const isResumed = cause === "BrokenOff" || cause === "Left";
    const isQuiet = manner.isQuiet || isInBackground;
    const ending = new AbortController();
    const stopping = once(ending.signal, "abort");
    const end = AbortSignal.any([closing, ending.signal]);
    const outcome = Promise.withResolvers<Result>();
    const firstWord = Promise.withResolvers<Result>();

    /** Since when others may have decided otherwise. Once the homeserver has taken some of it, it is finished in any case. */
    let openSince: number | undefined = 0;
    const giveWay = async (): Promise<void> => {
      if (!end.aborted && openSince !== undefined && Date.now() - openSince > HELD_UP_MS) {
        const now = await others.caughtUp(ask, end);
        if (others.haveDecided(ask, errand.stood, now)) errand.stop("Outdated");
        errand.stood ??= now;
        openSince = errand.isBegun ? undefined : Date.now();
      }
      end.throwIfAborted();
    };
    /** Sends each request that changes something. */
    const gate: Gate = async (send) => {
      await giveWay();
      try {
        const answer = await send();
        openSince = undefined;
        others.sent(ask, true);
        return answer;
      } catch (error) {
        if (error instanceof HomeserverError && error.mayBeDone) others.sent(ask, false);
        openSince &&= Date.now();
        throw error;
      }
    };
    const isAwaited = !(isResumed || isQuiet);
    const able = writing(context, !isAwaited && !manner.isUrgent, end, gate);
    const errand: Running<Ask, Result> & Errand = {
      ...noted,
      cause,
      isAwaited,
      begin() {
        if (errand.isBegun || ending.signal.aborted) return;
        errand.isBegun = true;
        openSince = undefined;
        note(errand);
      },
      context: able,
      homeserver: able.homeserver,
      end,
      stop: (reason) => ending.abort(reason),
      stopped: ending.signal,
      outcome: outcome.promise,
      answer: isQuiet ? Promise.race([outcome.promise, firstWord.promise]) : outcome.promise,
    };

    /** Whether it is tried again, and nobody hears of the failure. */
    const outlives = (error: unknown): boolean => {
      if (!(error instanceof HomeserverError && error.mayPass) || errand.failures >= MOST_TRIES) return false;
      // The homeserver has only asked to wait, or to sign in again.
      const isOnlyLate = error.isSignedOut || (error.kind === "RateLimited" && !manner.hearsOfWaits);
      return errand.isBegun || !errand.isAwaited || isOnlyLate;
    };
    const takeTurn = async (): Promise<Result> => {
      if (!isResumed) {
        if (!others.isKnown(errand.stood)) {
          errand.stood = await others.learned(ask);
          end.throwIfAborted();
          note(errand);
        }
        openSince = Date.now();
      }
      for (;;) {
        try {
          await giveWay();
          return await manner.work(ask, errand);
        } catch (error) {
          if (end.aborted) throw error;
          // Who is on a journey loses nothing.
          if (!network.isOut) errand.failures += 1;
          if (!outlives(error)) throw error;
          if (isQuiet) firstWord.resolve(undefined as Result);
          note(errand);
          log.debug("an errand has to wait", { name, id: noted.id, error });
          const wait = network.isOut ? LONGEST_WAIT_MS : waitAfter(error, errand.failures, LONGEST_WAIT_MS);
          await network.wait(wait, end);
        }
      }
    };
    const carryOut = async (): Promise<Result> => {
      // The families are yet being put together.
      if (isResumed) await undefined;
      const hide = manner.show?.(ask);
      try {
        if (isResumed) await Promise.race([synced, stopping]);
        const result = await (manner.about ? turns.run(`errand ${name} ${keyOf(ask)}`, takeTurn) : takeTurn());
        forget(errand);
        hide?.(true);
        return result;
      } catch (error) {
        // The next start goes on with what the app's end broke off.
        if (closing.aborted) throw error;
        forget(errand);
        hide?.(false);
        const reason: Stop | undefined = ending.signal.reason;
        if (reason === "Outdated") return undefined as Result;
        if (reason === "Unwanted") throw new CoreError({ kind: "Failed", message: "it was taken back" });
        const mayStand = errand.isAwaited && error instanceof HomeserverError && error.mayPass;
        if (manner.looksBack && mayStand) start({ ...noted, isLeft: true }, "Left").catch(noteFailure);
        throw error;
      }
    };
    running.set(keyOf(ask), errand);
    note(errand);
    carryOut().then(outcome.resolve, outcome.reject);
    // Whoever has had the first word hears of no later refusal.
    firstWord.promise.then(() => outcome.promise).catch(noteFailure);
    return errand.answer;
  };
  const noteFailure = (error: unknown): void => {
    if (!closing.aborted) log.warn("an errand could not be finished", { name, error });
  };

  for (const noted of notedErrands<Ask>(context, name)) {
    running.get(keyOf(noted.ask))?.stop("Outdated");
    start(noted, noted.isLeft ? "Left" : "BrokenOff").catch(noteFailure);
  }

  const run = (ask: Ask, isInBackground: boolean): Promise<Result> => {
    const before = running.get(keyOf(ask));
    const isOpen = before !== undefined && !before.stopped.aborted;
    const isSame = isOpen && JSON.stringify(before.ask) === JSON.stringify(ask);
    if (isSame && !before.isLeft) {
      // The reader decides it anew, whatever others have decided since.
      const stood = before.cause === "BrokenOff" ? undefined : others.standing(ask);
      before.stood &&= stood && { ...stood, isLearned: before.stood.isLearned };
      if (before.cause === "BrokenOff") before.cause = "AskedAgain";
      note(before);
      return before.answer;
    }
    before?.stop("Outdated");
    // What an earlier run or an earlier try has asked for may have come about since.
    if (before && before.cause !== "Asked") others.sent(ask, false);
    const id = isSame ? before.id : newId();
    // What is on its way yet may change that.
    const stood = before ? undefined : others.standing(ask);
    const noted = { id, ask, isBegun: false, isLeft: false, failures: 0, stood };
    return start(noted, isSame ? "AskedAgain" : "Asked", isInBackground);
  };

  return {
    run: (ask) => run(ask, false),
    runInBackground: (ask) => run(ask, true).then(() => undefined, noteFailure),
    goOnInBackground(ask) {
      const errand = running.get(keyOf(ask));
      if (!errand) return;
      errand.isAwaited = false;
      errand.outcome.catch(noteFailure);
    },
    async drop(isUnwanted, reason = "Unwanted") {
      const unwanted = [...running.values()].filter(({ ask }) => isUnwanted(ask));
      for (const errand of unwanted) {
        errand.stop(reason);
        // The next start is not to find it, though a request of it is yet on its way.
        unnote(errand);
      }
      await Promise.allSettled(unwanted.map(({ outcome }) => outcome));
    },
  };
}

/** Where errands are noted among an account's own values, each under its name and its id. */
const PLACE = "errands/";

function newId(): string {
  lastTime = Math.max(lastTime + 1, Date.now());
  return newTransactionId(lastTime);
}

/** The errands of a name that are still to be finished, the first one first. */
export const notedErrands = <Ask>(
  { own, vault }: { readonly own: Database; readonly vault: Vault },
  name: string,
): readonly Noted<Ask>[] =>
  own
    .all<{ value: Uint8Array }>("SELECT value FROM meta WHERE name GLOB ? ORDER BY name", `${PLACE}${name}/*`)
    .flatMap(({ value }) => {
      try {
        return [vault.openJson<Noted<Ask>>(SEALED_FOR.errand, value)];
      } catch (error) {
        log.warn("an errand can't be read", { name, error });
        return [];
      }
    });

/**
 * Completes once an account's errands are done, or after some time. Those that are older than some time count as done.
 */
export async function errandsDone(own: Database, atMostMs: number, olderMs = Number.POSITIVE_INFINITY): Promise<void> {
  const isYoung = ({ name }: { readonly name: string }): boolean =>
    Date.now() - writtenAt(name.slice(name.lastIndexOf("/") + 1)) < olderMs;
  const isAny = (): boolean =>
    own.all<{ name: string }>("SELECT name FROM meta WHERE name GLOB ?", `${PLACE}*`).some(isYoung);
  const end = new AbortController().signal;
  for (const limit = performance.now() + atMostMs; isAny() && performance.now() < limit; ) await pause(LOOK_MS, end);
}
