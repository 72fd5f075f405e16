/*
 * Measures how long a restarted core needs to give its whole list of rooms, and what it costs to
 * bring one changed room into a sorted list. An account is filled in a temporary folder by
 * applying one sync answer, then child processes open that same folder and report their time and
 * memory as JSON. The list's cost is measured in this process, on the entries of the book that the
 * sync filled. The folder lasts only as long as the callback given to withAccount, so all
 * measuring happens inside it.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { AccountStore } from "../src/matrix-core/account/account-files.ts";
import { watchAttention } from "../src/matrix-core/attention/room-attention.ts";
import { openRoomBook, type RoomBook } from "../src/matrix-core/rooms/room-book.ts";
import type { RoomEntry } from "../src/matrix-core/rooms/room-entry.ts";
import { byActivity } from "../src/matrix-core/rooms/room-lists.ts";
import { SortedList } from "../src/matrix-core/rooms/sorted-list.ts";
import { openSecretStore } from "../src/matrix-core/secrets/secret-store.ts";
import { ChangeFeed } from "../src/matrix-core/session/changes.ts";
import type { SessionContext } from "../src/matrix-core/session/session-context.ts";
import { EventStore } from "../src/matrix-core/storage/event-store.ts";
import { RoomStore } from "../src/matrix-core/storage/room-store.ts";
import { applySync } from "../src/matrix-core/sync/sync-apply.ts";
import { atMost, type Figure, inTime, plain } from "./figure.ts";
import { manyRooms } from "./many-rooms.ts";

const READER = "@reader:talvero.test";
const SERVICE = "Talvero bench";

interface Restart {
  readonly rooms: number;
  readonly milliseconds: number;
  readonly megabytes: number;
}

/** A restart with 1,000 and with 10,000 rooms, and what one changed room costs the lists. */
export async function run(): Promise<Figure[]> {
  process.env.TALVERO_E2E = "1";
  const few = await withAccount(1000, (folder, book) => ({
    restart: restart(folder),
    fastest: fastestRestart(folder),
    share: changeShare(book),
  }));
  const many = await withAccount(10_000, (folder) => ({ ...restart(folder), fastest: fastestRestart(folder) }));
  // A restart that gave fewer rooms would look faster than it is, so a wrong count ends the bench
  // instead of giving a figure.
  if (few.restart.rooms !== 1000 || many.rooms !== 10_000) throw new Error("a list is not complete");
  return [
    inTime("from open to the complete list of 1,000 rooms, after a restart", few.restart.milliseconds, 100),
    atMost("memory then", few.restart.megabytes, 150, "MB"),
    plain("the same with 10,000 rooms", many.milliseconds, "ms"),
    atMost("times as long with 10,000 rooms", many.fastest / few.fastest, 12, "times"),
    atMost("a changed room, of sorting its list again", few.share, 0.1),
  ];
}

/** What else the machine does only ever adds to a restart, so a ratio is one of the fastest. */
const fastestRestart = (folder: string): number => Math.min(...[1, 2, 3, 4].map(() => restart(folder).milliseconds));

/**
 * The child takes its time after it has loaded the core, so starting the process and importing
 * modules don't count. The call blocks, which keeps two restarts from running beside each other.
 */
function restart(folder: string): Restart {
  const ran = spawnSync(process.execPath, [join(import.meta.dirname, "restart.ts"), folder, SERVICE], {
    encoding: "utf8",
  });
  if (ran.status !== 0) throw new Error(ran.stderr);
  // The child's output must be this one JSON value: anything else written to its standard output
  // would make the parse fail.
  return JSON.parse(ran.stdout) as Restart;
}

/** Fills an account as its first sync would, with an answer made here. */
async function withAccount<Result>(count: number, use: (folder: string, book: RoomBook) => Result): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), "talvero-bench-"));
  const record = { userId: READER, deviceId: "BENCH", baseUrl: "http://127.0.0.1:9", way: "Password" } as const;
  const files = await new AccountStore(folder, openSecretStore(SERVICE, folder)).create(record, {
    accessToken: "none",
  });
  const { database, own, vault } = files;
  const rooms = new RoomStore(database);
  const events = new EventStore(database, vault);
  const changes = new ChangeFeed();
  const stores = { userId: READER, database, rooms, events, changes };
  // The cast hides that only these members exist. If the book or the attention watcher comes to
  // read another, it finds undefined and the compiler doesn't tell.
  const context = {
    ...stores,
    own,
    vault,
    closing: new AbortController().signal,
  } as Partial<SessionContext> as SessionContext;
  const book = openRoomBook(context, watchAttention(context));
  await applySync({ next_batch: "one", rooms: { join: manyRooms(count, READER) } }, undefined, stores, {
    takeKeys: async () => undefined,
    decrypt: async () => ({ locked: "broken" }),
    afterSync: () => undefined,
  });
  // The callback must finish its work before it returns: a promise from it wouldn't be awaited
  // before the files are closed and the folder is removed.
  const result = use(folder, book);
  files.close();
  rmSync(folder, { recursive: true, force: true });
  return result;
}

/** How much of a whole sort it costs to bring one changed room into its list. */
function changeShare(book: RoomBook): number {
  const entries = [...book.entries.values()];
  const list = new SortedList<RoomEntry, unknown>({ holds: () => true, compare: byActivity }, (entry) => entry.summary);
  list.fill(entries);
  const fastest = (work: (round: number) => void): number => {
    let best = Number.POSITIVE_INFINITY;
    for (let round = 0; round < 300; round++) {
      const start = performance.now();
      work(round);
      best = Math.min(best, performance.now() - start);
    }
    return best;
  };
  const sorting = fastest(() => entries.toSorted(byActivity));
  const changing = fastest((round) => {
    // 37 shares no factor with 1,000, so with that many entries the 300 rounds change 300
    // different rooms, spread over the list: round 27 takes 999, round 28 takes 36.
    const at = (round * 37) % entries.length;
    const before = entries[at] as RoomEntry;
    const after = { ...before, lastActivity: Date.now() + round };
    // The copy is kept in step with the list, so that a room's next change would name as its
    // former entry the one that the list holds.
    entries[at] = after;
    list.change([{ before, after }]);
  });
  return changing / sorting;
}
