import { chmodSync, closeSync, openSync, rmSync } from "node:fs";
import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";

/** What a statement takes; `null` stands for "none". */
export type Value = SQLInputValue;

/** The steps from one version of a database's tables to the next, oldest first. Steps that were released never change. */
export type Migrations = readonly string[];

interface DatabaseOptions {
  /** FULL where every committed transaction must survive a power loss, as the crypto store's must. */
  readonly synchronous?: "NORMAL" | "FULL";
  /** Nobody else may have the file open, this program in another process included. */
  readonly exclusive?: boolean;
  /** A new file gives back the room that it needs no more, at the cost of slower writes. */
  readonly shrinks?: boolean;
}

/**
 * One SQLite file, read and written synchronously. Statements are prepared once and kept by their text, so pass
 * values as parameters and never build SQL from them. Rows come back as plain records of the type that the caller names.
 */
export class Database {
  readonly #connection: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  /** Those whose rows come as lists of their columns, which takes half the time. */
  readonly #listing = new Map<string, StatementSync>();
  #inTransaction = false;
  #onFailure: (error: unknown) => void = () => undefined;

  constructor(file: string, migrations: Migrations, options: DatabaseOptions = {}) {
    if (file !== ":memory:") keepPrivate(file);
    this.#connection = new DatabaseSync(file, { timeout: 2000 });
    try {
      if (options.shrinks) this.#connection.exec("PRAGMA auto_vacuum = FULL");
      this.#connection.exec(`
        PRAGMA locking_mode = ${options.exclusive ? "EXCLUSIVE" : "NORMAL"};
        PRAGMA journal_mode = WAL;
        PRAGMA synchronous = ${options.synchronous ?? "NORMAL"};
        PRAGMA fullfsync = ON;
        PRAGMA cache_size = -16000;
        PRAGMA temp_store = MEMORY;
      `);
      this.#migrate(migrations);
    } catch (error) {
      this.#connection.close();
      throw error;
    }
  }

  /** The first row, or `undefined`. */
  get<Row>(sql: string, ...values: Value[]): Row | undefined {
    return this.#watched(() => this.#prepared(sql).get(...values) as Row | undefined);
  }

  all<Row>(sql: string, ...values: Value[]): Row[] {
    return this.#watched(() => this.#prepared(sql).all(...values) as Row[]);
  }

  /** The first row's only column, or `undefined` where that holds nothing. */
  value<Column>(sql: string, ...values: Value[]): Column | undefined {
    const row = this.#watched(() => this.#prepared(sql, this.#listing).get(...values));
    return (row as unknown as readonly [Column | null] | undefined)?.[0] ?? undefined;
  }

  /** The only column of every row. */
  column<Column>(sql: string, ...values: Value[]): Column[] {
    const rows = this.#watched(() => this.#prepared(sql, this.#listing).all(...values));
    return (rows as unknown as readonly [Column][]).map(([value]) => value);
  }

  /** Reads row by row, for lists that should not lie in memory at once. Write nothing while iterating. */
  *each<Row>(sql: string, ...values: Value[]): IterableIterator<Row> {
    const rows = this.#watched(() => this.#prepared(sql).iterate(...values)) as IterableIterator<Row>;
    for (;;) {
      const { done, value } = this.#watched(() => rows.next());
      if (done) return;
      yield value;
    }
  }

  /** Runs a writing statement; gives how many rows it changed. */
  run(sql: string, ...values: Value[]): number {
    return Number(this.#watched(() => this.#prepared(sql).run(...values).changes));
  }

  /** Runs an INSERT; gives the new row's number. */
  insert(sql: string, ...values: Value[]): number {
    return Number(this.#watched(() => this.#prepared(sql).run(...values).lastInsertRowid));
  }

  /**
   * Runs `work` in one transaction: all of its writes are kept, or none when it throws. `work` is synchronous. Within
   * another transaction it simply joins that one.
   */
  transaction<Result>(work: () => Result): Result {
    if (this.#inTransaction) return work();
    this.#connection.exec("BEGIN IMMEDIATE");
    this.#inTransaction = true;
    try {
      const result = work();
      this.#connection.exec("COMMIT");
      return result;
    } catch (error) {
      if (this.#connection.isTransaction) this.#connection.exec("ROLLBACK");
      throw error;
    } finally {
      this.#inTransaction = false;
    }
  }

  /** Runs `work` in one transaction, whose writes survive a power loss from the moment that this returns. */
  durably<Result>(work: () => Result): Result {
    if (this.#inTransaction) return work();
    this.#connection.exec("PRAGMA synchronous = FULL");
    try {
      return this.transaction(work);
    } finally {
      this.#connection.exec("PRAGMA synchronous = NORMAL");
    }
  }

  /** The listener hears why a statement failed, before whoever ran it does. */
  whenFailing(listener: (error: unknown) => void): void {
    this.#onFailure = listener;
  }

  get isOpen(): boolean {
    return this.#connection.isOpen;
  }

  get isInTransaction(): boolean {
    return this.#connection.isOpen && this.#connection.isTransaction;
  }

  close(): void {
    if (!this.#connection.isOpen) return;
    this.#statements.clear();
    this.#listing.clear();
    this.#connection.close();
  }

  [Symbol.dispose](): void {
    this.close();
  }

  #watched<Result>(work: () => Result): Result {
    try {
      return work();
    } catch (error) {
      this.#onFailure(error);
      throw error;
    }
  }

  #prepared(sql: string, known = this.#statements): StatementSync {
    let statement = known.get(sql);
    if (!statement) {
      statement = this.#connection.prepare(sql);
      statement.setReturnArrays(known === this.#listing);
      known.set(sql, statement);
    }
    return statement;
  }

  #migrate(migrations: Migrations): void {
    const { user_version: version } = this.#connection.prepare("PRAGMA user_version").get() as { user_version: number };
    if (version > migrations.length) {
      throw new Error(`the database is of version ${version}, newer than this program's ${migrations.length}`);
    }
    migrations.slice(version).forEach((step, index) => {
      this.transaction(() => {
        this.#connection.exec(step);
        this.#connection.exec(`PRAGMA user_version = ${version + index + 1}`);
      });
    });
  }
}

/** SQLite's codes for a damaged file and for one that is no database, and the disk's for what it can't read any more. */
const DAMAGE = [11, 26];
const UNREADABLE = [266, 522, 8458];

/** Whether an error says that a database's file is damaged, and not only out of reach. */
export function isDamage(error: unknown): boolean {
  if (!(error instanceof Error) || !("errcode" in error)) return false;
  const code = Number(error.errcode);
  return DAMAGE.includes(code & 0xff) || UNREADABLE.includes(code);
}

/** How many of its migrations a closed database has taken. */
export function versionOf(file: string): number {
  using connection = new DatabaseSync(file);
  return Number(connection.prepare("PRAGMA user_version").get()?.user_version);
}

/** Deletes a closed database with all that lies beside it. */
export function removeDatabase(file: string): void {
  for (const each of [file, `${file}-wal`, `${file}-shm`]) rmSync(each, { force: true });
}

/** Makes the file one that only its owner reads, before anything is in it. SQLite gives those beside it the same rights. */
function keepPrivate(file: string): void {
  closeSync(openSync(file, "a", 0o600));
  chmodSync(file, 0o600);
}
