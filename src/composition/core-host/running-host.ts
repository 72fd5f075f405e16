/*
 * Opens the Matrix core, connects the parts that serve the page and the main process, and later
 * closes them in a fixed order. The start gives back a host only when the core is open and its
 * first settings are read; until then a failure leaves nothing but the pruning to stop. Messages
 * are then passed on to the part that handles them. The stop runs from the page inwards: port,
 * session, app.
 */
import type { ChildPort } from "../../desktop-shell/child/child-port.ts";
import type { CoreApp, CoreModule } from "../../matrix-core/interface.ts";
import type { CoreHostStart, FromCoreHost, ToCoreHost } from "../../shared/core-host-messages.ts";
import { Logger } from "../../shared/log.ts";
import { readStartLook } from "../../shared/look/start-look.ts";
import { SessionHolder } from "./account/session-holder.ts";
import { PortDispatcher } from "./dispatcher.ts";
import { PendingWork } from "./pending-work.ts";
import { PruneSchedule } from "./prune-schedule.ts";
import { AlertActions } from "./rooms/alert-actions.ts";

const logger = new Logger("composition/core-host/running-host");

/** The first page has drawn the rooms and messages that the stores hold so long after it has loaded. */
const DRAWS_WITHIN_MS = 400;
/** A page that hasn't loaded by then isn't waited for. */
const LOADS_WITHIN_MS = 5000;

interface Parts {
  readonly app: CoreApp;
  readonly account: SessionHolder;
  readonly dispatcher: PortDispatcher;
  readonly alerts: AlertActions;
  readonly pruning: PruneSchedule;
  readonly toMain: (message: FromCoreHost) => void;
  /**
   * Resolved by whichever comes first: the first page's drawing time, the loading limit or the
   * stop. Resolving it again does nothing.
   */
  readonly isShown: PromiseWithResolvers<void>;
}

/** The core host while the Matrix core is open. */
export class RunningHost {
  readonly #parts: Parts;
  #stopping: Promise<void> | undefined;

  private constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** Opens the Matrix core, serves the first page's port and restores the stored session in the background. */
  static async start(
    module: CoreModule,
    { root, logFolder, secretService, testMode }: CoreHostStart,
    port: ChildPort,
    toMain: (message: FromCoreHost) => void,
  ): Promise<RunningHost> {
    // Checked first, so that a refused module has neither deleted log files nor opened a store.
    if (module.testSecrets() && !testMode) {
      throw new Error(
        "the core module keeps its secrets in files, as only the test build does, and the app is not in its test mode; the core is not opened",
      );
    }
    const work = new PendingWork();
    const pruning = new PruneSchedule((folder, prefix) => module.pruneLogs(folder, prefix), logFolder, work);
    // Runs before the core opens, so old log files go even if the opening then fails.
    pruning.start();
    try {
      const app = await module.open(root, logFolder, secretService);
      // Both reads come before the port is attached, so a core that can't read its settings never
      // serves a page.
      const autoUpdates = await app.setting("autoUpdates");
      const startLook = await readStartLook(app);
      const account = new SessionHolder(app, work, toMain);
      const isShown = Promise.withResolvers<void>();
      const dispatcher = new PortDispatcher(account, app, work);
      dispatcher.attach(port);
      // Not awaited: the page is served while the restore still waits for isShown.
      work.start("restoring the stored session", () => account.restore(isShown.promise));
      // A page first heard at 2000 ms releases the restore at 2400. One heard at 4800 would do so
      // at 5200, so the limit below comes first.
      void dispatcher.heard.then(() => setTimeout(isShown.resolve, DRAWS_WITHIN_MS));
      // With unref, this timer alone doesn't keep the process alive.
      setTimeout(isShown.resolve, LOADS_WITHIN_MS).unref();
      const { product, sdkCommit } = module.version();
      logger.info("the core is open", { product, sdkCommit, testMode });
      toMain({ type: "coreVersion", version: { product, sdkCommit }, autoUpdates, startLook });
      const alerts = new AlertActions(account, work, toMain);
      return new RunningHost({ app, account, dispatcher, alerts, pruning, toMain, isShown });
    } catch (error) {
      // The caller gets no host that it could stop, so the schedule has to end here.
      pruning.stop();
      throw error;
    }
  }

  /** Serves the port of a newly loaded page. */
  attach(port: ChildPort): void {
    this.#parts.dispatcher.attach(port);
  }

  saveFile(message: Extract<ToCoreHost, { type: "saveFile" }>): void {
    // The main process asked, so the answer goes there and not to the page.
    this.#parts.dispatcher.saveFile(message, this.#parts.toMain);
  }

  alertReply(message: Extract<ToCoreHost, { type: "alertReply" }>): void {
    this.#parts.alerts.reply(message);
  }

  alertRead(message: Extract<ToCoreHost, { type: "alertRead" }>): void {
    this.#parts.alerts.markRead(message);
  }

  browserFailed(url: string): void {
    this.#parts.account.browserFailed(url);
  }

  /** Stops once; every call completes with that one run. */
  stop(): Promise<void> {
    this.#stopping ??= this.#run();
    return this.#stopping;
  }

  async #run(): Promise<void> {
    const { app, account, dispatcher, pruning, toMain, isShown } = this.#parts;
    pruning.stop();
    // A restore that still waits for the first page goes on now, instead of waiting out its timer.
    isShown.resolve();
    await account.cancelSignIn();
    // This has to come before the dispatcher's stop, which closes the port that carries it.
    if (await account.closeWaitsForBackup()) dispatcher.tellClosing("BackingUpKeys");
    await dispatcher.stop();
    // The session closes after the dispatcher has stopped, so that the page's last writes still
    // find it open.
    await account.close();
    toMain({ type: "sessionClosed" });
    await app.close();
    logger.info("the core is closed");
  }
}
