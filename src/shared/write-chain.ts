/** A queue of asynchronous writes: they run one after another, in the order in which they were handed in. */
export class WriteChain {
  #tail: Promise<unknown> = Promise.resolve();

  /**
   * Starts `write` once every earlier one has ended, never within this call, and gives its own outcome.
   * A write that fails holds up none that follow.
   */
  run<Result>(write: () => Promise<Result>): Promise<Result> {
    const outcome = this.#tail.then(write);
    this.#tail = outcome.then(
      () => undefined,
      () => undefined,
    );
    return outcome;
  }

  /** Completes once every write has ended, those included that are handed in while it waits. */
  async settled(): Promise<void> {
    let waited: Promise<unknown>;
    do {
      waited = this.#tail;
      await waited;
    } while (waited !== this.#tail);
  }
}
