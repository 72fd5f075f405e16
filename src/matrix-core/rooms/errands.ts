import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import type { Homeserver } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { waitAfter } from "../session/wait-after.ts";
import type { Database } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import type { RoomBook } from "./room-book.ts";

const log = new Logger("matrix-core/rooms/errands");

const LONGEST_WAIT_MS = 5 * 60_000;
const MOST_TRIES = 100;
const LOOK_MS = 50;
const LATE_LIMIT_MS = 60_000;

/** What takes several requests, as it is noted on the disk. */
interface Noted<Ask> {
  /** The same from the first try to the last, also in later runs. */
  readonly id: string;
  readonly ask: Ask;
  /** Some of it stands on the homeserver, so the rest is done too, however long that takes. */
  readonly isBegun: boolean;
  /** Whoever asked was told that it failed. What of it stands on the homeserver all the same is finished, and no more. */
  readonly isLeft: boolean;
  /** How often it has failed, in all runs. */
  readonly failures: number;
}

/** An errand to whoever carries it out. */
export interface Errand extends Pick<Noted<never>, "id" | "isBegun" | "isLeft"> {
  /** The app's end broke it off: nobody knows what of it was done, and what others have undone since. */
  readonly isBrokenOff: boolean;
  /** It is asked for again after a failure that may not have been one, which the next sync would tell. */
  readonly isAgain: boolean;
  /** Says that some of it stands on the homeserver. */
  begin(): void;
  /** Its requests. Those that nobody waits for let the reader's go first. */
  readonly homeserver: Homeserver["background"];
  /** Aborted when it is wanted no more, and when the session closes. */
  readonly end: AbortSignal;
}

interface Running<Ask, Result> extends Errand, Noted<Ask> {
  outcome: Promise<Result>;
  readonly drop: () => void;
}

interface Errands<Ask, Result> {
  /**
   * Carries out an errand. It fails where the homeserver refuses it, and where nothing of it could be begun. The same one
   * asked for again, before it has ended or after a failure that may not have been one, goes on where the first one stands.
   */
  run(ask: Ask): Promise<Result>;
  /** Ends those that are wanted no more; completes once none of their requests is on its way. */
  drop(isUnwanted: (ask: Ask) => boolean): Promise<void>;
}

/**
 * Carries out what the reader begins with one press and what takes several requests, such as an invitation to a channel and
 * to its space. It is noted on the disk before the first of them, so that neither a lost answer nor a homeserver that asks
 * to wait nor the app's end leaves it half done: the next start goes on with it.
 *
 * `work` may run again at any time, and does only what is still missing.
 */
