import { Logger } from "../../shared/log.ts";
import { type RoomView, viewRoom } from "../events/room-view.ts";
import { sealedLength } from "../secrets/vault.ts";
import type { SessionContext } from "../session/session-context.ts";
import { FILTER_BYTES, filterOf, mayHold } from "./byte-filter.ts";
import { type SearchableMessage, searchableMessage, withFolded } from "./searchable-message.ts";

const log = new Logger("matrix-core/search/search-index");

/** The events of one block, by their numbers. The store's triggers know this figure too. */
const BLOCK_EVENTS = 256;

/** How long the index may hold the core's thread at a time. */
const STEP_MS = 8;

const PURPOSE = "search";

/**
 * What the filter of a block ends with whose texts are folded, as they are now. Earlier versions don't look at it, and write
 * their blocks without it: a block whose filter is shorter is folded anew.
 */
const FOLDED = Buffer.of(1);

/** A text or a mark as it stands in a block. */
export const pieceOf = (text: string): Buffer => Buffer.from(JSON.stringify(text).slice(1, -1));

/** A block with the times of its oldest and its newest message. */
export interface IndexBlock {
  readonly number: number;
  readonly oldest: number;
  readonly newest: number;
}

/** Without an id it was deleted from the store. */
interface DueEvent {
  readonly number: number;
  readonly event_id: string | null;
}

/**
 * The full-text index: the texts of all messages in the store, ready to be looked through. It lies in blocks, each sealed
 * as a whole, so that a hundred thousand messages are some hundred pieces to open. A block is read, looked through and
 * forgotten, so the memory that a search takes does not grow with the index.
 *
 * Triggers of the store note each message that came or changed as due, in the same transaction. So the index never misses
 * anything, whatever ends the process: what is due of a block is brought up to date in the background, or at the latest
 * when a search comes to that block.
 *
 * Without the account's secret the disk tells of the index how many bytes the texts of a block have together, and which
 * messages came or changed a moment ago. There are no words in it, nor anything that stands for one, so nothing tells how
 * often a word is used or which messages share one. The store beside it tells more, with or without an index: when each
 * message was sent, by whom and how long it is, and what was said in rooms without encryption.
 */
export class SearchIndex {
  readonly #context: SessionContext;
  #unfoldedBlocks: Set<number> | undefined;

  constructor(context: SessionContext) {
    this.#context = context;
  }

