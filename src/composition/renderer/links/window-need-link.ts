import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { pageOf } from "../../../common/core/window-page.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import type { Account } from "../../../shared/core-port/account.ts";

/** Has the main process show a window that a start at login held back, when the reader must sign in. */
export class WindowNeedLink {
  readonly #stop: () => void;

  constructor(bridge: Pick<PageBridge, "needWindow">, account: ReadableStore<Account>) {
    let wasNeeded = false;
    const look = (): void => {
      const isNeeded = pageOf(account.snapshot(), undefined, false, undefined) === "SignIn";
      if (isNeeded && !wasNeeded) bridge.needWindow("SignIn");
      wasNeeded = isNeeded;
    };
    this.#stop = account.subscribe(look);
    look();
  }

  close(): void {
    this.#stop();
  }
}
