import { isDeepStrictEqual } from "node:util";
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { pause } from "../pause.ts";
import type { Vault } from "../secrets/vault.ts";
import type { Database } from "../storage/database.ts";
import { SEALED_FOR } from "../storage/own-tables.ts";
import type { Piece } from "../storage/room-store.ts";
import { newTransactionId, writtenAt } from "../transaction-id.ts";
import type { Gate } from "./homeserver.ts";
import { HomeserverError, whereRefusedForGood } from "./homeserver-error.ts";
import { type SessionContext, type WritingContext, writing } from "./session-context.ts";
import { waitAfter } from "./wait-after.ts";

const log = new Logger("matrix-core/session/errands");

const LONGEST_WAIT_MS = 5 * 60_000;
const MOST_TRIES = 100;
const LOOK_MS = 50;
/** What has to wait for longer looks again how things stand before it goes out. */
const HELD_UP_MS = 1000;
/** By then the sync has told what came of a request without an answer. */
const SETTLED_MS = 5000;

/** What the reader asked for, as it is noted on the disk. */
interface Noted<Ask> {
  /** Stays from the first try to the last, also in later runs. */
  readonly id: string;
  readonly ask: Ask;
  /** Some of it stands on the homeserver, so the rest is done too, however long that takes. */
  readonly isBegun: boolean;
  /** Its cause is "Left". */
  readonly isLeft: boolean;
  /** How often it has failed, in all runs. */
  readonly failures: number;
  /** How what it changes stood when its turn came. */
  readonly stood?: Standing | undefined;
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
export interface Errand extends Pick<Noted<never>, "id" | "isBegun"> {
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
interface Manner<Ask, Result> {
  /** May run again at any time, and does only what is still missing. */
  readonly work: (ask: Ask, errand: Errand) => Promise<Result>;
  /**
   * What the reader decides by it, such as whether somebody is banned. Of several decisions about one thing the last
   * counts.
   */
  readonly about?: (ask: Ask) => string;
  /**
   * How that stands, as the homeserver has told it. What stands otherwise than `before`, which is what this gave as the reader
   * decided, is left alone by the next start, and by an errand that had to wait: it is done, or somebody has decided otherwise
   * since. What doesn't count as that gives `before` again.
   */
  readonly stands?: (ask: Ask, before: unknown) => unknown;
  /**
   * What that is a part of: of the account's data, of a room's, or of a room's state. Whoever has changed it and changed it
   * back has decided, too, which the part alone doesn't show.
   */
  readonly partOf?: (ask: Ask) => Piece;
  /** Has that told where the sync may leave it out, as it does with members. */
  readonly learn?: (ask: Ask) => Promise<void>;
  /** Has that told which came about while the app was closed and lies in a gap of the sync. */
  readonly catchUp?: (ask: Ask) => Promise<void>;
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
  outcome: Promise<Result>;
  /** What whoever asked waits for. */
  answer: Promise<Result>;
  stood?: Standing | undefined;
  readonly stop: (reason: Stop) => void;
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
  /** Ends those that are wanted no more; completes once none of their requests is on its way. */
  drop(isUnwanted: (ask: Ask) => boolean, reason?: Stop): Promise<void>;
}

/** How something stands that an errand changes. */
interface Standing {
  /** When it stood so; notes of earlier versions, which told it in another way, don't say. */
  readonly at?: number;
  readonly part: unknown;
  /** What the whole says that it is a part of; nothing where the sync may yet tell that the reader has changed that. */
  readonly whole?: string | undefined;
  /** Whether the homeserver was asked for it: what is not there now was not known otherwise. */
  readonly isLearned?: boolean | undefined;
}

const NOT_YET = Promise.resolve<never>(undefined as never);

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
  const { own, vault, rooms, network, synced, closing, turns, changes } = context;
  const running = new Map<string, Running<Ask, Result>>();
  const keyOf = (ask: Ask): string => manner.about?.(ask) ?? JSON.stringify(ask);
  /** When the answer to a request about something was lost. */
  const lostAt = new Map<string, number>();
  const lastLost = (ask: Ask): number => lostAt.get(keyOf(ask)) ?? Number.NEGATIVE_INFINITY;
  /** What the reader has changed a part of in this run. */
  const changed = new Set<string>();
  const wholeOf = (ask: Ask): string => JSON.stringify(manner.partOf?.(ask));

