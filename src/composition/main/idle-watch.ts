const IDLE_READ_EVERY_MS = 30_000;
const IDLE_AFTER_S = 600;

/** Runs an operation every so many milliseconds, the first time after one of them; answers what stops it. */
type Repeat = (operation: () => void, everyMs: number) => () => void;

/** Tells each time that the reader has left the computer alone for long, or has come back to it. */
export class IdleWatch {
  readonly #idleSeconds: () => Promise<number>;
  readonly #send: (idle: boolean) => void;
  #stop: (() => void) | undefined;
  #idle = false;

  constructor(idleSeconds: () => Promise<number>, repeatEvery: Repeat, send: (idle: boolean) => void) {
    this.#idleSeconds = idleSeconds;
    this.#send = send;
    this.#stop = repeatEvery(() => void this.read(), IDLE_READ_EVERY_MS);
  }

  async read(): Promise<void> {
    // A desktop that doesn't tell counts as one that the reader is at.
    const idle = (await this.#idleSeconds().catch(() => 0)) >= IDLE_AFTER_S;
    if (idle === this.#idle || this.#stop === undefined) return;
    this.#idle = idle;
    this.#send(idle);
  }

  close(): void {
    this.#stop?.();
    this.#stop = undefined;
  }
}