  /** The blocks that may hold messages of these rooms and times. */
  blocks(rooms: Iterable<number>, from: number, until: number): readonly IndexBlock[] {
    return this.#context.database.all(
      `SELECT number, oldest, newest FROM search_block WHERE newest >= ? AND oldest < ?
       AND number IN (SELECT number / ${BLOCK_EVENTS} FROM event WHERE room IN (SELECT value FROM json_each(?)))`,
      from,
      until,
      JSON.stringify([...rooms]),
    );
  }

  /**
   * The messages of a block, as far as it was brought up to date; none when the pieces, made by `pieceOf`, surely don't all
   * stand there.
   */
  read(block: number, pieces: readonly Buffer[] = []): readonly SearchableMessage[] {
    const { database, vault } = this.#context;
    if (pieces.length > 0) {
      const sealed = database.value<Uint8Array>("SELECT filter FROM search_text WHERE block = ?", block);
      const filter = sealed && vault.open(PURPOSE, sealed);
      if (!filter || !pieces.every((piece) => mayHold(filter, piece))) return [];
    }
    const sealed = database.value<Uint8Array>("SELECT messages FROM search_text WHERE block = ?", block);
    const clear = sealed && vault.open(PURPOSE, sealed);
    return clear && pieces.every((piece) => clear.includes(piece)) ? JSON.parse(clear.toString("utf8")) : [];
  }

  /** Reads a block's messages where the disk takes no index: what is due of the block is read anew. */
  readUnkept(block: number, pieces: readonly Buffer[]): readonly SearchableMessage[] {
    const due = this.#due(block);
    if (due.length === 0 && !this.#unfolded().has(block)) return this.read(block, pieces);
    return this.#broughtUpTo(block, due).messages;
  }

  /** Brings a block up to date, as far as one step goes; gives whether there is nothing left to do in it. */
  refresh(block: number): boolean {
    const { database, vault } = this.#context;
    const due = this.#due(block);
    if (due.length === 0 && !this.#unfolded().has(block)) return true;
    const { messages, last } = this.#broughtUpTo(block, due, performance.now() + STEP_MS);
    const isWhole = due.length === 0 || last === due.at(-1)?.number;
    const clear = Buffer.from(JSON.stringify(messages));
    database.transaction(() => {
      database.run("DELETE FROM search_due WHERE number BETWEEN ? AND ?", block * BLOCK_EVENTS, last);
      if (isWhole && messages.length === 0) {
        database.run("DELETE FROM search_text WHERE block = ?", block);
        database.run("DELETE FROM search_block WHERE number = ?", block);
        return;
      }
      database.run(
        "INSERT OR REPLACE INTO search_text (block, filter, messages) VALUES (?, ?, ?)",
        block,
        vault.seal(PURPOSE, Buffer.concat([filterOf(clear), FOLDED])),
        vault.seal(PURPOSE, clear),
      );
    });
    this.#unfolded().delete(block);
    return isWhole;
  }

  /** The messages of a block with those that are due, as many as there is time for, and the number of the last one taken. */
  #broughtUpTo(
    block: number,
    due: readonly DueEvent[],
    end = Number.POSITIVE_INFINITY,
  ): { readonly messages: readonly SearchableMessage[]; readonly last: number } {
    const messages = new Map(this.read(block).map((message) => [message[0], message]));
    const views = new Map<number, RoomView>();
    let last = block * BLOCK_EVENTS;
    for (const { number, event_id } of due) {
      const message = event_id === null ? undefined : this.#message(number, event_id, views);
      if (message) messages.set(number, message);
      else messages.delete(number);
      last = number;
      if (performance.now() > end) break;
    }
    return { messages: [...messages.values()].map(withFolded), last };
  }

  /** A block that has to be brought up to date, the newest first; none when the index is whole. */
  nextDue(): number | undefined {
    const last = this.#context.database.value<number>(`SELECT max(number) / ${BLOCK_EVENTS} FROM search_due`);
    return last ?? this.#unfolded().values().next().value;
  }

  /** Whether all that is due of a block is to fold what an earlier version wrote. */
  isOnlyUnfolded(block: number): boolean {
    return this.#unfolded().has(block) && this.#due(block).length === 0;
  }

  /** The blocks of an earlier version that are still as it wrote them, the newest first. */
  #unfolded(): Set<number> {
    this.#unfoldedBlocks ??= new Set(
      this.#context.database.column<number>(
        "SELECT block FROM search_text WHERE length(filter) < ? ORDER BY block DESC",
        sealedLength(FILTER_BYTES + FOLDED.length),
      ),
    );
    return this.#unfoldedBlocks;
  }

  eventId(number: number): string | undefined {
    return this.#context.database.value("SELECT event_id FROM event WHERE number = ?", number);
  }

  #due(block: number): readonly DueEvent[] {
    const first = block * BLOCK_EVENTS;
    return this.#context.database.all(
      `SELECT number, event_id FROM search_due LEFT JOIN event USING (number) WHERE number BETWEEN ? AND ?
       ORDER BY number`,
      first,
      first + BLOCK_EVENTS - 1,
    );
  }

  #message(number: number, eventId: string, views: Map<number, RoomView>): SearchableMessage | undefined {
    const { events, rooms } = this.#context;
    try {
      const stored = events.byId(eventId);
      if (!stored) return undefined;
      const view = views.get(stored.room) ?? viewRoom(this.#context, stored.room, rooms.idOf(stored.room) ?? "");
      views.set(stored.room, view);
      return searchableMessage(number, stored, view, events);
    } catch (error) {
      // Else it would hold up all that come after it, for good.
      log.warn("a message can't be searched", { eventId, error });
      return undefined;
    }
  }
}
