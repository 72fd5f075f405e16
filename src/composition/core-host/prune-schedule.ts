import { LOG_PREFIXES } from "../../shared/log.ts";
import type { PendingWork } from "./pending-work.ts";

/** The log rotation: has the old log files of every process deleted, at the start and at each local midnight. */
export class PruneSchedule {
  readonly #pruneLogs: (folder: string, prefix: string) => Promise<void>;
  readonly #logFolder: string;
  readonly #work: PendingWork;
  #timer: NodeJS.Timeout | undefined;

  constructor(pruneLogs: (folder: string, prefix: string) => Promise<void>, logFolder: string, work: PendingWork) {
    this.#pruneLogs = pruneLogs;
    this.#logFolder = logFolder;
    this.#work = work;
  }

  start(): void {
    for (const prefix of LOG_PREFIXES) {
      this.#work.start(`pruning the ${prefix} log files`, () => this.#pruneLogs(this.#logFolder, prefix));
    }
    this.#timer = setTimeout(() => this.start(), untilMidnight(new Date()));
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}

/** The milliseconds to the next local day, which begins 23 to 25 hours after this one did. */
function untilMidnight(now: Date): number {
  const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1);
  return midnight.getTime() - now.getTime();
}
