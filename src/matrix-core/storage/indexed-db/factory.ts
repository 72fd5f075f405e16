/*
 * Answers IndexedDB calls from one SQLite file that all databases share. An opening either hands
 * out a connection at once, when the version is unchanged, or runs a version change whose
 * "upgradeneeded" handler may make and delete stores. Ordinary transactions and version changes go
 * through the same `TransactionLine`. Each connection holds its stores' descriptions in memory and
 * reads them again after changes. The tables refer to each other by plain ids without foreign
 * keys, so whoever deletes a row also has to delete what hangs on it.
 */
import { Database, type Migrations } from "../database.ts";
import { EventSource, type Handler } from "./events.ts";
import { IDBKeyRange } from "./keys.ts";
import {
  IDBCursor,
  IDBCursorWithValue,
  IDBIndex,
  IDBObjectStore,
  type IndexDescription,
  type KeyPath,
  type StoreDescription,
} from "./stores.ts";
import {
  IDBRequest,
  IDBTransaction,
  type NameList,
  nameList,
  TransactionLine,
  type TransactionMode,
} from "./transactions.ts";

/** The tables of the file with the device's keys. */
export const KEY_TABLES: Migrations = [
  `
  CREATE TABLE db (id INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE, version INTEGER NOT NULL);
  CREATE TABLE store (id INTEGER PRIMARY KEY, db INTEGER NOT NULL, name TEXT NOT NULL, key_path TEXT NOT NULL,
    UNIQUE (db, name));
  CREATE TABLE idx (id INTEGER PRIMARY KEY, store INTEGER NOT NULL, name TEXT NOT NULL, key_path TEXT NOT NULL,
    uniq INTEGER NOT NULL, multi INTEGER NOT NULL, UNIQUE (store, name));
  CREATE TABLE record (id INTEGER PRIMARY KEY, store INTEGER NOT NULL, key BLOB NOT NULL, value BLOB NOT NULL,
    UNIQUE (store, key));
  CREATE TABLE entry (idx INTEGER NOT NULL, key BLOB NOT NULL, prim BLOB NOT NULL, record INTEGER NOT NULL,
    PRIMARY KEY (idx, key, prim)) WITHOUT ROWID;
  CREATE INDEX entry_prim ON entry (idx, prim);
  `,
];

class IDBOpenDBRequest extends IDBRequest {
  onupgradeneeded: Handler = null;
  onblocked: Handler = null;
}

/**
 * A transaction as a connection hands it out. `#opened` adds `objectStore` to the object, since
 * finding a store takes the connection's descriptions.
 */
interface OpenTransaction extends IDBTransaction {
  objectStore(name: string): IDBObjectStore;
}

/** Only so that the name exists for whoever asks what an event is. */
class IDBVersionChangeEvent {}

class IDBDatabase extends EventSource {
  onversionchange: Handler = null;
  onclose: Handler = null;
  readonly name: string;
  readonly version: number;
  readonly #database: Database;
  readonly #line: TransactionLine;
  readonly #id: number;
  #stores: ReadonlyMap<string, StoreDescription> = new Map();
  #isClosed = false;
  /** The transaction in which the stores may change, while there is one. */
  upgrade: IDBTransaction | undefined;

  constructor(name: string, version: number, id: number, database: Database, line: TransactionLine) {
    super();
    this.name = name;
    this.version = version;
    this.#id = id;
    this.#database = database;
    this.#line = line;
    this.reload();
  }

