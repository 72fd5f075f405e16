import { cp } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { reasonOf } from "../../shared/core-error.ts";
import type { ProtocolLink, ProtocolRecord, ProtocolSession } from "./protocol-link.ts";

/** How long the extension may take to come up. */
const TRIES = 1000;
const STEP_MS = 5;

/**
 * Calls the engine's window functions in the worker of the shell's own extension, the only place that has them. It loads
 * when it is needed: most runs need none, and are spared its process.
 */
export class ExtensionLink {
  readonly #link: ProtocolLink;
  readonly #source: string;
  readonly #folder: string;
  #id: Promise<string> | undefined;
  #worker: Promise<ProtocolSession> | undefined;

  constructor(link: ProtocolLink, source: string, profile: string) {
    this.#link = link;
    this.#source = source;
    this.#folder = join(profile, "window-extension");
  }

  /** Loads the extension ahead of its first call. */
  load(): void {
    this.#ready().catch(() => undefined);
  }

  /**
   * Runs a function's text in the worker with the arguments, and gives what it answers. Fails when the engine takes no
   * extension, as an administrator may decide.
   */
  async call(functionText: string, ...args: readonly unknown[]): Promise<ProtocolRecord> {
    const worker = await this.#ready();
    const { result, exceptionDetails } = await worker.call("Runtime.evaluate", {
      expression: `(${functionText})(${args.map((arg) => JSON.stringify(arg)).join(",")})`,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails === undefined) return result.value;
    throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  }

  /** The worker's session; a worker that the engine has ended is found again once it has started it anew. */
  #ready(): Promise<ProtocolSession> {
    this.#worker ??= this.#attach();
    this.#worker.catch(() => {
      this.#worker = undefined;
    });
    return this.#worker;
  }

  async #attach(): Promise<ProtocolSession> {
    const { browser } = this.#link;
    this.#id ??= this.#load();
    const id = await this.#id;
    const isOurs = (target: ProtocolRecord): boolean =>
      target.type === "service_worker" && target.url.startsWith(`chrome-extension://${id}/`);
    for (let tries = 0; tries < TRIES; tries += 1) {
      const { targetInfos } = await browser.call("Target.getTargets");
      const target = targetInfos.find(isOurs);
      if (target !== undefined) {
        const { sessionId } = await browser.call("Target.attachToTarget", { targetId: target.targetId, flatten: true });
        const session = this.#link.session(sessionId);
        const stop = browser.on("Target.detachedFromTarget", (gone) => {
          if (gone.sessionId !== sessionId) return;
          stop();
          this.#worker = undefined;
        });
        await this.#waitForFunctions(session);
        return session;
      }
      await sleep(STEP_MS);
    }
    throw new Error("the engine didn't start the window extension");
  }

  /** From the engine's own profile: it may not reach the app's folder. */
  async #load(): Promise<string> {
    await cp(this.#source, this.#folder, { recursive: true });
    try {
      return (await this.#link.browser.call("Extensions.loadUnpacked", { path: this.#folder })).id;
    } catch (error) {
      throw new Error(`the browser that draws the windows doesn't take their extension: ${reasonOf(error)}`);
    }
  }

  async #waitForFunctions(session: ProtocolSession): Promise<void> {
    for (let tries = 0; tries < TRIES; tries += 1) {
      const expression = 'typeof chrome === "object" && !!chrome.windows';
      const { result } = await session.call("Runtime.evaluate", { expression, returnByValue: true });
      if (result.value === true) return;
      await sleep(STEP_MS);
    }
    throw new Error("the window extension has no window functions");
  }
}
