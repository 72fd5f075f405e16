/** How long the app waits from one look for a newer version to the next. */
export const CHECK_INTERVAL_MS = 2 * 60 * 60 * 1000;

/** Polls for newer versions while the reader wants updates by themselves. */
export class UpdateSchedule {
  readonly #look: () => Promise<void>;
  #automatic: boolean | undefined;
  #timer: NodeJS.Timeout | undefined;
  #lookedAtStart = false;
  #closed = false;

  constructor(look: () => Promise<void>) {
    this.#look = look;
  }

  /** The start's own look: the page's first report makes no other. */
  lookAtStart(): Promise<void> {
    this.#lookedAtStart = true;
    return this.#look();
  }

  /** Takes the reader's switch as the page tells it, again and again. */
  report(automatic: boolean): void {
    if (this.#closed || automatic === this.#automatic) return;
    const isFirst = this.#automatic === undefined;
    this.#automatic = automatic;
    clearInterval(this.#timer);
    if (!automatic) return;
    if (!(isFirst && this.#lookedAtStart)) void this.#look();
    this.#timer = setInterval(() => void this.#look(), CHECK_INTERVAL_MS);
  }

  close(): void {
    this.report(false);
    this.#closed = true;
  }
}
