import type { SearchFilters, SearchSort } from "../../shared/core-port/reading.ts";
import { Logger } from "../../shared/log.ts";
import { type IndexBlock, pieceOf, type SearchIndex } from "./search-index.ts";
import type { SearchableMessage } from "./searchable-message.ts";

const log = new Logger("matrix-core/search/find-messages");

/** How long a search may hold the core's thread at a time. */
const TURN_MS = 10;

const LETTER = /[\p{L}\p{N}]/u;

export interface MessageQuery {
  readonly rooms: ReadonlySet<number>;
  /** Folded. */
  readonly words: readonly string[];
  readonly filters: SearchFilters;
  /** The numbers of the rooms' pinned messages, where the filters ask for them. */
  readonly pinned: ReadonlySet<number>;
  /** People whose messages the reader doesn't see. */
  readonly ignored: ReadonlySet<string>;
  readonly sort: SearchSort;
}

export interface Found {
  readonly number: number;
  readonly room: number;
  readonly time: number;
  /** How well it matches; only for the order by relevance. */
  readonly score: number;
}

type Rank = Pick<Found, "time" | "score">;

interface FoundMessages {
  /** The best first. */
  readonly found: readonly Found[];
  /** There is no other one in the index. */
  readonly isWhole: boolean;
}

/**
 * Finds the messages of a query, or as many of the best ones as are wanted: then it looks through the index from the end at
 * which they lie, stops once nothing better can come, and takes blocks that an earlier version wrote as they are. An ended
 * search gives what it has found so far.
 */
export async function findMessages(
  index: SearchIndex,
  query: MessageQuery,
  end: AbortSignal,
  most = Number.POSITIVE_INFINITY,
): Promise<FoundMessages> {
  const { rooms, words, filters, sort } = query;
  const inOrder = (one: Rank, other: Rank): number =>
    other.score - one.score || (sort === "Oldest" ? one.time - other.time : other.time - one.time);
  const bestOf = ({ number, oldest, newest }: IndexBlock): Rank & { readonly number: number } => ({
    number,
    time: sort === "Oldest" ? oldest : newest,
    score: sort === "MostRelevant" ? words.length + 1 : 0,
  });
  const blocks = index
    .blocks(rooms, filters.fromMs ?? 0, filters.untilMs ?? Number.MAX_SAFE_INTEGER)
    .map(bestOf)
    .sort(inOrder);

  // Each of them stands beside every message that passes.
  const marks = [filters.from, filters.has, filters.mentions, filters.authorTypes].filter(isOne).flat();
  const pieces = [...words, ...marks].map(pieceOf);

  let found: Found[] = [];
  let turn = performance.now();
  const nextTurn = async (): Promise<void> => {
    if (performance.now() - turn < TURN_MS) return;
    await new Promise(setImmediate);
    turn = performance.now();
  };
  let takesMore = true;
  let isWhole = true;
  const refresh = async (block: number): Promise<void> => {
    try {
      while (takesMore && !end.aborted && !index.refresh(block)) await nextTurn();
    } catch (error) {
      // As on a full disk.
      takesMore = false;
      log.warn("what a search reads could not be kept in the index", { error });
    }
  };
  for (const best of blocks) {
    const worst = found[most - 1];
    if (end.aborted || (worst && inOrder(worst, best) <= 0)) {
      isWhole = false;
      break;
    }
    if (most < Number.POSITIVE_INFINITY && index.isOnlyUnfolded(best.number)) isWhole = false;
    else await refresh(best.number);
    const read = takesMore ? index.read(best.number, pieces) : index.readUnkept(best.number, pieces);
    const more = read.filter((message) => matches(message, query));
    for (const [number, room, time, , text, , form = text] of more) {
      found.push({ number, room, time, score: sort === "MostRelevant" ? scoreOf(form, words) : 0 });
    }
    if (most < Number.POSITIVE_INFINITY && more.length > 0) {
      found.sort(inOrder);
      if (found.length > most) isWhole = false;
      found = found.slice(0, most);
    }
    await nextTurn();
  }
  return { found: found.sort(inOrder), isWhole };
}

const isOne = (list: readonly string[]): boolean => list.length === 1;

function matches(
  [number, room, time, sender, text, marks, form = text]: SearchableMessage,
  { rooms, words, filters, pinned, ignored }: MessageQuery,
): boolean {
  const { from, mentions, has, authorTypes } = filters;
  const isMarked = (mark: string): boolean => marks.includes(mark);
  return (
    rooms.has(room) &&
    words.every((word) => form.includes(word)) &&
    time >= (filters.fromMs ?? 0) &&
    time < (filters.untilMs ?? Number.MAX_SAFE_INTEGER) &&
    (from.length === 0 || from.includes(sender)) &&
    (has.length === 0 || has.some(isMarked)) &&
    (mentions.length === 0 || mentions.some(isMarked)) &&
    (authorTypes.length === 0 || authorTypes.some(isMarked)) &&
    (filters.pinned === undefined || filters.pinned === pinned.has(number)) &&
    !ignored.has(sender)
  );
}

/** A point for each word that stands there as a whole, and one for all of them in a row. */
function scoreOf(text: string, words: readonly string[]): number {
  return words.filter((word) => isWhole(text, word)).length + (text.includes(words.join(" ")) ? 1 : 0);
}

function isWhole(text: string, word: string): boolean {
  for (let at = text.indexOf(word); at !== -1; at = text.indexOf(word, at + 1)) {
    if (!LETTER.test(text[at - 1] ?? " ") && !LETTER.test(text[at + word.length] ?? " ")) return true;
  }
  return false;
}
