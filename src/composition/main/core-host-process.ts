import type { ChildProgram, PortEnd, PortPair, Stop } from "../../desktop-shell/interface.ts";
import type { FileSource } from "../../shared/bridge/payloads.ts";
import { CoreError, type Rejection } from "../../shared/core-error.ts";
import type { Alert, CoreHostStart, FromCoreHost, ToCoreHost } from "../../shared/core-host-messages.ts";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";

const logger = new Logger("composition/main/core-host-process");

const STOP_TIMEOUT_MS = 10_000;

/** What the core host tells once the Matrix core is open. */
type CoreReady = Omit<Extract<FromCoreHost, { type: "coreVersion" }>, "type">;

interface Waiting {
  readonly resolve: (value: boolean) => void;
  readonly reject: (error: CoreError) => void;
}

const hostGone = (): CoreError => new CoreError({ kind: "Failed", message: "the core host has stopped" });

/**
 * The main process's end of the core host: it starts it, hands out a core port for every load of the page, asks it for
 * file saves and for what the reader does on a notification, and stops it within a time limit.
 */
export class CoreHostProcess {
  readonly #child: ChildProgram;
  readonly #newPorts: () => PortPair;
  /** The page's end of the port that went with "start", until the first load takes it. */
  #firstPort: PortEnd | undefined;
  #standIn: string | undefined;
  #hasBegunPage = false;
  readonly #ready = Promise.withResolvers<CoreReady>();
  readonly #alerts = new Listeners<[Alert]>();
  readonly #addresses = new Listeners<[string]>();
  readonly #sessionClosed = new Listeners<[]>();
  readonly #exits = new Listeners<[number]>();
  readonly #waiting = new Map<number, Waiting>();
  readonly #exited = Promise.withResolvers<void>();
  #exitCode: number | undefined;
  #stopping: Promise<void> | undefined;
  #nextRequest = 1;

  constructor(child: ChildProgram, newPorts: () => PortPair, start: CoreHostStart) {
    this.#child = child;
    this.#newPorts = newPorts;
    child.onMessage((message) => this.#receive(message as FromCoreHost));
    child.onExit((code) => this.#takeExit(code));
    const { page, child: end } = newPorts();
    this.#firstPort = page;
    this.#post({ type: "start", ...start }, end);
  }

  /** The Matrix core is open. It may be before the windows' engine is, so whoever listens later is told too. */
  onCoreVersion(listener: (ready: CoreReady) => void): void {
    void this.#ready.promise.then(listener);
  }

  onAlert(listener: (alert: Alert) => void): Stop {
    return this.#alerts.add(listener);
  }

  /** An address is to be opened in the system's browser. */
  onOpenBrowser(listener: (url: string) => void): Stop {
    return this.#addresses.add(listener);
  }

  /** The reader's session is closed, by the stop or for good; the key backup is done by then. */
  onSessionClosed(listener: () => void): Stop {
    return this.#sessionClosed.add(listener);
  }

  onExit(listener: (code: number) => void): Stop {
    return this.#exits.add(listener);
  }

  /** What stands in for the page at this start; only the first page to ask gets it. */
  takeStandIn(): string | undefined {
    this.#hasBegunPage = true;
    const standIn = this.#standIn;
    this.#standIn = undefined;
    return standIn;
  }

  /** The core port for a newly loaded page. The core host serves it in place of the one before. */
  portForPage(): PortEnd {
    const first = this.#firstPort;
    this.#firstPort = undefined;
    if (first) return first;
    const { page, child } = this.#newPorts();
    this.#post({ type: "port" }, child);
    return page;
  }

  async saveFile(source: FileSource, path: string): Promise<void> {
    await this.#ask((id) => ({ type: "saveFile", id, source, path }));
  }

  async replyToAlert(roomId: string, eventId: string, markdown: string): Promise<void> {
    await this.#ask((id) => ({ type: "alertReply", id, roomId, eventId, markdown }));
  }

  /** Gives whether read markers were sent. */
  markAlertRead(roomId: string): Promise<boolean> {
    return this.#ask((id) => ({ type: "alertRead", id, roomId }));
  }

  /** The browser that the core host asked for could not be opened. */
  browserFailed(url: string): void {
    this.#post({ type: "browserFailed", url });
  }

  /** Stops once; every call completes with that one run. */
  stop(): Promise<void> {
    this.#stopping ??= this.#run();
    return this.#stopping;
  }

  #post(message: ToCoreHost, ...ports: PortEnd[]): void {
    this.#child.post(message, ports);
  }

  #receive(message: FromCoreHost): void {
    switch (message.type) {
      case "coreVersion": {
        const { version, autoUpdates, startLook } = message;
        this.#ready.resolve({ version, autoUpdates, startLook });
        break;
      }
      case "standIn":
        // Later it would come up when the page loads anew, and show what was left long ago.
        if (!this.#hasBegunPage) this.#standIn = message.standIn;
        break;
      case "alert":
        this.#alerts.tell(message.alert);
        break;
      case "openBrowser":
        this.#addresses.tell(message.url);
        break;
      case "sessionClosed":
        this.#sessionClosed.tell();
        break;
      case "fileSaved":
      case "alertReplied":
        this.#settle(message.id, true, message.error);
        break;
      case "alertMarkedRead":
        this.#settle(message.id, message.marked, message.error);
        break;
      case "stopped":
        logger.info("the core host has stopped");
        break;
    }
  }

  #ask(message: (id: number) => ToCoreHost): Promise<boolean> {
    if (this.#exitCode !== undefined || this.#stopping !== undefined) return Promise.reject(hostGone());
    const id = this.#nextRequest;
    this.#nextRequest += 1;
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject });
      this.#post(message(id));
    });
  }

  #settle(id: number, value: boolean, error: Rejection | undefined): void {
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) waiting?.reject(new CoreError(error));
    else waiting?.resolve(value);
  }

  #takeExit(code: number): void {
    this.#exitCode = code;
    this.#exited.resolve();
    const refused = [...this.#waiting.values()];
    this.#waiting.clear();
    for (const { reject } of refused) reject(hostGone());
    this.#exits.tell(code);
  }

  async #run(): Promise<void> {
    if (this.#exitCode !== undefined) return;
    this.#post({ type: "stop" });
    if (await within(STOP_TIMEOUT_MS, this.#exited.promise)) return;
    logger.warn("the core host did not exit in time after the stop and is ended", { timeoutMs: STOP_TIMEOUT_MS });
    this.#child.kill();
  }
}
