/*
 * Gives the object stores, indexes and cursors of IndexedDB over SQLite tables: `record` holds the
 * values, `entry` the keys under which indexes list them, `idx` the indexes themselves. Reads and
 * writes of records encode their keys at the call, so a failure there is thrown to the caller, and
 * then queue their SQL as a step of the transaction, where a failure goes to the request. A store
 * and an index share the reading side and differ in how they fetch rows, find the next one and
 * count. Writing belongs to the store alone, which has to keep `entry` in step with `record`.
 * Making an index is the exception: it runs at once, without a step.
 */
import v8 from "node:v8";
import type { Database } from "../database.ts";
import { type Bounds, boundsOf, decodeKey, encodeKey, type Key } from "./keys.ts";
import {
  type IDBRequest,
  type IDBTransaction,
  type NameList,
  nameList,
  IDBRequest as Request,
} from "./transactions.ts";

/**
 * With null the key is given beside the value; an array of paths makes one array key of what lies
 * at each of them.
 */
export type KeyPath = string | readonly string[] | null;

export interface IndexDescription {
  readonly id: number;
  readonly name: string;
  readonly keyPath: KeyPath;
  readonly unique: boolean;
  readonly multiEntry: boolean;
}

export interface StoreDescription {
  readonly id: number;
  readonly name: string;
  readonly keyPath: KeyPath;
  readonly indexes: ReadonlyMap<string, IndexDescription>;
}

type Direction = "next" | "nextunique" | "prev" | "prevunique";

/**
 * Both keys are in their encoded form, and the value is as v8 serialized it. In a store `key` and
 * `primary` are the same; in an index `key` is the one that the index lists.
 */
interface Row {
  readonly key: Uint8Array;
  readonly primary: Uint8Array;
  readonly value: Uint8Array;
}

/** What a store and an index have in common: reading by keys and ranges. */
abstract class Source {
  abstract readonly transaction: IDBTransaction;
  protected abstract readonly database: Database;
  /** Rows within the bounds by key, then by primary key. */
  protected abstract rows(bounds: Bounds, backwards: boolean, limit: number): Row[];
  /** The row that follows a given one. */
  protected abstract rowAfter(row: Row, bounds: Bounds, backwards: boolean): Row | undefined;
  protected abstract countOf(bounds: Bounds): number;
  /**
   * Where a cursor writes: the store itself, or the one that an index belongs to.
   */
  abstract readonly store: IDBObjectStore;

  /**
   * A range gives its first row in key order. Where nothing matches, the request still succeeds,
   * with undefined.
   */
  get(query: unknown): IDBRequest {
    const bounds = boundsOf(query);
    return this.transaction.ask(this, () => {
      const row = this.rows(bounds, false, 1)[0];
      return row && v8.deserialize(row.value);
    });
  }

  getKey(query: unknown): IDBRequest {
    const bounds = boundsOf(query);
    return this.transaction.ask(this, () => {
      const row = this.rows(bounds, false, 1)[0];
      return row && decodeKey(row.primary);
    });
  }

  getAll(query?: unknown, count?: number): IDBRequest {
    const bounds = boundsOf(query);
    // A count that is left out or 0 becomes -1, which SQLite reads as no limit.
    return this.transaction.ask(this, () =>
      this.rows(bounds, false, count || -1).map((row) => v8.deserialize(row.value)),
    );
  }

  getAllKeys(query?: unknown, count?: number): IDBRequest {
    const bounds = boundsOf(query);
    return this.transaction.ask(this, () => this.rows(bounds, false, count || -1).map((row) => decodeKey(row.primary)));
  }

  count(query?: unknown): IDBRequest {
    const bounds = boundsOf(query);
    return this.transaction.ask(this, () => this.countOf(bounds));
  }

  /**
   * One request serves the whole walk. Each `continue` queues `step` on it again, so its success
   * handler runs once more with a new cursor, or with null at the end: three rows make four
   * answers.
   */
  openCursor(query?: unknown, direction: Direction = "next"): IDBRequest {
    const bounds = boundsOf(query);
    const backwards = direction.startsWith("prev");
    const request = new Request();
    let last: Row | undefined;
    const step = (): IDBCursorWithValue | null => {
      // Going on from the last row's keys, not from an offset, keeps the place even when that row
      // was deleted in the meantime.
      const row = last ? this.rowAfter(last, bounds, backwards) : this.rows(bounds, backwards, 1)[0];
      if (!row) return null;
      last = row;
      return new IDBCursorWithValue(
        this,
        request,
        direction,
        row,
        () => void this.transaction.ask(this, step, request),
      );
    };
    return this.transaction.ask(this, step, request);
  }
}

