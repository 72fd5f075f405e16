/*
 * Runs the same random transactions on a reference IndexedDB and on the factory over a file, and
 * compares every answer, how each transaction ended and how many records were left. Steps are
 * drawn from a seeded generator before either side runs, so both get identical work. The two
 * databases are opened once and keep their records from round to round, so a failing round can be
 * repeated only by running the rounds before it too. A second test checks that an open file
 * refuses another factory.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { IDBKeyRange as ReferenceRange, indexedDB as reference } from "fake-indexeddb";
import { afterAll, beforeAll, expect, test } from "vitest";
import { IDBFactory as Ours } from "./factory.ts";
import { IDBKeyRange as OurRange } from "./keys.ts";

/** Random choices that a seed repeats. */
function choices(seed: number) {
  let state = seed;
  const upTo = (count: number): number => {
    // Each draw moves the state on, so adding, dropping or reordering draws changes everything
    // that follows under the same seed. The final `>>> 0` makes the number unsigned, which keeps
    // the remainder between 0 and count - 1.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) % count;
  };
  const oneOf = <Choice>(list: readonly Choice[]): Choice => list[upTo(list.length)] as Choice;
  // The list holds functions so that only the chosen kind draws further numbers. The small ranges
  // make keys meet again, so that "add" gets refused and "get" finds something. The text has six
  // code units, and a cut after five leaves half of a surrogate pair, which must sort and come
  // back as well.
  const key = (): IDBValidKey =>
    oneOf<() => IDBValidKey>([
      () => upTo(40),
      () => 0 - upTo(9) / 3,
      () => `k${upTo(25)}`,
      () => "é\u0000\uffff漢\u{1F600}".slice(0, upTo(7)),
      () => [`r${upTo(4)}`, upTo(6)],
      () => [`r${upTo(4)}`, `s${upTo(5)}`],
      () => new Uint8Array([upTo(3), upTo(3)]),
      () => new Date(upTo(20) * 1e6),
      () => ["a", [upTo(3)]],
    ])();
  // Without `b` or `c` a record has no place in the indexes that need them, and the two tags may
  // be equal, which a multiEntry index has to take as one. Eight values of `a` make the unique
  // index refuse some writes.
  const value = () => ({
    a: upTo(8),
    b: upTo(4) ? `b${upTo(6)}` : undefined,
    c: upTo(3) ? { d: upTo(5) } : undefined,
    bytes: new Uint8Array([upTo(255)]),
    tags: [`t${upTo(3)}`, `t${upTo(3)}`],
  });
  return { upTo, oneOf, key, value };
}

/**
 * "put" stands twice, so two draws in ten write without minding an existing key.
 */
const KINDS = ["put", "put", "add", "delete", "get", "getAll", "getAllKeys", "getKey", "count", "cursor"] as const;

/**
 * Draws all fields whatever the kind of step, so `run` may read those it needs. With an undefined
 * index the step works on the store itself.
 */
function randomStep({ upTo, oneOf, key, value }: ReturnType<typeof choices>, storeName: string) {
  return {
    kind: oneOf(KINDS),
    key: key(),
    value: value(),
    range: { shape: upTo(5), from: key(), to: key(), fromOpen: upTo(2) === 1, toOpen: upTo(2) === 1 },
    near: upTo(40),
    index: storeName === "plain" ? oneOf(["a", "ab", "b", "tags", undefined, undefined]) : oneOf(["u", undefined]),
    direction: oneOf<IDBCursorDirection>(["next", "prev"]),
    change: upTo(3),
    limit: upTo(2) ? undefined : 1 + upTo(5),
  };
}
type Step = ReturnType<typeof randomStep>;

type RangeClass = Pick<typeof IDBKeyRange, "bound" | "lowerBound" | "upperBound" | "only">;

function rangeOf(ranges: RangeClass, { shape, from, to, fromOpen, toOpen }: Step["range"]) {
  if (shape === 0) return undefined;
  if (shape === 1) return ranges.only(from);
  if (shape === 2) return ranges.lowerBound(from, fromOpen);
  if (shape === 3) return ranges.upperBound(to, toOpen);
  // The ends are drawn independently, so `from` may lie after `to`. The error that `bound` then
  // throws is caught in `run` and compared like any answer.
  return ranges.bound(from, to, fromOpen, toOpen);
}

const answerOf = (request: IDBRequest): Promise<unknown> =>
  new Promise((resolve) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = (event) => {
      // By the standard a failed request aborts its transaction unless the default is prevented;
      // prevented here, the steps after a refusal still run.
      event.preventDefault();
      resolve(`refused: ${request.error?.name}`);
    };
  });

