/**
 * A mutex for each thing: works on one wait for one another, whoever asks for them. Works on different things run side by
 * side; one that fails holds up none that follow.
 */
export class Turns {
  readonly #last = new Map<string, Promise<unknown>>();

  run<Result>(thing: string, work: () => Promise<Result>): Promise<Result> {
    const outcome = (this.#last.get(thing) ?? Promise.resolve()).then(work);
    const ended = outcome
      .catch(() => undefined)
      .then(() => {
        if (this.#last.get(thing) === ended) this.#last.delete(thing);
      });
    this.#last.set(thing, ended);
    return outcome;
  }
}