export class IDBCursor {
  readonly source: Source;
  readonly request: IDBRequest;
  readonly direction: Direction;
  readonly key: Key;
  readonly primaryKey: Key;
  readonly #goOn: () => void;

  constructor(source: Source, request: IDBRequest, direction: Direction, row: Row, goOn: () => void) {
    this.source = source;
    this.request = request;
    this.direction = direction;
    this.key = decodeKey(row.key);
    this.primaryKey = decodeKey(row.primary);
    this.#goOn = goOn;
  }

  continue(): void {
    this.#goOn();
  }

  update(value: unknown): IDBRequest {
    const { store } = this.source;
    // A store with a key path refuses nothing here but reads the key from the value, so the
    // cursor's own key is handed over only where there is no path.
    return store.put(value, store.keyPath === null ? this.primaryKey : undefined);
  }

  delete(): IDBRequest {
    return this.source.store.delete(this.primaryKey);
  }
}

export class IDBCursorWithValue extends IDBCursor {
  readonly value: unknown;

  constructor(source: Source, request: IDBRequest, direction: Direction, row: Row, goOn: () => void) {
    super(source, request, direction, row, goOn);
    this.value = v8.deserialize(row.value);
  }
}

/**
 * These operators go into the SQL text itself; the bounds are bound as parameters.
 */
const above = ({ lowerOpen }: Bounds): string => (lowerOpen ? ">" : ">=");
const below = ({ upperOpen }: Bounds): string => (upperOpen ? "<" : "<=");

export class IDBObjectStore extends Source {
  readonly transaction: IDBTransaction;
  protected readonly database: Database;
  readonly #describe: () => StoreDescription;
  readonly #reload: () => void;

  /** `reload` makes `describe` tell of a new index. */
  constructor(transaction: IDBTransaction, database: Database, describe: () => StoreDescription, reload: () => void) {
    super();
    this.transaction = transaction;
    this.database = database;
    this.#describe = describe;
    this.#reload = reload;
  }

  get store(): IDBObjectStore {
    return this;
  }

  /**
   * The description is asked for each time, so a store object that is already in use shows an
   * index made later.
   */
  get name(): string {
    return this.#describe().name;
  }

  get keyPath(): KeyPath {
    return this.#describe().keyPath;
  }