function walk(source: IDBObjectStore | IDBIndex, range: IDBKeyRange | undefined, step: Step): Promise<unknown[]> {
  return new Promise((resolve) => {
    const seen: unknown[] = [];
    const request = source.openCursor(range, step.direction);
    request.onsuccess = () => {
      const cursor = request.result;
      // Stops without `continue` once 16 records are seen, which leaves no request pending and
      // lets the transaction end.
      if (!cursor || seen.length > 15) return resolve(seen);
      seen.push([cursor.key, cursor.primaryKey, cursor.value]);
      // Records are changed under the moving cursor: a delete hits the 3rd, 6th and 9th seen, an
      // update the 1st, 4th and 7th.
      if (step.index === undefined && step.change === 1 && seen.length % 3 === 0) cursor.delete();
      if (step.index === undefined && step.change === 2 && seen.length % 3 === 1) {
        // An `a` of 5 becomes 105, which moves the record in its indexes. The request has no
        // handler of its own, so if another record of the unique store already has 105, the
        // refusal aborts the transaction.
        cursor.update({ ...cursor.value, a: cursor.value.a + 100, b: undefined });
      }
      cursor.continue();
    };
    request.onerror = (event) => {
      event.preventDefault();
      resolve([`refused: ${request.error?.name}`]);
    };
  });
}

async function run(store: IDBObjectStore, ranges: RangeClass, step: Step): Promise<unknown> {
  try {
    const source = step.index === undefined ? store : store.index(step.index);
    switch (step.kind) {
      case "put":
        return await answerOf(store.put(step.value, step.key));
      case "add":
        return await answerOf(store.add(step.value, step.key));
      case "delete":
        // Narrow, or the stores would stay empty and show nothing.
        return await answerOf(store.delete(ranges.bound(step.near, step.near + 3, step.range.fromOpen)));
      case "get":
        return await answerOf(source.get(step.key));
      case "getKey":
        return await answerOf(source.getKey(step.key));
      case "getAll":
        return await answerOf(source.getAll(rangeOf(ranges, step.range), step.limit));
      case "getAllKeys":
        return await answerOf(source.getAllKeys(rangeOf(ranges, step.range), step.limit));
      case "count":
        return await answerOf(source.count(rangeOf(ranges, step.range)));
      case "cursor":
        return await walk(source, rangeOf(ranges, step.range), step);
    }
  } catch (error) {
    return `thrown: ${(error as Error).name}`;
  }
}

/** A transaction may have ended by itself already; how it ended is compared. */
function abort(transaction: IDBTransaction): void {
  try {
    transaction.abort();
  } catch (error) {
    if ((error as Error).name !== "InvalidStateError") throw error;
  }
}

function open(factory: IDBFactory): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = factory.open("test", 1);
    request.onupgradeneeded = () => {
      const plain = request.result.createObjectStore("plain");
      plain.createIndex("a", "a");
      plain.createIndex("ab", ["a", "b", "c.d"]);
      plain.createIndex("b", "b", { unique: false });
      plain.createIndex("tags", "tags", { multiEntry: true });
      request.result.createObjectStore("unique").createIndex("u", "a", { unique: true });
    };
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

const folder = mkdtempSync(join(tmpdir(), "talvero-idb-"));
const ours = new Ours(join(folder, "crypto.db"));
let databases: readonly [IDBDatabase, IDBDatabase];

beforeAll(async () => {
  databases = [await open(reference), await open(ours as unknown as IDBFactory)];
});

afterAll(async () => {
  await ours.close();
  rmSync(folder, { recursive: true });
});

test("answers random transactions as the reference does", async () => {
  const seed = Number(process.env.TALVERO_SEED ?? 1);
  const rounds = Number(process.env.TALVERO_ROUNDS ?? 1000);
  const random = choices(seed);
  let most = 0;
  for (let round = 0; round < rounds; round += 1) {
    const storeName = random.upTo(5) ? "plain" : "unique";
    const steps = Array.from({ length: 1 + random.upTo(4) }, () => randomStep(random, storeName));
    const aborts = random.upTo(12) === 0;
    const outcomes = [];
    for (const [database, ranges] of [
      [databases[0], ReferenceRange],
      [databases[1], OurRange],
    ] as const) {
      const transaction = database.transaction(storeName, "readwrite");
      // The handlers are set before any step is awaited, because a transaction completes by itself
      // when nothing is pending, and a later handler would wait for ever.
      const end = new Promise((resolve) => {
        transaction.oncomplete = () => resolve("complete");
        transaction.onabort = () => resolve("aborted");
      });
      const answers = [];
      const store = transaction.objectStore(storeName);
      for (const step of steps) answers.push(await run(store, ranges as unknown as RangeClass, step));
      if (aborts) abort(transaction);
      answers.push(await end);
      // Counted in a new transaction after the end, so that what an abort took back is compared
      // too.
      const reading = database.transaction(storeName).objectStore(storeName);
      const records = (await answerOf(reading.count())) as number;
      most = Math.max(most, records);
      outcomes.push([...answers, records]);
    }
    expect(outcomes[1], `round ${round} of seed ${seed}: ${steps.map((step) => step.kind)}`).toEqual(outcomes[0]);
  }
  // Guards the test itself: had the stores stayed nearly empty, equal answers would prove little.
  expect(most).toBeGreaterThan(20);
  for (const storeName of ["plain", "unique"]) {
    const [expected, found] = await Promise.all(
      databases.map((database) => answerOf(database.transaction(storeName).objectStore(storeName).getAll())),
    );
    expect(found).toEqual(expected);
  }
});

test("a file that is open can't be opened again", () => {
  expect(() => new Ours(join(folder, "crypto.db"))).toThrow("locked");
});
