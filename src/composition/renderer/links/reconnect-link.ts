import type { Core } from "../../../common/core/core.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("composition/renderer/links/reconnect-link");

/** What tells that the network is back, or that somebody is there who wants it to be. */
const SIGNS = ["online", "focus", "pointerdown", "keydown", "wheel"] as const;
const ASK_EVERY_MS = 3000;

/** While the homeserver is out of reach, has the core try again as soon as the reader comes back or does something. */
export class ReconnectLink {
  readonly #core: Core;
  readonly #target: EventTarget;
  #pause: ReturnType<typeof setTimeout> | undefined;
  #isWanted = false;

  constructor(core: Core, target: EventTarget) {
    this.#core = core;
    this.#target = target;
    for (const sign of SIGNS) target.addEventListener(sign, this.#take, { capture: true, passive: true });
  }

  close(): void {
    for (const sign of SIGNS) this.#target.removeEventListener(sign, this.#take, { capture: true });
    clearTimeout(this.#pause);
  }

  readonly #take = (): void => {
    const account = this.#core.account.snapshot();
    if (account.kind !== "SignedIn" || account.sync !== "Offline") return;
    this.#isWanted = this.#pause !== undefined;
    if (this.#isWanted) return;
    this.#pause = setTimeout(() => {
      this.#pause = undefined;
      if (this.#isWanted) this.#take();
    }, ASK_EVERY_MS);
    this.#core.reconnect().catch((error) => logger.warn("the core could not be asked to reconnect", { error }));
  };
}