export function openErrands<Ask extends object, Result>(
  { own, homeserver, network, synced, closing }: SessionContext,
  name: string,
  work: (ask: Ask, errand: Errand) => Promise<Result>,
): Errands<Ask, Result> {
  const running = new Map<string, Running<Ask, Result>>();
  const keep = (): void => {
    const noted = [...running.values()].map(
      ({ id, ask, isBegun, isLeft, failures }): Noted<Ask> => ({ id, ask, isBegun, isLeft, failures }),
    );
    try {
      keepValue(own, keptAs(name), noted.length === 0 ? undefined : noted);
    } catch (error) {
      // It is carried out all the same.
      log.warn("an errand could not be noted", { name, error });
    }
  };
  const forget = (errand: Running<Ask, Result>): void => {
    const key = JSON.stringify(errand.ask);
    if (running.get(key) !== errand) return;
    running.delete(key);
    keep();
  };

  /** `begin` is the moment from which it may go out; none for what the reader waits for. */
  const start = (noted: Noted<Ask>, begin?: Promise<void>, isAgain = false): Promise<Result> => {
    const ending = new AbortController();
    const errand: Running<Ask, Result> & { isBegun: boolean; failures: number } = {
      ...noted,
      isBrokenOff: begin === synced,
      isAgain,
      begin() {
        if (errand.isBegun) return;
        errand.isBegun = true;
        keep();
      },
      homeserver: begin ? homeserver.background : homeserver,
      end: AbortSignal.any([closing, ending.signal]),
      drop: () => ending.abort(),
      outcome: Promise.resolve<never>(undefined as never),
    };
    const carryOut = async (): Promise<Result> => {
      await begin;
      for (;;) {
        try {
          errand.end.throwIfAborted();
          const result = await work(noted.ask, errand);
          forget(errand);
          return result;
        } catch (error) {
          // The next start goes on with what the app's end broke off.
          if (closing.aborted) throw error;
          if (ending.signal.aborted) throw new CoreError({ kind: "Failed", message: "it was taken back" });
          // Who is on a journey loses nothing.
          if (!network.isOut) errand.failures += 1;
          const mayPass = error instanceof HomeserverError && mayPassFor(error) && errand.failures < MOST_TRIES;
          // Nobody is told of a failure where the homeserver has only asked to wait.
          const goesOn = mayPass && (errand.isBegun || begin !== undefined || error.kind === "RateLimited");
          if (!mayPass) forget(errand);
          else if (!goesOn) start({ ...noted, isLeft: true }, Promise.resolve()).catch(noteFailure);
          if (!goesOn) throw error;
          keep();
          log.debug("an errand has to wait", { name, id: noted.id, error });
          await network.wait(
            network.isOut ? LONGEST_WAIT_MS : waitAfter(error, errand.failures, LONGEST_WAIT_MS),
            errand.end,
          );
        }
      }
    };
    running.set(JSON.stringify(noted.ask), errand);
    keep();
    errand.outcome = carryOut();
    return errand.outcome;
  };
  const noteFailure = (error: unknown): void => {
    if (!closing.aborted) log.warn("an errand could not be finished", { name, error });
  };

  for (const noted of notedErrands<Ask>(own, name)) start(noted, synced).catch(noteFailure);

  return {
    run(ask) {
      const before = running.get(JSON.stringify(ask));
      if (before && !before.isLeft) return before.outcome;
      before?.drop();
      const noted = { id: before?.id ?? randomUUID(), ask, isBegun: false, isLeft: false, failures: 0 };
      return start(noted, undefined, before !== undefined);
    },
    async drop(isUnwanted) {
      const unwanted = [...running.values()].filter(({ ask }) => isUnwanted(ask));
      for (const errand of unwanted) {
        errand.drop();
        forget(errand);
      }
      await Promise.allSettled(unwanted.map(({ outcome }) => outcome));
    },
  };
}

/**
 * For an errand whose asker was told of a failure: whether it was begun all the same. Once the homeserver answers again, so
 * does the sync, which tells.
 */
export async function cameAbout(
  { homeserver }: Errand,
  book: Pick<RoomBook, "waitFor">,
  isThere: () => boolean,
): Promise<boolean> {
  if (!isThere()) {
    await homeserver.versions();
    await book.waitFor(isThere, LATE_LIMIT_MS);
  }
  return isThere();
}

const keptAs = (name: string): string => `errands/${name}`;

/** Completes once all errands of an account are done, or after some time. */
export async function errandsDone(own: Database, atMostMs: number): Promise<void> {
  const isAny = (): boolean => own.get("SELECT 1 FROM meta WHERE name LIKE 'errands/%'") !== undefined;
  for (const end = performance.now() + atMostMs; isAny() && performance.now() < end; ) await sleep(LOOK_MS);
}

/** The errands of a name that are still to be finished. */
export const notedErrands = <Ask>(own: Database, name: string): readonly Noted<Ask>[] =>
  keptValue<readonly Noted<Ask>[]>(own, keptAs(name)) ?? [];

/** Whoever has to sign in again finds it going on. */
const mayPassFor = (error: HomeserverError): boolean => error.mayPass || error.code === "M_UNKNOWN_TOKEN";
