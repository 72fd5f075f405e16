import { isDeepStrictEqual } from "node:util";
import type { Content } from "../matrix-event.ts";
import type { Piece } from "../storage/room-store.ts";
import { whereRefusedForGood } from "./homeserver-error.ts";
import type { SessionContext } from "./session-context.ts";

/** By then the sync has told what came of a request without an answer. */
const SETTLED_MS = 5000;

/** How it is told whether others have decided about what an errand changes. */
export interface Matter<Ask> {
  /** How it stands, as the homeserver has told it. Whoever has changed that has decided. */
  readonly stands?: (ask: Ask) => unknown;
  /**
   * Whether how it stands now can be such a decision, where it `stood` otherwise as the reader decided. What the reader has done
   * of it is none, nor is somebody's new name.
   */
  readonly isDecision?: (ask: Ask, stood: unknown) => boolean;
  /** Whether something else that the reader did is yet to change it: that is no decision either. */
  readonly isChanging?: (ask: Ask) => boolean;
  /**
   * What that is a part of: of the account's data, of a room's, or of a room's state; and how the errand changes that. Whoever
   * has changed the part and changed it back has decided, too, which it doesn't show itself.
   */
  readonly partOf?: (ask: Ask) => Piece & { readonly change: (whole: Content) => Content };
  /** Has that told where the sync may leave it out, as it does with members, or is behind with what the reader did. */
  readonly learn?: (ask: Ask, isBehind: boolean) => Promise<void>;
  /** Has that told which came about while the app was closed and lies in a gap of the sync. */
  readonly catchUp?: (ask: Ask) => Promise<void>;
}

/** How something stands, as it is noted on the disk. */
export interface Standing {
  /** When it stood so; notes of earlier versions, which told it in another way, don't say. */
  readonly at?: number;
  readonly part: unknown;
  /**
   * The whole with the errand's change: others who write the part alone leave that as it is. Nothing where the sync may yet tell
   * of another change of the reader's.
   */
  readonly whole?: unknown;
  /** Whether the homeserver was asked for it: what is not there now was not known otherwise. */
  readonly isLearned?: boolean | undefined;
}

/** As it comes back from the disk. */
const asNoted = (value: unknown): unknown => JSON.parse(JSON.stringify(value));

/**
 * Tells whether others have decided about the same since the reader did; the reader's other devices are others, too. No request
 * can say "only if it still stands so", so that is told from how it stood then and stands now. In doubt nobody has: what the
 * reader decides is not to be lost.
 */
export function watchOthers<Ask>(
  { rooms, changes }: Pick<SessionContext, "rooms" | "changes">,
  { stands, isDecision, isChanging, partOf, learn, catchUp }: Matter<Ask>,
  keyOf: (ask: Ask) => string,
) {
  /** When the answer to a request about something was lost. */
  const lostAt = new Map<string, number>();
  const lastLost = (ask: Ask): number => lostAt.get(keyOf(ask)) ?? Number.NEGATIVE_INFINITY;
  /** What the reader has changed a part of in this run. */
  const changed = new Set<string>();
  const wholeOf = (ask: Ask): string => JSON.stringify(partOf?.(ask));

  /** Whether the sync may yet tell what the reader did about the same before: it would pass for another's decision. */
  const isBehind = (ask: Ask): boolean => changes.toldAt < lastLost(ask) + SETTLED_MS;
  const standing = (ask: Ask, isLearned = false): Standing | undefined => {
    if (!stands || (isBehind(ask) && !isLearned) || isChanging?.(ask)) return undefined;
    // Until the first answer the sync may tell of the reader's own changes in the last run.
    const isOthers = Number.isFinite(changes.toldAt) && !changed.has(wholeOf(ask));
    const piece = isOthers ? partOf?.(ask) : undefined;
    return {
      at: Date.now(),
      part: asNoted(stands(ask) ?? null),
      whole: piece && asNoted(piece.change(rooms.told(piece))),
      isLearned,
    };
  };

  return {
    standing,
    /** Whether there is nothing to learn of how it stood. */
    isKnown: (stood: Standing | undefined): boolean =>
      !stands || (stood !== undefined && (stood.part !== null || !learn)),
    /** How it stands once the homeserver was asked, if it can be. */
    async learned(ask: Ask): Promise<Standing | undefined> {
      const isLearned = await learn?.(ask, isBehind(ask)).then(
        () => true,
        () => false,
      );
      return standing(ask, isLearned);
    },
    /** How it stands once it is known here what others have done by now. */
    async caughtUp(ask: Ask, end: AbortSignal): Promise<Standing | undefined> {
      if (!stands) return undefined;
      await changes.caughtUp(lastLost(ask), end);
      await learn?.(ask, isBehind(ask)).catch(whereRefusedForGood(() => undefined));
      await catchUp?.(ask);
      return standing(ask);
    },
    /** The sync tells of what the reader has changed, too, and of what may have been done without an answer. */
    sent(ask: Ask, isAnswered: boolean): void {
      changed.add(wholeOf(ask));
      if (!isAnswered) lostAt.set(keyOf(ask), Date.now());
    },
    haveDecided(ask: Ask, stood: Standing | undefined, now: Standing | undefined): boolean {
      if (!now || stood?.at === undefined) return false;
      // Nothing was known of it.
      if (stood.part === null && learn && !stood.isLearned) return false;
      if (!isDeepStrictEqual(now.part, stood.part)) return isDecision?.(ask, stood.part) ?? true;
      if (!partOf || stood.whole === undefined || !isDeepStrictEqual(now.whole, stood.whole)) return false;
      return rooms.isWrittenSince(stood.at, partOf(ask));
    },
  };
}
