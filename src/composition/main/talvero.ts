/*
 * Carries one run of the desktop app from its start to its exit. The constructor works out the
 * run's folders and log writers, and `start` hands `startUp` the steps that claim the data folder,
 * read the start settings, start the engine and the core host, and open the windows over both. The
 * steps pass their results on through private fields, so the settings must be applied before the
 * engine starts, and shell and host must stand before `#open` uses them. An orderly stop and a
 * failed end share the one promise in `#quitting`, which also tells the exit listeners whether an
 * end was expected.
 */
import { basename, join } from "node:path";
import { findEngine, snapFolderOf } from "../../desktop-shell/engine/find-engine.ts";
import { showFailure } from "../../desktop-shell/failure-window.ts";
import type { DesktopShell } from "../../desktop-shell/interface.ts";
import { pageFilesIn, pageFilesOf } from "../../desktop-shell/pages/page-files.ts";
import { PortRelay } from "../../desktop-shell/ports/port-relay.ts";
import { startChildProgram } from "../../desktop-shell/processes/child-program.ts";
import { claimFolder, type FolderHold } from "../../desktop-shell/processes/instance-lock.ts";
import { startDesktopShell } from "../../desktop-shell/start-shell.ts";
import { claimDataFolder } from "../../features/system-start/single-instance/single-instance.ts";
import { startsHidden } from "../../features/system-start/start-minimised/hidden-start.ts";
import { StartSettingsStore } from "../../features/system-start/start-settings/start-settings-store.ts";
import { PLAYER_EMBED_PATH, PLAYER_HOSTS, PLAYER_ORIGINS, PLAYER_REFERER } from "../../shared/bridge/player-origins.ts";
import { LOG_FOLDER, Logger, MAIN_LOG_PREFIX, RENDERER_LOG_PREFIX, startLog } from "../../shared/log.ts";
import { DailyFileWriter } from "../../shared/node/daily-file-writer.ts";
import type { AppWindows } from "./app-windows.ts";
import { CoreHostProcess } from "./core-host-process.ts";
import { CORE_ENDED, ENGINE_CRASHED, failureWords } from "./failure-words.ts";
import { FIRST_WINDOWS, type Opening } from "./first-windows.ts";
import { type RunRecord, runPlaceOf, type TestMode, testModeOf, updatesItself } from "./run-record.ts";
import { startUp } from "./start-up.ts";

const logger = new Logger("composition/main/talvero");

const QUIT_SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"] as const;
const CRASH_FOLDER = "crashes";
const ENGINE_FOLDER = "engine";

/**
 * One run of the app: its start and the one stop that ends it. The windows' engine takes longest to come up, so this
 * module imports only what must run before it; what else a run needs loads meanwhile, `app-windows.ts` above all.
 */
export class Talvero {
  readonly #run: RunRecord;
  readonly #testMode: TestMode | undefined;
  readonly #userData: string;
  readonly #secretService: string;
  readonly #logFolder: string;
  readonly #crashFolder: string;
  readonly #mainLog: DailyFileWriter;
  readonly #rendererLog: DailyFileWriter;
  /**
   * Shell and core host get this same relay, and the host's new ports are made by it too.
   */
  readonly #relay = new PortRelay();
  /**
   * Stays undefined when the claim fails, so an end that comes early has nothing to let go.
   */
  #folder: FolderHold | undefined;
  #hardwareAcceleration = true;
  #opening: Opening = "Shown";
  #host: CoreHostProcess | undefined;
  /**
   * Kept beside `#shell` because a run can fail while the engine is still coming up: `#endFailed`
   * waits for this promise to have a shell that it can close.
   */
  #startingShell: Promise<DesktopShell> | undefined;
  #shell: DesktopShell | undefined;
  #windows: AppWindows | undefined;
  /**
   * Set once and never cleared. Besides joining callers, it serves as the flag for "this run is
   * ending".
   */
  #quitting: Promise<void> | undefined;