  get indexNames(): NameList {
    return nameList([...this.#describe().indexes.keys()]);
  }

  put(value: unknown, key?: unknown): IDBRequest {
    return this.#write(value, key, true);
  }

  add(value: unknown, key?: unknown): IDBRequest {
    return this.#write(value, key, false);
  }

  delete(query: unknown): IDBRequest {
    const bounds = boundsOf(query);
    return this.transaction.ask(this, () => {
      // The rows are read into an array first, so that deleting doesn't disturb the reading. Each
      // one takes its index entries along.
      for (const row of this.rows(bounds, false, -1)) this.#drop(row.primary);
    });
  }

  clear(): IDBRequest {
    return this.transaction.ask(this, () => {
      const { id, indexes } = this.#describe();
      this.database.run("DELETE FROM record WHERE store = ?", id);
      for (const index of indexes.values()) this.database.run("DELETE FROM entry WHERE idx = ?", index.id);
    });
  }

  index(name: string): IDBIndex {
    if (this.transaction.isDone) throw new DOMException("the transaction has finished", "InvalidStateError");
    const index = this.#describe().indexes.get(name);
    if (!index) throw new DOMException(`there is no index ${name}`, "NotFoundError");
    return new IDBIndex(this, this.database, index);
  }

  /**
   * The row has to be there before the reload, and the reload before `index`, which looks the name
   * up in the description and fails with NotFoundError otherwise. Only then is the id known under
   * which the entries of the existing records are added.
   */
  createIndex(name: string, keyPath: KeyPath, options?: { unique?: boolean; multiEntry?: boolean }): IDBIndex {
    const { id } = this.#describe();
    this.database.run(
      "INSERT INTO idx (store, name, key_path, uniq, multi) VALUES (?, ?, ?, ?, ?)",
      id,
      name,
      JSON.stringify(keyPath),
      options?.unique ? 1 : 0,
      options?.multiEntry ? 1 : 0,
    );
    this.#reload();
    const index = this.index(name);
    const records = this.database.all<{ id: number; key: Uint8Array; value: Uint8Array }>(
      "SELECT id, key, value FROM record WHERE store = ?",
      id,
    );
    for (const record of records) {
      for (const key of indexKeys(v8.deserialize(record.value), index)) {
        this.#addEntry(index.id, key, record.key, record.id);
      }
    }
    return index;
  }

  #write(value: unknown, key: unknown, replaces: boolean): IDBRequest {
    const { id, keyPath, indexes } = this.#describe();
    // A key that is given comes before the one at the key path.
    const primary = encodeKey(key === undefined && keyPath !== null ? valueAt(value, keyPath) : key);
    // The value is serialized, and its index keys are taken, at the call and not in the step: what
    // the caller changes in the object afterwards is not stored.
    const copy = v8.serialize(value);
    const entries = [...indexes.values()].flatMap((index) =>
      indexKeys(value, index).map((entryKey) => ({ index, entryKey })),
    );
    return this.transaction.ask(this, () => {
      // Every refusal comes before the first write, so that one which is dealt with leaves nothing behind.
      if (!replaces && this.database.get("SELECT 1 FROM record WHERE store = ? AND key = ?", id, primary)) {
        throw new DOMException("the key is taken", "ConstraintError");
      }
      for (const { index, entryKey } of entries) {
        if (!index.unique) continue;
        // The record's own entry doesn't count, so putting "a" again with the same unique key
        // passes, while putting "b" with that key is refused.
        const taken = this.database.get(
          "SELECT 1 FROM entry WHERE idx = ? AND key = ? AND prim <> ?",
          index.id,
          entryKey,
          primary,
        );
        if (taken) throw new DOMException("the index has the key already", "ConstraintError");
      }
      // The old entries have to go too, since the old value may have had other index keys, and
      // they point to a record id that the new row replaces.
      if (replaces) this.#drop(primary);
      const record = this.database.insert("INSERT INTO record (store, key, value) VALUES (?, ?, ?)", id, primary, copy);
      for (const { index, entryKey } of entries) this.#addEntry(index.id, entryKey, primary, record);
      return decodeKey(primary);
    });
  }

  #addEntry(index: number, key: Uint8Array, primary: Uint8Array, record: number): void {
    this.database.run("INSERT INTO entry (idx, key, prim, record) VALUES (?, ?, ?, ?)", index, key, primary, record);
  }

  #drop(primary: Uint8Array): void {
    const { id, indexes } = this.#describe();
    // No deleted record means that there are no entries to look for, as with the first put under a
    // key.
    if (this.database.run("DELETE FROM record WHERE store = ? AND key = ?", id, primary) === 0) return;
    for (const index of indexes.values()) {
      // Left to itself, SQLite goes through the whole index for it.
      this.database.run("DELETE FROM entry INDEXED BY entry_prim WHERE idx = ? AND prim = ?", index.id, primary);
    }
  }

  /**
   * SQLite compares blobs byte by byte, so the order and the ranges hold only as long as
   * `encodeKey` gives bytes that sort as the keys do. The key is selected twice to fill both
   * fields of a row.
   */
  protected rows(bounds: Bounds, backwards: boolean, limit: number): Row[] {
    return this.database.all<Row>(
      `SELECT key, key AS "primary", value FROM record WHERE store = ? AND key ${above(bounds)} ? AND key ${below(bounds)} ?
       ORDER BY key${backwards ? " DESC" : ""} LIMIT ?`,
      this.#describe().id,
      bounds.lower,
      bounds.upper,
      limit,
    );
  }

  protected rowAfter(row: Row, bounds: Bounds, backwards: boolean): Row | undefined {
    // A key occurs once in a store, so it is enough to move one bound: after 3 within 1 to 5,
    // forwards looks above 3 up to 5, and backwards from 1 to below 3.
    const rest: Bounds = backwards
      ? { ...bounds, upper: row.key, upperOpen: true }
      : { ...bounds, lower: row.key, lowerOpen: true };
    return this.rows(rest, backwards, 1)[0];
  }

  protected countOf(bounds: Bounds): number {
    const sql = `SELECT count(*) FROM record WHERE store = ? AND key ${above(bounds)} ? AND key ${below(bounds)} ?`;
    return this.database.value(sql, this.#describe().id, bounds.lower, bounds.upper) ?? 0;
  }
}

