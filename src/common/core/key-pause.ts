/** How long the keys rest before a search runs, in milliseconds. */
export const KEY_PAUSE_MS = 300;

/** Debounces a search: it runs once the reader has stopped typing. */
export class KeyPause {
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** Runs it after the pause, in place of what waited before. */
  restart(run: () => void): void {
    this.stop();
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      run();
    }, KEY_PAUSE_MS);
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}