  constructor(run: RunRecord) {
    this.#run = run;
    this.#testMode = testModeOf(run.environment);
    const { userData, secretService } = runPlaceOf(run, this.#testMode);
    this.#userData = userData;
    this.#secretService = secretService;
    // Node's `os.tmpdir()` reads this variable on POSIX systems, so a test run's temporary files
    // land in its own data folder.
    if (this.#testMode !== undefined) process.env.TMPDIR = userData;
    this.#logFolder = join(userData, LOG_FOLDER);
    this.#crashFolder = join(userData, CRASH_FOLDER);
    this.#mainLog = new DailyFileWriter(this.#logFolder, MAIN_LOG_PREFIX);
    this.#rendererLog = new DailyFileWriter(this.#logFolder, RENDERER_LOG_PREFIX);
  }

  async start(): Promise<void> {
    logger.info("the app starts", { version: this.#run.version, testMode: this.#testMode !== undefined });
    await startUp<StartSettingsStore>({
      claimDataFolder: async () => {
        // No windows exist yet at the claim. The function looks them up when it is called, and
        // gives undefined until `#open` has made them.
        this.#folder = await claimDataFolder(claimFolder, this.#userData, () => this.#windows?.front);
        return this.#folder !== undefined;
      },
      endSecondStart: () => {
        logger.info("another Talvero runs on this data folder, this start ends", { userData: this.#userData });
        // Goes past `quit`, as this start has neither host nor windows to stop.
        return this.#exitAfterLog(0);
      },
      followQuits: () => {
        // A listener replaces Node's default of ending the process at once, which would skip the
        // ordered stop. A second signal joins the stop that already runs.
        for (const signal of QUIT_SIGNALS) process.on(signal, () => void this.quit());
        // With this listener a rejection that nobody handled is logged and the run goes on, where
        // Node would otherwise end the process.
        process.on("unhandledRejection", (error) => logger.error("a failure reached nobody", { error }));
        // Node keeps the process alive once this listener exists, so the listener has to end the
        // run itself.
        process.on("uncaughtException", (error) => {
          logger.error("the main process failed", { error });
          void this.#fail("Talvero has to end", error);
        });
      },
      loadStartSettings: () => StartSettingsStore.load(this.#userData),
      applyBeforeReady: (settings) => {
        const { platform, packed, args } = this.#run;
        this.#hardwareAcceleration = settings.current().hardwareAcceleration;
        const hidden = startsHidden(platform, packed, args, settings.current());
        // An installed copy looks for a newer version behind a window of its own.
        const looksFirst = this.#testMode === undefined && updatesItself(this.#run);
        // Hidden wins over the search for a new version: a hidden start of an installed copy gives
        // "Hidden", a visible one "ShownSoon", and a visible test run "Shown".
        this.#opening = hidden ? "Hidden" : looksFirst ? "ShownSoon" : "Shown";
      },
      whenReady: () => this.#startProcesses(),
      open: (settings) => this.#open(settings),
      failStart: (error) => this.#failStart(error),
    });
  }

  #failStart(error: unknown): Promise<void> {
    // Once the run is ending, a start that breaks off is a consequence of that and no error of its
    // own. `#fail` then only joins the end under way.
    if (this.#quitting === undefined) logger.error("the app could not start", { error });
    return this.#fail("Talvero can't start", error);
  }

  /** Stops everything in order and ends the app; every call joins the one run. */
  quit(exitCode = 0): Promise<void> {
    // The first call decides the exit code: after `quit(1)`, a later `quit(0)` gets the same
    // promise, and the process ends with 1.
    this.#quitting ??= this.#stop(exitCode);
    return this.#quitting;
  }

  /** Ends a run that can't go on, and tells the reader why in a window of its own. */
  #fail(title: string, error: unknown): Promise<void> {
    // Shares its field with `quit`, so a failure during an orderly stop opens no window, and a
    // quit during a failed end waits for that end.
    this.#quitting ??= this.#endFailed(title, error);
    return this.#quitting;
  }

  /**
   * Lets go of everything while the failure window is already up, so the reader doesn't wait for
   * the processes to end before learning the reason.
   */
  async #endFailed(title: string, error: unknown): Promise<void> {
    const text = failureWords(error, this.#userData, this.#logFolder);
    // Comes before anything is awaited, so a terminal has the words even if no window can be
    // shown.
    process.stderr.write(`${title}\n${text}\n`);
    // `quit` would only join this end, which waits for the failure window. A further signal
    // therefore has to exit by itself.
    for (const signal of QUIT_SIGNALS) process.on(signal, () => process.exit(1));
    this.#windows?.beginEnd();
    const letGo = async (): Promise<void> => {
      // An engine still on its way up is awaited so that it can be closed; one that failed to
      // start counts as no shell.
      const shell = await this.#startingShell?.catch(() => undefined);
      await this.#host?.stop();
      // A version that waits may be the one that mends this.
      await this.#windows?.end().catch((error) => logger.error("the windows could not be ended", { error }));
      // The engine closes after host and windows, and the hold on the folder goes last: let go
      // earlier, another start could claim the folder while this run still works in it.
      await shell?.close();
      this.#folder?.letGo();
    };
    // The process exits only when both are done: everything is let go and `showFailure` has
    // completed.
    await Promise.all([letGo(), showFailure({ title, text }, () => findEngine(this.#run.environment))]);
    await this.#exitAfterLog(1);
  }

  /** Starts the engine, whose window the reader waits for, and the core host beside it. */
  async #startProcesses(): Promise<void> {
    const { appFolder, environment, packed } = this.#run;
    // A packed app ignores the variable and takes its pages from its own folder.
    const server = packed ? undefined : environment.TALVERO_PAGE_SERVER;
    const program = findEngine(environment);
    const snapFolder = snapFolderOf(program);
    // An engine from a snap keeps its profile in the snap's folder, under the data folder's last
    // name. With the data folder "/data/talvero" and the snap folder "/snap-home", the profile is
    // "/snap-home/talvero/engine"; without a snap it is "/data/talvero/engine".
    const engineHome = snapFolder === undefined ? this.#userData : join(snapFolder, basename(this.#userData));
    // Not awaited here, so that the core host starts while the engine comes up.
    this.#startingShell = startDesktopShell({
      program,
      profile: join(engineHome, ENGINE_FOLDER),
      crashFolder: this.#crashFolder,
      scriptFolder: join(appFolder, "bridge"),
      firstWindow: FIRST_WINDOWS[this.#opening],
      files: server ? pageFilesOf(server) : pageFilesIn(join(appFolder, "renderer")),
      relay: this.#relay,
      players: { origins: PLAYER_ORIGINS, embedPath: PLAYER_EMBED_PATH, referer: PLAYER_REFERER },
      playerHosts: PLAYER_HOSTS,
      hardwareAcceleration: this.#hardwareAcceleration,
      spelling: this.#testMode === undefined,
      testPort: this.#testMode !== undefined,
    });
    this.#host = this.#startCoreHost();
    // The log has kept its first lines until now, as their file is work for the disk.
    startLog(this.#mainLog.sink());
    // The import uses the wait to load the windows' module, which `#open` then gets from the
    // module cache. Only the shell is taken from the pair.
    [this.#shell] = await Promise.all([this.#startingShell, import("./app-windows.ts")]);
    this.#shell.onEngineLost((crashed) => {
      // A desktop that ends tells the engine so too.
      if (this.#quitting !== undefined) return;
      logger.error("the windows' engine ended on its own", { crashed });
      // A crash is explained in a window. An engine that ended without one takes the app along
      // quietly, with exit code 1.
      void (crashed ? this.#fail("Talvero has to end", ENGINE_CRASHED) : this.quit(1));
    });
  }

  #startCoreHost(): CoreHostProcess {
    const { appFolder } = this.#run;
    const child = startChildProgram(join(appFolder, "main", "core-host.js"), this.#relay);
    const host = new CoreHostProcess(child, () => this.#relay.newPorts(), {
      root: this.#userData,
      logFolder: this.#logFolder,
      coreFolder: join(appFolder, "matrix-core"),
      secretService: this.#secretService,
      testMode: this.#testMode !== undefined,
    });
    host.onExit((code) => {
      // `quit` and `#endFailed` stop the host themselves, and its exit is then expected.
      if (this.#quitting !== undefined) return;
      logger.error("the core host ended on its own", { code });
      void this.#fail("Talvero has to end", CORE_ENDED);
    });
    return host;
  }

  /** Opens the windows while their engine comes up, and completes with that. */
  async #open(settings: StartSettingsStore): Promise<void> {
    const { AppWindows } = await import("./app-windows.ts");
    // A quit that came while the engine started ends it without a window.
    if (this.#quitting !== undefined) return;
    const shell = this.#shell;
    const host = this.#host;
    // Guards the order of the steps: `#startProcesses` must have completed before this one.
    if (shell === undefined || host === undefined) throw new Error("the app opens only once its processes run");
    this.#windows = new AppWindows({
      run: this.#run,
      isTest: this.#testMode !== undefined,
      opening: this.#opening,
      logFolder: this.#logFolder,
      crashFolder: this.#crashFolder,
      rendererLog: this.#rendererLog,
      settings,
      shell,
      host,
      isQuitting: () => this.#quitting !== undefined,
      quit: (exitCode) => this.quit(exitCode),
      failStart: (error) => this.#failStart(error),
    });
    logger.info("the windows' engine runs", { engine: await shell.engine });
  }

  /**
   * Marks folder and windows as ending before the first wait, then stops the host, ends the
   * windows and closes the engine. A step that throws skips the rest, and the process exits with 1
   * whatever code was asked for.
   */
  async #stop(exitCode: number): Promise<void> {
    try {
      this.#folder?.beginEnd();
      this.#windows?.beginEnd();
      await this.#host?.stop();
      await this.#windows?.end();
      logger.info("the app quits");
      // What was logged so far is on disk before the engine closes; `#exitAfterLog` flushes again
      // for the lines since.
      await this.#flushLogs();
      await this.#shell?.close();
      await this.#exitAfterLog(exitCode);
    } catch (error) {
      logger.error("the app could not stop the core host", { error });
      await this.#exitAfterLog(1);
    }
  }

  async #flushLogs(): Promise<void> {
    // A run can end before `#startProcesses` gave the log its file, as a second start does.
    // Without this the lines kept until then would be lost.
    startLog(this.#mainLog.sink());
    await Promise.all([this.#mainLog.flush(), this.#rendererLog.flush()]);
  }

  /** Ends the process at once, but for the last lines of its logs. What it started ends with it. */
  async #exitAfterLog(code: number): Promise<void> {
    // `process.exit` doesn't wait for writes under way, so the flush has to complete first.
    await this.#flushLogs();
    process.exit(code);
  }
}
