/*
 * Fills an account with generated messages, builds the search index block by block, and then times
 * several kinds of search on it. Filling and indexing come first, so the searches find a complete
 * index and none of its making is in their times. Each kind of search is repeated and must give an
 * exact number of hits, or the bench fails. The highest memory seen after any search is set
 * against the reading taken just before the first.
 */
import { openSearch } from "../src/matrix-core/search/message-search.ts";
import { SearchIndex } from "../src/matrix-core/search/search-index.ts";
import type { SessionContext } from "../src/matrix-core/session/session-context.ts";
import type { IncomingEvent } from "../src/matrix-core/storage/event-store.ts";
import { EventSource } from "../src/matrix-core/timeline/event-source.ts";
import type { SearchContent, SearchSort } from "../src/shared/core-port/reading.ts";
import type { RoomSummary } from "../src/shared/core-port/rooms.ts";
import { TestAccount } from "../src/testing/homeserver.ts";
import { plainSession } from "../src/testing/plain-session.ts";
import { atMost, type Figure, median, plain } from "./figure.ts";

const MESSAGES = 100_000;
const ROOMS = 50;
const SEARCHES = 9;
const DEVICE = { user_id: "@kim:bench", access_token: "none", device_id: "DEVICE" };

interface Search {
  readonly words?: string;
  readonly sort?: SearchSort;
  readonly has?: readonly SearchContent[];
}

/**
 * How long the core searches an account with many messages, and what making the index costs. To fill the account takes
 * longer than all searches together, so the medians are those of one process.
 */
export async function run(): Promise<Figure[]> {
  const session = plainSession(new TestAccount("http://127.0.0.1:9", "", DEVICE));
  const { context } = session;
  const rooms = fill(context);
  const index = new SearchIndex(context);

  const steps: number[] = [];
  // The next block is asked for only after the last one was refreshed, so the loop ends once a
  // refresh leaves nothing due.
  for (let block = index.nextDue(); block !== undefined; block = index.nextDue()) {
    const started = performance.now();
    index.refresh(block);
    steps.push(performance.now() - started);
  }

  const source = new EventSource(context);
  let most = 0;
  // Each round opens a new search and waits for its first results only, so the median is the time
  // until a reader would see something. Memory is read after the clock has stopped.
  const timed = async (hits: number, { words = "", sort = "Newest", has = [] }: Search): Promise<number> => {
    const search = { rooms, words, sort, filters: { from: [], mentions: [], has, authorTypes: [] } };
    const times: number[] = [];
    for (let round = 0; round < SEARCHES; round += 1) {
      const started = performance.now();
      const searching = openSearch(context, source, index, search, new AbortController().signal);
      const results = await searching.next();
      times.push(performance.now() - started);
      most = Math.max(most, process.memoryUsage().rss);
      const count = results?.rooms.reduce((sum, room) => sum + room.hits.length, 0);
      // Missing results count as undefined, not 0, so even the searches that expect no hits need
      // an answer with an empty list of rooms.
      if (count !== hits) throw new Error(`${JSON.stringify(search.words)} has ${count} hits`);
    }
    return median(times);
  };
  // This function exists only if the process was started with garbage collection exposed;
  // otherwise the call is skipped, and what filling left behind may still be in the reading below.
  globalThis.gc?.();
  const before = process.memoryUsage().rss;
  const figures = [
    atMost("a common word among 100,000 messages", await timed(100, { words: wordOf(0) }), 100, "ms"),
    atMost("a word that one of them has", await timed(1, { words: "needle" }), 100, "ms"),
    atMost("a word that none of them has", await timed(0, { words: "nowhere" }), 100, "ms"),
    atMost(
      "two words by relevance",
      await timed(100, { words: `${wordOf(3)} ${wordOf(5)}`, sort: "MostRelevant" }),
      100,
      "ms",
    ),
    atMost("a filter that none of them passes", await timed(0, { has: ["Video"] }), 100, "ms"),
  ];
  await session.close();
  return [
    ...figures,
    atMost("memory that these searches took", (most - before) / 1e6, 50, "MB"),
    atMost("one step of making the index", median(steps), 20, "ms"),
    plain("making the whole index", steps.reduce((sum, step) => sum + step, 0) / 1000, "s"),
  ];
}

/**
 * Gives summaries that hold nothing but the room's id; the cast hides this from code that reads
 * other fields.
 */
function fill({ rooms, events, database }: SessionContext): readonly RoomSummary[] {
  const roomIds = Array.from({ length: ROOMS }, (_, at) => `!${at}:bench`);
  const numbers = roomIds.map((roomId) => rooms.ensure(roomId));
  // The rooms must have been ensured before this, since an update reaches only rows that exist.
  database.run("UPDATE room SET encryption = '{}'");
  // The same messages each time.
  let seed = 1;
  // The product stays below 2 to the 47th, so it is exact, and the seed never becomes 0, so
  // results lie strictly between 0 and 1. A message gets 3 to 22 words. A draw of 0.5 gives the
  // rank 70, as 5000 to that power is 70.7, so about half of all words come from the first 70
  // ranks.
  const random = (): number => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed / 2_147_483_647;
  };
  // Each transaction takes 1,000 messages, so MESSAGES must be a multiple of that, or the last
  // block would write too many.
  for (let from = 0; from < MESSAGES; from += 1000) {
    database.transaction(() => {
      for (let at = from; at < from + 1000; at += 1) {
        // Few words make up most of what people write.
        const words = Array.from({ length: 3 + random() * 20 }, () => wordOf(Math.floor(5000 ** random())));
        // The one message with this word goes to room 34, as 1234 % 50 is 34. Its random words are
        // drawn all the same.
        const body = at === 1234 ? "a needle" : words.join(" ");
        events.appendLive(numbers[at % ROOMS] ?? 0, [message(at, body)], undefined);
      }
    });
  }
  return roomIds.map((roomId) => ({ roomId }) as RoomSummary);
}

/**
 * Times lie one second apart, so a higher number is a newer message. With 50 rooms and 40 senders,
 * each room hears only four people: room 0 has the persons 0, 10, 20 and 30.
 */
function message(at: number, body: string): IncomingEvent {
  // The same message of one session would be read once only.
  const sealed = { algorithm: "m.megolm.v1.aes-sha2", ciphertext: "x".repeat(400), session_id: `${at}` };
  return {
    event: {
      event_id: `$${at}:bench`,
      type: "m.room.encrypted",
      sender: `@person${at % 40}:bench`,
      origin_server_ts: 1_700_000_000_000 + at * 1000,
      content: sealed,
    },
    clear: { type: "m.room.message", content: { msgtype: "m.text", body } },
  };
}

const SYLLABLES = ["ka", "lo", "mi", "ren", "tu", "sa", "vel", "no", "pi", "dor"];

/**
 * Adding 10 gives each word at least two syllables: rank 3 becomes 13 and so "loren", rank 5
 * becomes 15 and so "losa".
 */
function wordOf(rank: number): string {
  return [...`${rank + 10}`].map((digit) => SYLLABLES[Number(digit)]).join("");
}
