import { Logger } from "../../shared/log.ts";

const logger = new Logger("composition/core-host/pending-work");

/** Everything that the core host has started and not finished, so that its stop can wait for it. */
export class PendingWork {
  readonly #running = new Set<Promise<void>>();

  /** Starts the work at once. A failure is logged under `what` and goes no further. */
  start(what: string, work: () => Promise<unknown>): void {
    const running = (async () => {
      try {
        await work();
      } catch (error) {
        logger.error("work on the core failed", { what, error });
      }
    })();
    this.#running.add(running);
    void running.then(() => this.#running.delete(running));
  }

  /** Completes once nothing is under way, work that was started meanwhile included. */
  async settled(): Promise<void> {
    while (this.#running.size > 0) await Promise.all(this.#running);
  }
}