  get objectStoreNames(): NameList {
    return nameList([...this.#stores.keys()]);
  }

  /** Reads the stores' descriptions anew. */
  reload(): void {
    const stores = this.#database.all<{ id: number; name: string; key_path: string }>(
      "SELECT id, name, key_path FROM store WHERE db = ?",
      this.#id,
    );
    // Key paths are kept as JSON, which tells apart no path (`null`), a single one (`"a"`) and a
    // list (`["a","b","c.d"]`).
    this.#stores = new Map(
      stores.map(({ id, name, key_path }) => [
        name,
        { id, name, keyPath: JSON.parse(key_path), indexes: this.#indexesOf(id) },
      ]),
    );
  }

  #indexesOf(store: number): ReadonlyMap<string, IndexDescription> {
    const indexes = this.#database.all<{ id: number; name: string; key_path: string; uniq: number; multi: number }>(
      "SELECT id, name, key_path, uniq, multi FROM idx WHERE store = ?",
      store,
    );
    return new Map(
      indexes.map(({ id, name, key_path, uniq, multi }) => [
        name,
        { id, name, keyPath: JSON.parse(key_path), unique: uniq === 1, multiEntry: multi === 1 },
      ]),
    );
  }

  transaction(names: string | Iterable<string>, mode: TransactionMode = "readonly"): OpenTransaction {
    if (this.#isClosed) throw new DOMException("the database is closed", "InvalidStateError");
    const wanted = typeof names === "string" ? [names] : [...names];
    // An unknown name fails here with "NotFoundError", before a transaction exists or enters the
    // line.
    for (const name of wanted) this.#described(name);
    const transaction = this.#opened(new IDBTransaction(wanted, mode));
    this.#line.add(transaction);
    return transaction;
  }

  /**
   * Works only during an upgrade. A store without a key path gets the JSON text `null`, because
   * the column takes no SQL NULL, and `UNIQUE (db, name)` refuses a second store of the same name.
   * The descriptions must be read again before the store is handed out, or looking up the new name
   * would fail.
   */
  createObjectStore(name: string, options?: { keyPath?: KeyPath }): IDBObjectStore {
    const upgrade = this.#changing();
    this.#database.run(
      "INSERT INTO store (db, name, key_path) VALUES (?, ?, ?)",
      this.#id,
      name,
      JSON.stringify(options?.keyPath ?? null),
    );
    this.reload();
    return this.#store(upgrade, name);
  }

  deleteObjectStore(name: string): void {
    this.#changing();
    // The ids come from the descriptions in memory, so they stay known while the rows go. Nothing
    // may be left behind: SQLite can give a freed id to a new row here, so if store 7 was the
    // highest and is deleted, the next store may be 7 again and would take over its leftover
    // records.
    const { id, indexes } = this.#described(name);
    for (const index of indexes.values()) this.#database.run("DELETE FROM entry WHERE idx = ?", index.id);
    this.#database.run("DELETE FROM idx WHERE store = ?", id);
    this.#database.run("DELETE FROM record WHERE store = ?", id);
    this.#database.run("DELETE FROM store WHERE id = ?", id);
    this.reload();
  }

  /**
   * Touches this connection alone: `transaction` refuses from now on, while transactions already
   * begun go on and the shared file stays open.
   */
  close(): void {
    this.#isClosed = true;
  }

  /** Gives a transaction its way to the stores. */
  #opened(transaction: IDBTransaction): OpenTransaction {
    // One object for each name, so that asking twice within a transaction gives the same store.
    const stores = new Map<string, IDBObjectStore>();
    return Object.assign(transaction, {
      db: this,
      objectStore: (name: string): IDBObjectStore => {
        if (transaction.isDone) throw new DOMException("the transaction has finished", "InvalidStateError");
        // Checked before the map is asked, so that a store deleted during the upgrade is refused
        // even if its object was handed out earlier.
        this.#described(name);
        const store = stores.get(name) ?? this.#store(transaction, name);
        stores.set(name, store);
        return store;
      },
    });
  }

  /** Lets stores be made and deleted within the transaction. */
  adopt(upgrade: IDBTransaction): void {
    // `#opened` extends the very object it gets, so the transaction that the factory holds has
    // `objectStore` from here on too.
    this.upgrade = this.#opened(upgrade);
  }

  #store(transaction: IDBTransaction, name: string): IDBObjectStore {
    // The store gets functions instead of a description, because `reload` replaces the
    // descriptions and a kept one would miss later changes.
    return new IDBObjectStore(
      transaction,
      this.#database,
      () => this.#described(name),
      () => this.reload(),
    );
  }

  #described(name: string): StoreDescription {
    const description = this.#stores.get(name);
    if (!description) throw new DOMException(`there is no store ${name}`, "NotFoundError");
    return description;
  }

  /**
   * Guards every change of stores: `upgrade` is set by `adopt` before "upgradeneeded" fires and
   * cleared when the upgrade completes.
   */
  #changing(): IDBTransaction {
    if (!this.upgrade) throw new DOMException("stores change only with the version", "InvalidStateError");
    return this.upgrade;
  }
}

