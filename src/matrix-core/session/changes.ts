import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import type { BareEvent, MatrixEvent } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import type { Database } from "../storage/database.ts";

const log = new Logger("matrix-core/session/changes");

/** While the sync goes on, an answer comes more often than this, also when nothing happens. */
const FOLLOWING_MS = 15_000;
const PATIENCE_MS = 20_000;

/** An event that has just been written to the store. */
export interface NewEvent {
  /** As the homeserver gave it. */
  readonly event: MatrixEvent;
  /** An encrypted event's clear type and content; none for plain events and for those still locked. */
  readonly clear?: { readonly type: string; readonly content: MatrixEvent["content"] };
  /** From the live end of a sync, not from paging, nor the first fill of an account. */
  readonly live: boolean;
}

/** What one step changed in one room. */
export interface RoomChange {
  readonly room: number;
  readonly roomId: string;
  /** New events of the live history, oldest first. */
  readonly events: readonly NewEvent[];
  /** State events that became current, those among `events` included. */
  readonly state: readonly { readonly type: string; readonly state_key: string }[];
  /** The answer left a gap: a new live segment was begun. */
  readonly gap: boolean;
  /** The reader's membership, counts, or member counts are others now. */
  readonly summary: boolean;
  /** Types of the room's account data that changed. */
  readonly accountData: readonly string[];
  /** People whose read receipts moved. */
  readonly receipts: readonly string[];
  /** Who types now; none when that did not change. */
  readonly typing?: readonly string[];
  /**
   * Ids of events that changed: decrypted late, redacted, or edited and answered in a gap of the sync; and of messages that
   * were found in one.
   */
  readonly changedEvents: readonly string[];
}

/** What one step touched: a sync answer, keys that came late, or a write of our own. Nothing else needs a look. */
export interface Changes {
  readonly rooms: ReadonlyMap<string, RoomChange>;
  /** Types of the account's own data that changed, "m.push_rules" among them. */
  readonly accountData: readonly string[];
  readonly presence: readonly BareEvent[];
  /** The first fill of the account: hand on whole lists instead of single changes. */
  readonly initial: boolean;
  /** What came while the app was closed, asleep or without a network: no reader saw it come. Only a sync answer tells. */
  readonly missed?: boolean;
}

/**
 * Tells the families what changed. There are two moments, and a family registers for either while it starts:
 * - `derive` runs within the step's transaction, after its rows are written: compute here what must be stored with
 *   them, such as a room's summary. A failure takes the whole step back.
 * - `follow` runs after the commit, and after every `derive`: publish here. A failure is logged and harms nobody else.
 * Both are synchronous and run in the order of registration. Each gives the function that ends it.
 */
export class ChangeFeed {
  readonly #derivers = new Listeners<[Changes]>();
  readonly #followers = new Listeners<[Changes]>();
  #toldAt = Number.NEGATIVE_INFINITY;

  /** When the last sync answer was taken in. */
  get toldAt(): number {
    return this.#toldAt;
  }

  /**
   * Completes once the store has what others have done so far: at once while the sync goes on, and else soon. Since `lostAt`,
   * when a request had no answer, it may have gone on no more.
   */
  async caughtUp(lostAt: number, end: AbortSignal): Promise<void> {
    if (this.#toldAt > Math.max(lostAt, Date.now() - FOLLOWING_MS)) return;
    await this.nextAnswer(PATIENCE_MS, end);
  }

  /** Waits until a sync answer is taken in, but at most so long. */
  async nextAnswer(atMostMs: number, end: AbortSignal): Promise<void> {
    const told = new AbortController();
    const unfollow = this.follow(({ missed }) => missed === undefined || told.abort());
    await pause(atMostMs, AbortSignal.any([end, told.signal]));
    unfollow();
  }

  derive(listener: (changes: Changes) => void): () => void {
    return this.#derivers.add(listener);
  }

  follow(listener: (changes: Changes) => void): () => void {
    return this.#followers.add(listener);
  }

  /** Writes rows and tells what that changed. `write` runs in the step's transaction. */
  step(database: Database, write: () => Changes): void {
    const changes = database.transaction(() => {
      const written = write();
      this.runDerivers(written);
      return written;
    });
    this.publish(changes);
  }

  /** The two halves of a step, for whoever has something to do between them: call this one last in the transaction. */
  runDerivers(changes: Changes): void {
    this.#derivers.tell(changes);
  }

  /** Call it once the rows are committed. */
  publish(changes: Changes): void {
    if (changes.missed !== undefined) this.#toldAt = Date.now();
    this.#followers.tellEach((error) => log.error("a follower of the changes failed", { error }), changes);
  }
}

/** A room's change with only the given parts; for steps that are no sync answer. */
export function roomChange(change: Pick<RoomChange, "room" | "roomId"> & Partial<RoomChange>): RoomChange {
  return {
    events: [],
    state: [],
    gap: false,
    summary: false,
    accountData: [],
    receipts: [],
    changedEvents: [],
    ...change,
  };
}

/** Changes of some rooms only. */
export function changesOf(...rooms: readonly RoomChange[]): Changes {
  return {
    rooms: new Map(rooms.map((change) => [change.roomId, change])),
    accountData: [],
    presence: [],
    initial: false,
  };
}