  /** Nothing while the sync may yet tell what the reader did about the same before: it would pass for another's decision. */
  const standing = (ask: Ask, before?: unknown, isLearned = false): Standing | undefined => {
    const isInDoubt = changes.toldAt < lastLost(ask) + SETTLED_MS;
    if (!manner.stands || (isInDoubt && !isLearned)) return undefined;
    // Until the first answer the sync may tell of the reader's own changes in the last run.
    const isOthers = Number.isFinite(changes.toldAt) && !changed.has(wholeOf(ask));
    const whole = manner.partOf && isOthers && Object.entries(rooms.told(manner.partOf(ask)));
    return {
      at: Date.now(),
      part: manner.stands(ask, before) ?? null,
      isLearned,
      // What was emptied says the same as what was never written.
      ...(whole && { whole: JSON.stringify(whole.filter(([, value]) => !isDeepStrictEqual(value, {}))) }),
    };
  };

  const note = ({ id, ask, isBegun, isLeft, failures, stood }: Noted<Ask>): void => {
    try {
      const sealed = vault.sealJson(SEALED_FOR.errand, { id, ask, isBegun, isLeft, failures, stood });
      own.run("INSERT OR REPLACE INTO meta (name, value) VALUES (?, ?)", `${PLACE}${name}/${id}`, sealed);
    } catch (error) {
      // It is carried out all the same.
      log.warn("an errand could not be noted", { name, error });
    }
  };
  const forget = (errand: Running<Ask, Result>): void => {
    const now = running.get(keyOf(errand.ask));
    if (now === errand) running.delete(keyOf(errand.ask));
    // The next try of the same one has its place.
    if (now !== errand && now?.id === errand.id) return;
    own.run("DELETE FROM meta WHERE name = ?", `${PLACE}${name}/${errand.id}`);
  };

  const start = (
    noted: Noted<Ask>,
    from: "Reader" | "Background" | "Failure" | "Disk",
    isAgain = false,
  ): Promise<Result> => {
    const { ask } = noted;
    const isFromDisk = from === "Disk";
    const isQuiet = manner.isQuiet || from === "Background";
    const isAwaited = from === "Reader" && !isQuiet;
    const ending = new AbortController();
    const end = AbortSignal.any([closing, ending.signal]);
    const firstWord = Promise.withResolvers<Result>();
    const stopped = Promise.withResolvers<void>();
    let isOutdated = false;
    let restsSince = Date.now();
    let isUnderWay = noted.isLeft;
    /** Sends each request that changes something, unless somebody has decided otherwise while the first one had to wait. */
    const gate: Gate = async (send) => {
      const isHeldUp = Date.now() - restsSince > HELD_UP_MS;
      if (isHeldUp && !isUnderWay && !errand.isBegun && !(await isAsItWas())) errand.stop("Outdated");
      end.throwIfAborted();
      try {
        const answer = await send();
        isUnderWay = true;
        changed.add(wholeOf(ask));
        return answer;
      } catch (error) {
        if (error instanceof HomeserverError && error.mayBeDone) {
          lostAt.set(keyOf(ask), Date.now());
          changed.add(wholeOf(ask));
        }
        throw error;
      } finally {
        restsSince = Date.now();
      }
    };
    const able = writing(context, !isAwaited && !manner.isUrgent, end, gate);
    const errand: Running<Ask, Result> & Errand & { isBegun: boolean; failures: number; stood?: Standing | undefined } =
      {
        ...noted,
        cause: noted.isLeft ? "Left" : isFromDisk ? "BrokenOff" : isAgain ? "AskedAgain" : "Asked",
        begin() {
          if (errand.isBegun || ending.signal.aborted) return;
          errand.isBegun = true;
          note(errand);
        },
        context: able,
        homeserver: able.homeserver,
        end,
        stop(reason) {
          isOutdated = reason === "Outdated";
          ending.abort();
          stopped.resolve();
        },
        outcome: NOT_YET,
        answer: NOT_YET,
      };

    const isAsItWas = async (): Promise<boolean> => {
      if (!manner.stands) return true;
      await changes.caughtUp(lastLost(ask), end);
      await manner.learn?.(ask).catch(whereRefusedForGood(() => undefined));
      await manner.catchUp?.(ask);
      const { at, part, whole, isLearned } = errand.stood ?? {};
      const now = standing(ask, part);
      errand.stood ??= now;
      // Nothing was known of it.
      if (!now || at === undefined || (part === null && manner.learn && !isLearned)) return true;
      const isChangedBack =
        whole !== undefined && now.whole === whole && manner.partOf && rooms.isWrittenSince(at, manner.partOf(ask));
      return isDeepStrictEqual(now.part, part) && !isChangedBack;
    };
    /** After the app's end how things stand counts before anything is done. */
    let isToLook = isFromDisk;
    const insist = async (): Promise<Result> => {
      for (;;) {
        try {
          end.throwIfAborted();
          // Nothing is left to do then, and nobody hears of a result.
          if (isToLook && !(await isAsItWas())) return undefined as Result;
          if (isToLook) restsSince = Date.now();
          isToLook = false;
          return await manner.work(ask, errand);
        } catch (error) {
          if (end.aborted) throw error;
          // Who is on a journey loses nothing.
          if (!network.isOut) errand.failures += 1;
          const mayPass = error instanceof HomeserverError && error.mayPass && errand.failures < MOST_TRIES;
          // Nobody is told of a failure where the homeserver has only asked to wait, or to sign in again.
          const isOnlyLate = mayPass && (error.isSignedOut || (error.kind === "RateLimited" && !manner.hearsOfWaits));
          if (!mayPass || !(errand.isBegun || !isAwaited || isOnlyLate)) throw error;
          if (isQuiet) firstWord.resolve(undefined as Result);
          note(errand);
          log.debug("an errand has to wait", { name, id: noted.id, error });
          const wait = network.isOut ? LONGEST_WAIT_MS : waitAfter(error, errand.failures, LONGEST_WAIT_MS);
          await network.wait(wait, end);
        }
      }
    };
    const takeTurn = async (): Promise<Result> => {
      const isKnown = errand.stood !== undefined && (errand.stood.part !== null || !manner.learn);
      if (!isFromDisk && manner.stands && !isKnown) {
        const isLearned = await manner.learn?.(ask).then(
          () => true,
          () => false,
        );
        errand.stood = standing(ask, undefined, isLearned);
        restsSince = Date.now();
        note(errand);
      }
      return insist();
    };
    const carryOut = async (): Promise<Result> => {
      // The families are yet being put together.
      if (isFromDisk) await undefined;
      const hide = manner.show?.(ask);
      try {
        if (isFromDisk) await Promise.race([synced, stopped.promise]);
        const result = await (manner.about ? turns.run(`errand ${name} ${keyOf(ask)}`, takeTurn) : takeTurn());
        forget(errand);
        hide?.(true);
        return result;
      } catch (error) {
        // The next start goes on with what the app's end broke off.
        if (closing.aborted) throw error;
        forget(errand);
        hide?.(false);
        if (isOutdated) return undefined as Result;
        if (ending.signal.aborted) throw new CoreError({ kind: "Failed", message: "it was taken back" });
        const mayStand = isAwaited && error instanceof HomeserverError && error.mayPass;
        if (manner.looksBack && mayStand) start({ ...noted, isLeft: true }, "Failure").catch(noteFailure);
        throw error;
      }
    };
    running.set(keyOf(ask), errand);
    note(errand);
    errand.outcome = carryOut();
    errand.answer = isQuiet ? Promise.race([errand.outcome, firstWord.promise]) : errand.outcome;
    // Whoever has had the first word hears of no later refusal.
    firstWord.promise.then(() => errand.outcome).catch(noteFailure);
    return errand.answer;
  };
  const noteFailure = (error: unknown): void => {
    if (!closing.aborted) log.warn("an errand could not be finished", { name, error });
  };

