import { appendFile, mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { reasonOf } from "../core-error.ts";
import { formatLogLine, type LogSink, localDay } from "../log.ts";
import { WriteChain } from "../write-chain.ts";

/** What goes on failing for a day would fill the disk. */
const MOST_BYTES = 20_000_000;

/**
 * Appends lines to one log file a local day, in the order in which they were given. A line that can't be written is
 * reported on the standard error stream and lost; the next is tried again. A file that has grown too large loses its older
 * half.
 */
export class DailyFileWriter {
  readonly #folder: string;
  readonly #prefix: string;
  readonly #mostBytes: number;
  readonly #writes = new WriteChain();
  #last: { readonly file: string; readonly bytes: number } | undefined;

  constructor(folder: string, prefix: string, mostBytes = MOST_BYTES) {
    this.#folder = folder;
    this.#prefix = prefix;
    this.#mostBytes = mostBytes;
  }

  /** The file of the local day on which `time` falls. */
  fileOf(time: number): string {
    return join(this.#folder, `${this.#prefix}${localDay(time)}.log`);
  }

  /** Queues a line and returns at once. It goes to the day of its time, also when it is written after midnight. */
  append(line: string, time: number): void {
    const file = this.fileOf(time);
    void this.#writes.run(async () => {
      try {
        await mkdir(this.#folder, { recursive: true });
        await appendFile(file, `${line}\n`, { mode: 0o600 });
        const before = this.#last?.file === file ? this.#last.bytes + Buffer.byteLength(line) + 1 : undefined;
        const bytes = before ?? (await stat(file)).size;
        this.#last = { file, bytes: bytes > this.#mostBytes ? await this.#shorten(file) : bytes };
      } catch (error) {
        // Never fails, unlike a write of our own: the error stream may go to a file on the same full disk.
        console.error(`a log line could not be written to ${file}: ${reasonOf(error)}`);
      }
    });
  }

  async #shorten(file: string): Promise<number> {
    const newest = (await readFile(file)).subarray(-this.#mostBytes / 2);
    const lines = newest.subarray(newest.indexOf("\n") + 1);
    await writeFile(file, lines);
    return lines.length;
  }

  /** A log sink that writes each record into this writer's files. */
  sink(): LogSink {
    return (record) => this.append(formatLogLine(record), record.time);
  }

  /** Completes once every line given so far has been written or has failed. */
  flush(): Promise<void> {
    return this.#writes.run(async () => {});
  }
}
