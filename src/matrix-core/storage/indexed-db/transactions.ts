import { Logger } from "../../../shared/log.ts";
import type { Database } from "../database.ts";
import { EventSource, type Handler } from "./events.ts";

const log = new Logger("matrix-core/storage/indexed-db/transactions");

/** The answer of one step, when it is there. */
export class IDBRequest extends EventSource {
  onsuccess: Handler = null;
  onerror: Handler = null;
  source: unknown = null;
  transaction: IDBTransaction | null = null;
  error: DOMException | Error | null = null;
  readyState: "pending" | "done" = "pending";
  #result: unknown;

  get result(): unknown {
    if (this.readyState === "pending") throw new DOMException("the request has no answer yet", "InvalidStateError");
    return this.#result;
  }

  succeed(result: unknown, transaction: IDBTransaction | null = this.transaction): void {
    this.#result = result;
    this.error = null;
    this.transaction = transaction;
    this.readyState = "done";
  }

  /** Gives whether whoever asked deals with the failure, so that the transaction can go on. */
  fail(error: Error): boolean {
    this.#result = undefined;
    this.error = error;
    this.readyState = "done";
    return this.fire("error");
  }
}

/** A list of names as the standard hands it out. */
export type NameList = string[] & { item(index: number): string | null; contains(name: string): boolean };

export function nameList(names: readonly string[]): NameList {
  const list = [...names].sort();
  return Object.assign(list, {
    item: (index: number) => list[index] ?? null,
    contains: (name: string) => list.includes(name),
  });
}

interface Step {
  readonly request: IDBRequest;
  readonly run: () => unknown;
}

export type TransactionMode = "readonly" | "readwrite" | "versionchange";

/**
 * Steps that are kept all together or not at all. It ends by itself when a turn of the loop brings no new step, and tells
 * "complete" only once everything is on the disk: what is encrypted after that must never be encrypted again.
 */
export class IDBTransaction extends EventSource {
  oncomplete: Handler = null;
  onabort: Handler = null;
  onerror: Handler = null;
  readonly mode: TransactionMode;
  readonly objectStoreNames: NameList;
  error: Error | null = null;
  readonly steps: Step[] = [];
  aborting = false;
  isDone = false;
  #committing = false;

  constructor(names: readonly string[], mode: TransactionMode) {
    super();
    this.objectStoreNames = nameList(names);
    this.mode = mode;
  }

  /** Queues a step; a request that is given again (a cursor's) is answered once more. */
  ask(source: unknown, run: () => unknown, request = new IDBRequest()): IDBRequest {
    if (this.isDone || this.aborting || this.#committing) {
      throw new DOMException("the transaction has finished", "TransactionInactiveError");
    }
    request.readyState = "pending";
    request.source = source;
    request.transaction = this;
    this.steps.push({ request, run });
    return request;
  }

  commit(): void {
    this.#committing = true;
  }

  abort(): void {
    if (this.isDone) throw new DOMException("the transaction has finished", "InvalidStateError");
    this.aborting = true;
  }
}

/**
 * Runs the transactions of one file, one after another. The loop gets its turn back after every round of steps, so that
 * a thousand decryptions never hold it up.
 */
export class TransactionLine {
  readonly #database: Database;
  readonly #waiting: (() => void)[] = [];
  #isRunning = false;
  /** Whether the transactions are parts of a greater one. */
  #isTogether = false;
  /**
   * Something is not on the disk that whoever wrote it goes on from. What they write next would not fit what is there, and
   * is refused: they have to begin anew with that.
   */
  isBehind = false;
  #idle: (() => void)[] = [];

  constructor(database: Database) {
    this.#database = database;
  }

  add(transaction: IDBTransaction): void {
    this.#add(() => this.#run(transaction));
  }

  #add(job: () => void): void {
    this.#waiting.push(job);
    if (this.#isRunning) return;
    this.#isRunning = true;
    setImmediate(() => this.#next());
  }

  /**
   * Keeps all that is written while `work` runs, or nothing of it where that fails or the process ends meanwhile. Until it
   * completes, nothing of that is on the disk, whatever the transactions tell.
   */
  async together<Result>(work: () => Promise<Result>): Promise<Result> {
    await this.#between(() => {
      this.#database.run("BEGIN IMMEDIATE");
      this.#isTogether = true;
    });
    try {
      const result = await work();
      await this.#between(() => {
        // Whoever wrote it may have made nothing of a failure.
        this.#refuseBehind();
        this.#isTogether = false;
        this.#database.run("COMMIT");
      });
      return result;
    } catch (error) {
      await this.#between(() => {
        this.#isTogether = false;
        this.isBehind = true;
        this.#rollBack();
      });
      throw error;
    }
  }

  /** Runs a step when no transaction does. */
  #between(step: () => void): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#add(() => {
        try {
          step();
          resolve();
        } catch (error) {
          reject(error);
        }
        this.#next();
      });
    });
  }

  /** Completes when nothing runs or waits any more. */
  settled(): Promise<void> {
    return this.#isRunning ? new Promise((resolve) => this.#idle.push(resolve)) : Promise.resolve();
  }

  #next(): void {
    const job = this.#waiting.shift();
    if (job) {
      job();
      return;
    }
    this.#isRunning = false;
    for (const tell of this.#idle.splice(0)) tell();
  }

  #run(transaction: IDBTransaction): void {
    try {
      if (transaction.mode !== "readonly") this.#refuseBehind();
      this.#database.run(
        this.#isTogether ? "SAVEPOINT part" : transaction.mode === "readonly" ? "BEGIN" : "BEGIN IMMEDIATE",
      );
    } catch (error) {
      this.#end(transaction, error as Error);
      return;
    }
    this.#round(transaction);
  }

  /** Runs the queued steps and lets those who asked react, who may queue more. */
  #round(transaction: IDBTransaction): void {
    let failure: Error | null = null;
    while (!transaction.aborting) {
      const step = transaction.steps.shift();
      if (!step) break;
      try {
        step.request.succeed(step.run());
      } catch (error) {
        if (step.request.fail(error as Error)) continue;
        failure = error as Error;
        transaction.aborting = true;
        break;
      }
      step.request.fire("success");
    }
    setImmediate(() => {
      if (transaction.steps.length > 0 && !transaction.aborting) this.#round(transaction);
      else this.#finish(transaction, failure);
    });
  }

  #finish(transaction: IDBTransaction, failure: Error | null): void {
    if (transaction.aborting) {
      this.#rollBack();
      this.#end(transaction, failure);
      return;
    }
    try {
      this.#database.run(this.#isTogether ? "RELEASE part" : "COMMIT");
    } catch (error) {
      log.error("a transaction could not be written", { error });
      this.#rollBack();
      this.#end(transaction, error as Error);
      return;
    }
    transaction.isDone = true;
    transaction.fire("complete");
    this.#next();
  }

  #end(transaction: IDBTransaction, failure: Error | null): void {
    transaction.isDone = true;
    transaction.error = failure;
    for (const { request } of transaction.steps.splice(0)) {
      request.fail(new DOMException("the transaction was aborted", "AbortError"));
    }
    if (failure) transaction.fire("error");
    transaction.fire("abort");
    this.#next();
  }

  #refuseBehind(): void {
    if (this.isBehind) throw new Error("the disk refused what came before");
  }

  #rollBack(): void {
    // After a failure SQLite may have taken it back already.
    if (!this.#database.isInTransaction) return;
    this.#database.run(this.#isTogether ? "ROLLBACK TO part" : "ROLLBACK");
  }
}