export class IDBIndex extends Source {
  readonly id: number;
  readonly name: string;
  readonly keyPath: KeyPath;
  readonly unique: boolean;
  readonly multiEntry: boolean;
  readonly objectStore: IDBObjectStore;
  protected readonly database: Database;

  /**
   * Unlike the store, an index copies its description once.
   */
  constructor(store: IDBObjectStore, database: Database, index: IndexDescription) {
    super();
    this.objectStore = store;
    this.database = database;
    this.id = index.id;
    this.name = index.name;
    this.keyPath = index.keyPath;
    this.unique = index.unique;
    this.multiEntry = index.multiEntry;
  }

  get store(): IDBObjectStore {
    return this.objectStore;
  }

  get transaction(): IDBTransaction {
    return this.objectStore.transaction;
  }

  /**
   * Several records may share an index key. The primary key settles their order, which has to be
   * the same as in `rowAfter`, or a cursor would skip or repeat rows.
   */
  protected rows(bounds: Bounds, backwards: boolean, limit: number): Row[] {
    const order = backwards ? " DESC" : "";
    return this.database.all<Row>(
      `SELECT e.key, e.prim AS "primary", r.value FROM entry e JOIN record r ON r.id = e.record
       WHERE e.idx = ? AND e.key ${above(bounds)} ? AND e.key ${below(bounds)} ?
       ORDER BY e.key${order}, e.prim${order} LIMIT ?`,
      this.id,
      bounds.lower,
      bounds.upper,
      limit,
    );
  }

  protected rowAfter(row: Row, bounds: Bounds, backwards: boolean): Row | undefined {
    // The pair is compared as a whole: after ("x", 2) comes ("x", 5), then ("y", 1), where the key
    // alone would pass over ("x", 5). Only the far bound needs checking, since the given row is
    // already within the near one. Its value is bound before the pair, as the placeholders stand.
    const [end, side, order] = backwards
      ? [bounds.lower, `e.key ${above(bounds)} ? AND (e.key, e.prim) < (?, ?)`, " DESC"]
      : [bounds.upper, `e.key ${below(bounds)} ? AND (e.key, e.prim) > (?, ?)`, ""];
    return this.database.get<Row>(
      `SELECT e.key, e.prim AS "primary", r.value FROM entry e JOIN record r ON r.id = e.record
       WHERE e.idx = ? AND ${side} ORDER BY e.key${order}, e.prim${order} LIMIT 1`,
      this.id,
      end,
      row.key,
      row.primary,
    );
  }

  protected countOf(bounds: Bounds): number {
    // This counts entries, not records: one with two keys in the range counts twice.
    const sql = `SELECT count(*) FROM entry WHERE idx = ? AND key ${above(bounds)} ? AND key ${below(bounds)} ?`;
    return this.database.value(sql, this.id, bounds.lower, bounds.upper) ?? 0;
  }
}

/** What lies at a key path within a value. */
function valueAt(value: unknown, path: KeyPath): unknown {
  if (Array.isArray(path)) return path.map((part) => valueAt(value, part));
  if (typeof path !== "string" || path === "") return value;
  let found = value;
  // "a.b" gives 3 for { a: { b: 3 } }, and undefined where `a` is null or a plain string.
  for (const name of path.split(".")) {
    if (typeof found !== "object" || found === null) return undefined;
    found = Reflect.get(found, name);
  }
  return found;
}

/** The keys under which an index lists a value: none when it has no valid one, several in an index of many entries. */
function indexKeys(value: unknown, { keyPath, multiEntry }: IndexDescription): Buffer[] {
  const found = valueAt(value, keyPath);
  // Latin-1 makes one character of each byte, so equal keys fall together and different ones
  // don't: ["a", "b", "a"] gives two entries in an index of many entries.
  const keys = new Map<string, Buffer>();
  // Without `multiEntry` an array is a single candidate, as a whole.
  for (const candidate of multiEntry && Array.isArray(found) ? found : [found]) {
    try {
      const key = encodeKey(candidate);
      keys.set(key.toString("latin1"), key);
    } catch {
      // The standard leaves out what is no key.
    }
  }
  return [...keys.values()];
}
