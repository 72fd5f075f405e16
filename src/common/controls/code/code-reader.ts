import { Logger } from "../../../shared/log.ts";
import type { ReadableStore } from "../../core/readable-store.ts";
import { ValueStore } from "../../core/value-store.ts";
import type { CodeToken } from "./code-tokens.ts";
import type { CodeText, CodeWorkerMessage } from "./code-worker.ts";

const logger = new Logger("common/controls/code/code-reader");

/** How long one block may take. There are texts for which a grammar needs hours. */
const BUDGET_MS = 1000;

/** So many blocks are remembered, for a room that is opened again to show its code in colour at once. */
const KEPT_BLOCKS = 200;

interface Reading {
  readonly code: CodeText;
  readonly done: (tokens: readonly CodeToken[]) => void;
}

/** Reads code in a thread of its own, one block at a time: only a thread can be stopped in the middle of a pattern. */
class CodeThread {
  /** The first one is being read, or will be once the worker has started. */
  readonly #readings: Reading[] = [];
  #worker: Worker | undefined;
  #limit: ReturnType<typeof setTimeout> | undefined;

  add(reading: Reading): void {
    this.#readings.push(reading);
    if (this.#worker === undefined) this.#start();
    else if (this.#readings.length === 1) this.#readNext(this.#worker);
  }

  /** The reader has gone on; a block that is being read already is read to its end. */
  withdraw(reading: Reading): void {
    const index = this.#readings.indexOf(reading);
    if (index > 0) this.#readings.splice(index, 1);
  }

  #start(): void {
    const worker = new Worker(new URL("./code-worker.ts", import.meta.url), { type: "module" });
    this.#worker = worker;
    worker.onmessage = ({ data }: MessageEvent<CodeWorkerMessage>) => {
      if (data !== "Started") this.#readings.shift()?.done(data);
      this.#readNext(worker);
    };
    worker.onerror = ({ message }) => logger.error("a block of code could not be read", { message });
  }

  #readNext(worker: Worker): void {
    clearTimeout(this.#limit);
    const [reading] = this.#readings;
    if (!reading) return;
    worker.postMessage(reading.code);
    this.#limit = setTimeout(() => {
      worker.terminate();
      this.#worker = undefined;
      this.#readings.shift()?.done([reading.code.text]);
      if (this.#readings.length > 0) this.#start();
    }, BUDGET_MS);
  }
}

const thread = new CodeThread();
const blocks = new Map<string, ReadableStore<readonly CodeToken[]>>();

/**
 * The tokens of a block of code. It is one plain text until it has been read, and stays so when its language is unknown
 * or the reading takes too long.
 */
export function codeTokens(text: string, language: string): ReadableStore<readonly CodeToken[]> {
  const name = `${language}\n${text}`;
  const tokens = blocks.get(name) ?? blockOf({ text, language });
  // Put in anew: the first one is then the one that was asked for longest ago.
  blocks.delete(name);
  blocks.set(name, tokens);
  const [oldest] = blocks.keys();
  if (oldest !== undefined && blocks.size > KEPT_BLOCKS) blocks.delete(oldest);
  return tokens;
}

/** The block is read once it is shown. */
function blockOf(code: CodeText): ReadableStore<readonly CodeToken[]> {
  let isRead = code.language.trim() === "";
  return new ValueStore<readonly CodeToken[]>([code.text], (receive) => {
    if (isRead) return undefined;
    const reading: Reading = {
      code,
      done(tokens) {
        isRead = true;
        receive(tokens);
      },
    };
    thread.add(reading);
    return () => thread.withdraw(reading);
  });
}
