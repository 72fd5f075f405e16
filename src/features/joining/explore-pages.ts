import { reasonOf } from "../../shared/core-error.ts";
import type { DirectoryPage, DirectoryRoom } from "../../shared/core-port/rooms.ts";

/** What is known of the directory for what the reader searches there. Every change makes a new record. */
export interface ExplorePages {
  /** Without blanks around it; empty for the whole directory. */
  readonly term: string;
  /** In the order in which they arrived, each once. */
  readonly rooms: readonly DirectoryRoom[];
  /** The read that runs. */
  readonly reading?: "First" | "Next";
  /** Where the next page begins; absent when none is known or left. */
  readonly next?: string;
  /** What the reader is told of the last read, which failed. */
  readonly problem?: string;
  /** Counts the searches. An answer is taken only in the round in which it was asked for. */
  readonly round: number;
}

export const EXPLORE_START: ExplorePages = { term: "", rooms: [], reading: "First", round: 0 };

/** What stays whatever becomes of a read. */
const shownPart = ({ term, rooms, next, round }: ExplorePages): ExplorePages => ({
  term,
  rooms,
  round,
  ...(next !== undefined && { next }),
});

export const startedOver = ({ round }: ExplorePages, term: string): ExplorePages => ({
  term: term.trim(),
  rooms: [],
  reading: "First",
  round: round + 1,
});

export const mayReadNext = ({ reading, problem, next }: ExplorePages): boolean =>
  reading === undefined && problem === undefined && next !== undefined;

export const readingNext = (pages: ExplorePages): ExplorePages => ({ ...pages, reading: "Next" });

/** A room that moved to a later page meanwhile stays where it is shown. */
export function pageArrived(pages: ExplorePages, round: number, page: DirectoryPage): ExplorePages {
  if (round !== pages.round) return pages;
  const rooms = new Map(pages.rooms.map((room) => [room.roomId, room]));
  for (const room of page.rooms) if (!rooms.has(room.roomId)) rooms.set(room.roomId, room);
  return {
    term: pages.term,
    rooms: [...rooms.values()],
    round,
    // A page that leads to itself would be read for ever.
    ...(page.next !== undefined && page.next !== pages.next && { next: page.next }),
  };
}

export function readFailed(pages: ExplorePages, round: number, error: unknown): ExplorePages {
  if (round !== pages.round) return pages;
  return { ...shownPart(pages), problem: `The directory could not be read: ${reasonOf(error)}.` };
}

/** The page that failed is read again. */
export const retried = (pages: ExplorePages): ExplorePages => ({
  ...shownPart(pages),
  reading: pages.next === undefined ? "First" : "Next",
});

/** Everything was read, and there is nothing to show. */
export const noneMatch = ({ rooms, reading, problem, next }: ExplorePages): boolean =>
  rooms.length === 0 && reading === undefined && problem === undefined && next === undefined;
