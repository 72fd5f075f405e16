/**
 * A small event emitter: the listeners of one event, told in the order they were added; one that is added meanwhile waits
 * for the next.
 */
export class Listeners<Told extends readonly unknown[]> {
  readonly #listeners = new Set<{ readonly listener: (...told: Told) => void }>();

  /** Gives what takes the listener off. One that is added twice is told twice. */
  add(listener: (...told: Told) => void): () => void {
    const entry = { listener };
    this.#listeners.add(entry);
    return () => void this.#listeners.delete(entry);
  }

  get isEmpty(): boolean {
    return this.#listeners.size === 0;
  }

  tell(...told: Told): void {
    for (const { listener } of [...this.#listeners]) listener(...told);
  }

  /** Tells them so that none goes without because of another one's failure, of which `onFailure` hears. */
  tellEach(onFailure: (error: unknown) => void, ...told: Told): void {
    for (const { listener } of [...this.#listeners]) {
      try {
        listener(...told);
      } catch (error) {
        onFailure(error);
      }
    }
  }
}
