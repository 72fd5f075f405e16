import type { Stop } from "./interface.ts";

/** The listeners of one event, told in the order they were added; one that is added meanwhile waits for the next. */
export class Listeners<Told extends readonly unknown[]> {
  readonly #listeners = new Set<{ readonly listener: (...told: Told) => void }>();

  add(listener: (...told: Told) => void): Stop {
    const entry = { listener };
    this.#listeners.add(entry);
    return () => this.#listeners.delete(entry);
  }

  tell(...told: Told): void {
    for (const { listener } of [...this.#listeners]) listener(...told);
  }
}
