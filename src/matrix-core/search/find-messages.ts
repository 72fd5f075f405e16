import type { SearchFilters, SearchSort } from "../../shared/core-port/reading.ts";
import { Logger } from "../../shared/log.ts";
import { type IndexBlock, pieceOf, type SearchIndex } from "./search-index.ts";
import type { SearchableMessage } from "./searchable-message.ts";

const log = new Logger("matrix-core/search/find-messages");

export const MOST_HITS = 100;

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

interface Found {
  readonly number: number;
  readonly time: number;
  /** How well it matches; only for the order by relevance. */
  readonly score: number;
}

/**
 * Finds the best messages of a query, by their numbers, the best first. It looks through the index from the end at which
 * they lie and stops once nothing better can come. An ended search gives what it has found so far.
 */
export async function findMessages(
  index: SearchIndex,
  query: MessageQuery,
  end: AbortSignal,
): Promise<readonly number[]> {
  const { rooms, words, filters, sort } = query;
  const inOrder = (one: Found, other: Found): number =>
    other.score - one.score || (sort === "Oldest" ? one.time - other.time : other.time - one.time);
  const bestOf = ({ number, oldest, newest }: IndexBlock): Found => ({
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
  const refresh = async (block: number): Promise<void> => {
    try {
      while (takesMore && !end.aborted && !index.refresh(block)) await nextTurn();
    } catch (error) {
      // As on a full disk. What was indexed before can be found all the same.
      takesMore = false;
      log.warn("a search does without the newest messages", { error });
    }
  };
  for (const best of blocks) {
    const worst = found[MOST_HITS - 1];
    if (worst && inOrder(worst, best) <= 0) break;
    await refresh(best.number);
    if (end.aborted) break;
    const more = index.read(best.number, pieces).filter((message) => matches(message, query));
    if (more.length > 0) {
      found.push(
        ...more.map(([number, , time, , text, , form = text]) => ({
          number,
          time,
          score: sort === "MostRelevant" ? scoreOf(form, words) : 0,
        })),
      );
      found = found.sort(inOrder).slice(0, MOST_HITS);
    }
    await nextTurn();
  }
  return found.map(({ number }) => number);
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
