/*
 * Passes two facts about the reader on to the core: whether they idle, and whether the window is
 * hidden. Both are told as they change, but only while somebody is signed in. On a change from
 * signed out to signed in, `#followAccount` makes up for what happened in between. The two calls
 * to the core aren't awaited, and a failure of either ends in the log.
 */
import type { Core } from "../../../common/core/core.ts";
import { signedInUser } from "../../../common/core/signed-in-user.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("composition/renderer/links/presence-link");

/** Whether the window can be seen. */
interface WindowVisibility {
  isHidden(): boolean;
  onChange(listener: () => void): () => void;
}

export function visibilityOf(document: Document): WindowVisibility {
  return {
    isHidden: () => document.visibilityState === "hidden",
    onChange: (listener) => {
      document.addEventListener("visibilitychange", listener);
      return () => document.removeEventListener("visibilitychange", listener);
    },
  };
}

/** Tells the core when the reader idles or the window is hidden: others then see them away, and nobody is polled. */
export class PresenceLink {
  readonly #core: Core;
  readonly #visibility: WindowVisibility;
  readonly #stops: readonly (() => void)[];
  /**
   * Kept up to date while signed out as well, so that a later sign-in can tell it.
   */
  #isIdle = false;
  #isSignedIn: boolean;

  constructor(bridge: Pick<PageBridge, "onIdle">, core: Core, visibility: WindowVisibility) {
    this.#core = core;
    this.#visibility = visibility;
    this.#stops = [
      core.account.subscribe(() => this.#followAccount()),
      bridge.onIdle((idle) => {
        // Stored before the check. A reader who began to idle while signed out would otherwise
        // count as present after signing in.
        this.#isIdle = idle;
        if (this.#isSignedIn) this.#tellIdle();
      }),
      visibility.onChange(() => {
        if (this.#isSignedIn) this.#tellPaused();
      }),
    ];
    this.#isSignedIn = signedInUser(core.account.snapshot()) !== undefined;
  }

  close(): void {
    for (const stop of this.#stops) stop();
  }

  /** A new session begins with a reader who is there, at a window that shows. */
  #followAccount(): void {
    const isSignedIn = signedInUser(this.#core.account.snapshot()) !== undefined;
    if (isSignedIn && !this.#isSignedIn) {
      // Only what differs from a fresh session is told: an idle reader or a hidden window. Someone
      // present at a visible window causes no call.
      if (this.#isIdle) this.#tellIdle();
      if (this.#visibility.isHidden()) this.#tellPaused();
    }
    // Set after the comparison above, which needs the state before this change.
    this.#isSignedIn = isSignedIn;
  }

  #tellIdle(): void {
    const idle = this.#isIdle;
    this.#core
      .setIdle(idle)
      .catch((error) => logger.warn("the core could not be told whether the reader idles", { idle, error }));
  }

  #tellPaused(): void {
    const paused = this.#visibility.isHidden();
    this.#core
      .setPresencePaused(paused)
      .catch((error) => logger.warn("the core could not be told whether the window is hidden", { paused, error }));
  }
}