/**
 * The IndexedDB that the encryption library keeps its keys in, over one SQLite file. It has what that library and its
 * callers use of the standard, with the standard's answers.
 */
export class IDBFactory {
  readonly #database: Database;
  readonly #line: TransactionLine;

  /**
   * Fails while another process has the file open: two that encrypt with the same keys would give them away. `onFailure`
   * hears of everything that the file refuses later.
   */
  constructor(file: string, onFailure: (error: unknown) => void = () => undefined) {
    this.#database = new Database(file, KEY_TABLES, { synchronous: "FULL", exclusive: true });
    this.#line = new TransactionLine(this.#database);
    this.#database.whenFailing((error) => {
      // Set before the callback runs, so that a callback which asks `isBehind` already gets true.
      this.#line.isBehind = true;
      onFailure(error);
    });
  }

  /** Whether something was not written, so that whoever wrote it knows more than the disk. Nothing more is written then. */
  get isBehind(): boolean {
    return this.#line.isBehind;
  }

  open(name: string, version?: number): IDBOpenDBRequest {
    const request = new IDBOpenDBRequest();
    // Put off so that the caller gets the request first and can set its handlers. By then no
    // caller is left to catch an error, so it becomes the request's failure.
    setImmediate(() => {
      try {
        this.#open(request, name, version);
      } catch (error) {
        request.fail(error as Error);
      }
    });
    return request;
  }

  #open(request: IDBOpenDBRequest, name: string, version: number | undefined): void {
    const known = this.#database.get<{ id: number; version: number }>(
      "SELECT id, version FROM db WHERE name = ?",
      name,
    );
    const oldVersion = known?.version ?? 0;
    // Without a version the stored one is taken, or 1 for a new name. With 3 stored, asking for
    // none or 3 opens directly, 2 is refused with "VersionError", and 5 upgrades. A new name
    // counts as 0 and so upgrades from 0 to 1.
    const newVersion = version ?? Math.max(oldVersion, 1);
    if (newVersion < oldVersion) {
      request.fail(new DOMException("the stored database is newer", "VersionError"));
      return;
    }
    if (known && newVersion === oldVersion) {
      request.succeed(new IDBDatabase(name, oldVersion, known.id, this.#database, this.#line));
      request.fire("success");
      return;
    }
    this.#upgrade(request, name, oldVersion, newVersion);
  }

  /**
   * Queues the work, adds the listeners and only then puts the transaction in the line, so that no
   * end can be missed. The version is written in the same transaction in which the handler changes
   * the stores, so that both belong to one unit.
   */
  #upgrade(request: IDBOpenDBRequest, name: string, oldVersion: number, newVersion: number): void {
    let opened: IDBDatabase | undefined;
    const transaction = new IDBTransaction([], "versionchange");
    transaction.ask(this, () => {
      // On a known name this updates the row and keeps its id, which the stores refer to;
      // replacing the row would give it a new id and cut them off.
      this.#database.run(
        "INSERT INTO db (name, version) VALUES (?, ?) ON CONFLICT (name) DO UPDATE SET version = excluded.version",
        name,
        newVersion,
      );
      const id = this.#database.value<number>("SELECT id FROM db WHERE name = ?", name) ?? 0;
      opened = new IDBDatabase(name, newVersion, id, this.#database, this.#line);
      // Has to come before the event, whose handler calls `createObjectStore` and reads the
      // request's result.
      opened.adopt(transaction);
      request.succeed(opened, transaction);
      request.fire("upgradeneeded", { oldVersion, newVersion });
    });
    transaction.addEventListener("complete", () => {
      // Cleared before "success" fires, so a handler of that event can no longer change the
      // stores.
      if (opened) opened.upgrade = undefined;
      request.succeed(opened, null);
      request.fire("success");
    });
    transaction.addEventListener("abort", () => {
      // A transaction that was aborted on purpose may carry no error, so the request gets an
      // "AbortError" then.
      request.fail(transaction.error ?? new DOMException("the upgrade was aborted", "AbortError"));
    });
    this.#line.add(transaction);
  }

  deleteDatabase(name: string): IDBOpenDBRequest {
    const request = new IDBOpenDBRequest();
    const transaction = new IDBTransaction([], "versionchange");
    transaction.ask(this, () => {
      const stores = "SELECT store.id FROM store JOIN db ON db.id = store.db WHERE db.name = ?";
      // The order matters here, unlike in `deleteObjectStore`: each statement finds its rows
      // through `idx`, `store` and `db`, so those must go after what hangs on them. With `db`
      // emptied first, the others would match nothing. For an unknown name no row matches, and the
      // deletion still succeeds.
      this.#database.run(`DELETE FROM entry WHERE idx IN (SELECT id FROM idx WHERE store IN (${stores}))`, name);
      this.#database.run(`DELETE FROM idx WHERE store IN (${stores})`, name);
      this.#database.run(`DELETE FROM record WHERE store IN (${stores})`, name);
      this.#database.run("DELETE FROM store WHERE db IN (SELECT id FROM db WHERE name = ?)", name);
      this.#database.run("DELETE FROM db WHERE name = ?", name);
    });
    transaction.addEventListener("complete", () => {
      request.succeed(undefined, null);
      request.fire("success", { newVersion: null });
    });
    transaction.addEventListener("abort", () => {
      request.fail(transaction.error ?? new DOMException("the deletion was aborted", "AbortError"));
    });
    this.#line.add(transaction);
    return request;
  }

  /** Takes one record out of a database that is there. */
  async remove(name: string, store: string, key: string): Promise<void> {
    // Opens at the stored version. An unknown name would be created here as an empty database, and
    // `transaction` would then throw "NotFoundError", so the database and its store have to exist.
    const opening = this.open(name);
    await done(opening, "success", "error");
    const database = opening.result as IDBDatabase;
    const transaction = database.transaction(store, "readwrite");
    transaction.objectStore(store).delete(key);
    // Waits for the end of the transaction and not just for the delete request, which can succeed
    // before the transaction completes.
    await done(transaction, "complete", "abort");
    database.close();
  }

  async databases(): Promise<{ name: string; version: number }[]> {
    return this.#database.all("SELECT name, version FROM db");
  }

  /** Keeps all that is written while `work` runs, or nothing of it: see `TransactionLine`. */
  together<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#line.together(work);
  }

  /** Waits for what runs, then closes the file. */
  async close(): Promise<void> {
    await this.#line.settled();
    this.#database.close();
  }
}

const done = (work: IDBRequest | IDBTransaction, good: string, bad: string): Promise<void> =>
  new Promise((resolve, reject) => {
    // Events are not repeated for late listeners, so `done` has to be called in the same turn that
    // started the work, as `remove` does. Listeners leave the "on" properties free for others.
    work.addEventListener(good, () => resolve());
    work.addEventListener(bad, () => reject(work.error));
  });

/** Makes a factory the process's IndexedDB, where the encryption library looks for it. */
export function installIndexedDb(factory: IDBFactory): void {
  // The classes go along with the factory, so that `instanceof` checks against the global names
  // fit the objects it hands out.
  Object.assign(globalThis, {
    indexedDB: factory,
    IDBFactory,
    IDBDatabase,
    IDBTransaction,
    IDBObjectStore,
    IDBIndex,
    IDBKeyRange,
    IDBRequest,
    IDBOpenDBRequest,
    IDBCursor,
    IDBCursorWithValue,
    IDBVersionChangeEvent,
  });
}
