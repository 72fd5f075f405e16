import { Logger } from "../../shared/log.ts";
import type { Questions } from "../session/homeserver.ts";

const log = new Logger("matrix-core/composer/typing-notice");

/** How long a notice stands by itself, and after what time one that is still true is said again. */
const STANDS_MS = 30_000;
const AGAIN_MS = 20_000;

/** Tells a room that the reader types. The page says it at every change; for the homeserver that is throttled. */
export class TypingNotice {
  readonly #homeserver: Questions;
  readonly #roomId: string;
  #since: number | undefined;

  constructor(homeserver: Questions, roomId: string) {
    this.#homeserver = homeserver;
    this.#roomId = roomId;
  }

  async set(on: boolean): Promise<void> {
    const now = performance.now();
    if (on ? this.#since !== undefined && now - this.#since < AGAIN_MS : this.#since === undefined) return;
    this.#since = on ? now : undefined;
    await this.#homeserver.typing(this.#roomId, on, STANDS_MS);
  }

  /** The reader sends what they typed. */
  end(): void {
    this.set(false).catch((error: unknown) => {
      log.debug("a typing notice could not be taken back", { roomId: this.#roomId, error });
    });
  }
}