  for (const noted of notedErrands<Ask>(context, name)) {
    running.get(keyOf(noted.ask))?.stop("Outdated");
    start(noted, "Disk").catch(noteFailure);
  }

  const run = (ask: Ask, from: "Reader" | "Background"): Promise<Result> => {
    const before = running.get(keyOf(ask));
    const isSame = before !== undefined && JSON.stringify(before.ask) === JSON.stringify(ask);
    if (isSame && !before.isLeft) {
      // The reader decides it anew, whatever others have decided since.
      const stood = before.cause === "BrokenOff" ? undefined : standing(ask);
      before.stood &&= stood && { ...stood, isLearned: before.stood.isLearned };
      if (before.cause === "BrokenOff") before.cause = "AskedAgain";
      return before.answer;
    }
    before?.stop("Outdated");
    // The app may have ended between its request and the answer.
    if (before?.cause === "BrokenOff") lostAt.set(keyOf(ask), Date.now());
    const id = isSame ? before.id : newId();
    // What is on its way yet may change that.
    const stood = before ? undefined : standing(ask);
    return start({ id, ask, isBegun: false, isLeft: false, failures: 0, stood }, from, isSame);
  };

  return {
    run: (ask) => run(ask, "Reader"),
    runInBackground: (ask) => run(ask, "Background").then(() => undefined, noteFailure),
    async drop(isUnwanted, reason = "Unwanted") {
      const unwanted = [...running.values()].filter(({ ask }) => isUnwanted(ask));
      for (const errand of unwanted) {
        errand.stop(reason);
        // The next start is not to find it, though a request of it is yet on its way.
        forget(errand);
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
