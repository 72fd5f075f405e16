import { execFile } from "node:child_process";
import { readFile, stat, writeFile } from "node:fs/promises";
import { release } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { findEngine } from "../../desktop-shell/engine/find-engine.ts";
import { showFailure } from "../../desktop-shell/failure-window.ts";
import type { AppWindow, DesktopShell } from "../../desktop-shell/interface.ts";
import { pageFilesIn, pageFilesOf } from "../../desktop-shell/pages/page-files.ts";
import { PortRelay } from "../../desktop-shell/ports/port-relay.ts";
import { startChildProgram } from "../../desktop-shell/processes/child-program.ts";
import { claimFolder, type FolderHold } from "../../desktop-shell/processes/instance-lock.ts";
import { openWithSystem } from "../../desktop-shell/processes/open-with-system.ts";
import { startDesktopShell } from "../../desktop-shell/start-shell.ts";
import { pruneCrashDumps } from "../../features/diagnostics/crash-dumps.ts";
import { DiagnosticsService } from "../../features/diagnostics/diagnostics-service.ts";
import { watchProcessEnds } from "../../features/diagnostics/process-ends.ts";
import { readSystemFacts, type SystemSources } from "../../features/diagnostics/system-facts.ts";
import { type NotificationBroker, startAlerts } from "../../features/notifications/notification-broker.ts";
import { changeHardwareAcceleration } from "../../features/system-start/hardware-acceleration/change-hardware-acceleration.ts";
import { DETACHED_START_ON_DISK } from "../../features/system-start/hardware-acceleration/restart-talvero.ts";
import { LOGIN_ITEM_FILES_ON_DISK } from "../../features/system-start/login-item/linux-login-item.ts";
import { createLoginItem } from "../../features/system-start/login-item/login-item.ts";
import { StartSettingsService } from "../../features/system-start/page-link/start-settings-service.ts";
import { claimDataFolder } from "../../features/system-start/single-instance/single-instance.ts";
import { HiddenStart, startsHidden } from "../../features/system-start/start-minimised/hidden-start.ts";
import { StartSettingsStore } from "../../features/system-start/start-settings/start-settings-store.ts";
import { hasTray, SystemTray } from "../../features/system-start/tray/system-tray.ts";
import { bringToFront, followWindowClose } from "../../features/system-start/window-front.ts";
import { StartupWindow } from "../../features/updates/startup-window.ts";
import { UpdateSchedule } from "../../features/updates/update-schedule.ts";
import { Updater, updatePlaceOf } from "../../features/updates/updater.ts";
import { SHELL_CHANNELS } from "../../shared/bridge/channels.ts";
import type { PageState } from "../../shared/bridge/payloads.ts";
import { PLAYER_EMBED_PATH, PLAYER_HOSTS, PLAYER_ORIGINS, PLAYER_REFERER } from "../../shared/bridge/player-origins.ts";
import { reasonOf } from "../../shared/core-error.ts";
import { LOG_FOLDER, Logger, MAIN_LOG_PREFIX, RENDERER_LOG_PREFIX, startLog } from "../../shared/log.ts";
import { DailyFileWriter } from "../../shared/node/daily-file-writer.ts";
import { showBadge } from "./app-badge.ts";
import { openInBrowser } from "./browser-opener.ts";
import { CoreHostProcess } from "./core-host-process.ts";
import { CoreEndedError, failureWords } from "./failure-words.ts";
import { FileHandling } from "./file-handling.ts";
import { IdleWatch } from "./idle-watch.ts";
import { type InstalledCopy, installedCopyOf } from "./installed-copy.ts";
import { MAIN_WINDOW, openMainWindow } from "./main-window.ts";
import { openStartupWindow, STARTUP_WINDOW } from "./open-startup-window.ts";
import { loadPicture } from "./picture-loader.ts";
import { applicationDataFolder, type RunRecord, runPlaceOf, type TestMode, testModeOf } from "./run-record.ts";
import { startUp } from "./start-up.ts";
import { TextFileDialogs } from "./text-file-dialogs.ts";
import { TEST_MODE_THEME, themeSourceSetter } from "./theme-source.ts";
import { type WindowIcons, windowIconOf, windowIconsOf } from "./window-icons.ts";
import { type WindowZoom, windowZoomOf } from "./window-zoom.ts";

const logger = new Logger("composition/main/talvero");

const QUIT_SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"] as const;
const CRASH_FOLDER = "crashes";
const ENGINE_FOLDER = "engine";
const TRAY_PICTURE_SIZE = 32;

/** How long a start at login waits for the desktop's tray before it shows its window after all. */
const TRAY_COMES_MS = 20_000;

/** What runs from the engine's start on. */
interface Services {
  readonly shell: DesktopShell;
  readonly host: CoreHostProcess;
  readonly diagnostics: DiagnosticsService;
  readonly broker: NotificationBroker;
  readonly icons: WindowIcons;
  readonly zoom: WindowZoom;
  readonly chooseTheme: ReturnType<typeof themeSourceSetter>;
}

/** One run of the app: its start, its main window and the one stop that ends it. */
export class Talvero {
  readonly #run: RunRecord;
  readonly #testMode: TestMode | undefined;
  readonly #userData: string;
  readonly #secretService: string;
  readonly #logFolder: string;
  readonly #crashFolder: string;
  readonly #mainLog: DailyFileWriter;
  readonly #rendererLog: DailyFileWriter;
  readonly #relay = new PortRelay();
  readonly #installed: InstalledCopy | undefined;
  readonly #updater: Updater;
  readonly #schedule: UpdateSchedule;
  /** Completes with the page's first report of itself: it is drawn, and the core answers it. */
  readonly #pageReady = Promise.withResolvers<void>();
  #folder: FolderHold | undefined;
  #hardwareAcceleration = true;
  #startsHidden = false;
  #host: CoreHostProcess | undefined;
  #startingShell: Promise<DesktopShell> | undefined;
  #shell: DesktopShell | undefined;
  #services: Services | undefined;
  #window: AppWindow | undefined;
  #startup: StartupWindow | undefined;
  #startupWindow: AppWindow | undefined;
  #idle: IdleWatch | undefined;
  #tray: SystemTray | undefined;
  #quitting: Promise<void> | undefined;
  /** The stop is done: windows may close. */
  #mayQuit = false;

  constructor(run: RunRecord) {
    this.#run = run;
    this.#testMode = testModeOf(run.environment);
    const { userData, secretService } = runPlaceOf(run, this.#testMode);
    this.#userData = userData;
    this.#secretService = secretService;
    if (this.#testMode !== undefined) process.env.TMPDIR = userData;
    this.#logFolder = join(userData, LOG_FOLDER);
    this.#crashFolder = join(userData, CRASH_FOLDER);
    this.#mainLog = new DailyFileWriter(this.#logFolder, MAIN_LOG_PREFIX);
    this.#rendererLog = new DailyFileWriter(this.#logFolder, RENDERER_LOG_PREFIX);
    this.#installed = this.#testMode === undefined ? installedCopyOf(run) : undefined;
    const place = updatePlaceOf(run.platform, process.execPath);
    this.#updater = new Updater(this.#installed?.manager, run.version, place);
    this.#schedule = new UpdateSchedule(() => this.#updater.check());
  }

  async start(): Promise<void> {
    startLog(this.#mainLog.sink());
    logger.info("the app starts", { version: this.#run.version, testMode: this.#testMode !== undefined });
    await startUp<StartSettingsStore>({
      claimDataFolder: async () => {
        this.#folder = await claimDataFolder(claimFolder, this.#userData, () =>
          this.#startup?.isInFront ? this.#startupWindow : this.#window,
        );
        return this.#folder !== undefined;
      },
      endSecondStart: () => {
        logger.info("another Talvero runs on this data folder, this start ends", { userData: this.#userData });
        return this.#exitAfterLog(0);
      },
      followQuits: () => {
        for (const signal of QUIT_SIGNALS) process.on(signal, () => void this.quit());
        process.on("unhandledRejection", (error) => logger.error("a failure reached nobody", { error }));
        process.on("uncaughtException", (error) => {
          logger.error("the main process failed", { error });
          void this.quit(1);
        });
      },
      loadStartSettings: () => StartSettingsStore.load(this.#userData),
      applyBeforeReady: (settings) => {
        const { platform, packed, args } = this.#run;
        this.#hardwareAcceleration = settings.current().hardwareAcceleration;
        this.#startsHidden = startsHidden(platform, packed, args, settings.current());
      },
      whenReady: () => this.#startProcesses(),
      open: (settings) => this.#open(settings),
      failStart: (error) => {
        if (this.#quitting !== undefined) return this.#quitting;
        logger.error("the app could not start", { error });
        return this.#fail("Talvero can't start", error);
      },
    });
  }

  /** Stops everything in order and ends the app; every call joins the one run. */
  quit(exitCode = 0): Promise<void> {
    this.#quitting ??= this.#stop(exitCode);
    return this.#quitting;
  }

  /** Ends a run that can't go on, and tells the reader why in a window of its own. */
  #fail(title: string, error: unknown): Promise<void> {
    this.#quitting ??= this.#endFailed(title, error);
    return this.#quitting;
  }

  async #endFailed(title: string, error: unknown): Promise<void> {
    const text = failureWords(error, this.#userData, this.#logFolder);
    process.stderr.write(`${title}\n${text}\n`);
    for (const signal of QUIT_SIGNALS) process.on(signal, () => process.exit(1));
    const letGo = async (): Promise<void> => {
      const shell = await this.#startingShell?.catch(() => undefined);
      await Promise.all([this.#host?.stop(), shell?.close()]);
      this.#folder?.letGo();
    };
    await Promise.all([letGo(), showFailure({ title, text }, () => findEngine(this.#run.environment))]);
    await this.#exitAfterLog(1);
  }

  /** Starts the engine, whose window the reader waits for, and the core host beside it. */
  async #startProcesses(): Promise<void> {
    const { appFolder, environment, packed } = this.#run;
    const server = packed ? undefined : environment.TALVERO_PAGES;
    this.#startingShell = startDesktopShell({
      program: findEngine(environment),
      profile: join(this.#userData, ENGINE_FOLDER),
      crashFolder: this.#crashFolder,
      scriptFolder: join(appFolder, "bridge"),
      firstWindow: this.#startsHidden ? undefined : this.#hasStartupWindow ? STARTUP_WINDOW : MAIN_WINDOW,
      files: server ? pageFilesOf(server) : pageFilesIn(join(appFolder, "renderer")),
      relay: this.#relay,
      players: { origins: PLAYER_ORIGINS, embedPath: PLAYER_EMBED_PATH, referer: PLAYER_REFERER },
      playerHosts: PLAYER_HOSTS,
      hardwareAcceleration: this.#hardwareAcceleration,
      spelling: this.#testMode === undefined,
      testPort: this.#testMode !== undefined,
    });
    this.#host = this.#startCoreHost();
    this.#shell = await this.#startingShell;
  }

  /** An installed copy looks for a newer version behind a window of its own, unless it starts hidden. */
  get #hasStartupWindow(): boolean {
    return this.#updater.state().copy === "Installed" && !this.#startsHidden;
  }

  #startCoreHost(): CoreHostProcess {
    const { appFolder } = this.#run;
    const child = startChildProgram(join(appFolder, "main", "core-host.js"), this.#relay);
    const host = new CoreHostProcess(child, () => this.#relay.newPorts(), {
      root: this.#userData,
      logFolder: this.#logFolder,
      bindingFolder: join(appFolder, "native"),
      secretService: this.#secretService,
      testMode: this.#testMode !== undefined,
    });
    host.onExit((code) => {
      if (this.#quitting !== undefined) return;
      logger.error("the core host ended on its own", { code });
      void this.#fail("Talvero has to end", new CoreEndedError());
    });
    return host;
  }

  /** Sets all up that the windows need while their engine comes up, and completes with that. */
  async #open(settings: StartSettingsStore): Promise<void> {
    // A quit that came while the engine started ends it without a window.
    if (this.#quitting !== undefined) return;
    const shell = this.#shell;
    const host = this.#host;
    if (shell === undefined || host === undefined) throw new Error("the app opens only once its processes run");
    watchProcessEnds(shell);
    shell.onEngineLost(() => {
      logger.error("the windows' engine ended on its own");
      void this.quit(1);
    });
    // A reader who closes the start-up window still gets the main one.
    shell.onLastWindowClosed(() => this.#startup?.isInFront || void this.quit());

    const services = this.#startServices(shell, host);
    this.#services = services;
    if (this.#testMode !== undefined) services.chooseTheme("System");
    host.onCoreVersion(({ version, startLook }) => {
      services.diagnostics.coreOpened(version);
      services.chooseTheme(startLook.theme, startLook.colourTheme);
      services.icons.choose(startLook.appIcon);
      services.zoom.choose(startLook.zoom);
    });
    if (this.#hasStartupWindow) this.#openStartup(services, settings);
    else this.#openWorkspace(services, settings);
    this.#pageReady.promise
      .then(() => this.#installed?.copies.cameUp(this.#run.version))
      .catch((error) => logger.warn("older versions of Talvero could not be cleared away", { error }));
    logger.info("the windows' engine runs", { engine: await shell.engine });
  }

  /**
   * The start-up window is there with the engine, and gets the reader's look with the core. The main window's page
   * loads behind it, so that it can show as soon as the look for a newer version has ended.
   */
  #openStartup(services: Services, settings: StartSettingsStore): void {
    const { shell, host, icons } = services;
    const view = openStartupWindow(shell);
    icons.apply(view.window);
    this.#openWorkspace(services, settings);
    const updater = this.#updater;
    const startup = new StartupWindow({
      updater: {
        state: () => updater.state(),
        onChange: (listener) => updater.onChange(listener),
        check: () => this.#schedule.lookAtStart(),
        restart: (giveUp) => updater.restart(giveUp),
      },
      clock: {
        after: (milliseconds, operation) => {
          const timer = setTimeout(operation, milliseconds);
          return () => clearTimeout(timer);
        },
      },
      view,
      openMainWindow: (shown) => this.#showOnceReady(shown),
      quit: () => this.quit(),
    });
    this.#startup = startup;
    this.#startupWindow = view.window;
    host.onCoreVersion(({ autoUpdates, startLook }) => {
      view.draw(startLook);
      startup.start(autoUpdates);
    });
  }

  /** Shows the main window once its page is drawn; answers what shows it at once. */
  #showOnceReady(shown: () => void): () => void {
    let isShown = false;
    const showNow = (): void => {
      if (isShown || this.#quitting !== undefined) return;
      isShown = true;
      this.#window?.show();
      shown();
    };
    void this.#pageReady.promise.then(showNow);
    return showNow;
  }

  #startServices(shell: DesktopShell, host: CoreHostProcess): Services {
    const { platform, packed, resourcesFolder } = this.#run;
    const resources = windowIconOf(platform, packed, resourcesFolder) && resourcesFolder;
    const system = this.#testMode === undefined ? "system" : TEST_MODE_THEME;
    return {
      shell,
      host,
      diagnostics: this.#startDiagnostics(shell),
      broker: startAlerts(host, {
        show: (content, events) => shell.notify(content, events),
        clicked: (room) => {
          if (this.#window === undefined) return;
          bringToFront(this.#window);
          this.#window.page.tell(SHELL_CHANNELS.openRoom, room);
        },
        focused: () => this.#window?.focused ?? false,
        platform,
      }),
      icons: windowIconsOf(resources, loadPicture, () => shell.windows),
      zoom: windowZoomOf(() => this.#window),
      chooseTheme: themeSourceSetter((source) => shell.setThemeSource(source), system),
    };
  }

  #startDiagnostics(shell: DesktopShell): DiagnosticsService {
    const folder = this.#crashFolder;
    pruneCrashDumps(folder).then(
      (deleted) => deleted > 0 && logger.info("older crash dumps were deleted", { deleted }),
      (error) => logger.warn("the crash folder could not be pruned", { folder, error }),
    );
    return new DiagnosticsService({
      appVersion: this.#run.version,
      systemFacts: () => readSystemFacts(this.#run.platform, SYSTEM_SOURCES),
      logFolder: this.#logFolder,
      crashFolder: folder,
      clipboard: { write: (text) => shell.writeClipboard(text), read: () => shell.readClipboard() },
      openFolder: (path) => openWithSystem(path).then(() => "", reasonOf),
      now: Date.now,
    });
  }

  #openWorkspace(services: Services, settings: StartSettingsStore): void {
    const hidden = this.#startsHidden;
    const { shell, host, icons, zoom } = services;
    const openAddress = (url: string): Promise<boolean> => openInBrowser(url, openWithSystem);
    const restartToUpdate = async (): Promise<void> => {
      if (await this.#updater.restart()) await this.quit();
    };
    const window: AppWindow = openMainWindow(shell, {
      platform: this.#run.platform,
      rendererLog: this.#rendererLog,
      opening: hidden ? "Hidden" : this.#hasStartupWindow ? "ShownSoon" : "Shown",
      windowNeeded: (need) => hiddenStart.windowNeeded(need),
      portForPage: () => host.portForPage(),
      openInBrowser: openAddress,
      pageReported: (state) => this.#takePageState(services, state),
      diagnostics: services.diagnostics,
      updates: this.#updater,
      restartToUpdate: () => void restartToUpdate(),
      files: new FileHandling(
        (offered) => shell.chooseSavePath(window, offered, []),
        (source, path) => host.saveFile(source, path),
      ),
      themeFiles: new TextFileDialogs({
        chooseSavePath: (offered, filters) => shell.chooseSavePath(window, offered, filters),
        chooseFile: (filters) => shell.chooseFile(window, filters),
        write: (path, text) => writeFile(path, text, "utf8"),
        size: async (path) => (await stat(path)).size,
        read: (path) => readFile(path, "utf8"),
      }),
      startSettings: this.#startSettingsServiceOf(settings),
      themeChosen: (choice) => services.chooseTheme(choice),
      iconChosen: (choice) => icons.choose(choice),
      zoomChosen: (percent) => zoom.choose(percent),
    });
    const hiddenStart = new HiddenStart(window, hidden);
    this.#window = window;
    icons.apply(window);
    void zoom.apply(window);
    host.onOpenBrowser((url) => void openAddress(url));
    host.onSessionClosed(() => this.#quitting !== undefined && window.hide());
    followWindowClose(
      window,
      () => ({
        mayQuit: this.#mayQuit,
        quitting: this.#quitting !== undefined,
        tray: this.#tray?.isShown ?? false,
        minimiseToTray: settings.current().minimiseToTray,
      }),
      () => this.quit(),
    );
    this.#idle = new IdleWatch(
      () => shell.idleSeconds(),
      (operation, everyMs) => {
        const timer = setInterval(operation, everyMs);
        return () => clearInterval(timer);
      },
      (idle) => window.page.tell(SHELL_CHANNELS.idle, { idle }),
    );
    void this.#startTray(services, () => void restartToUpdate());
    if (hidden) setTimeout(() => this.#tray?.isShown || hiddenStart.trayMissing(), TRAY_COMES_MS).unref();
  }

  #takePageState({ broker, shell }: Services, state: PageState): void {
    broker.report(state);
    showBadge(this.#run.platform, state.unreadTotal, {
      setText: () => undefined,
      setCount: (count) => shell.setBadgeCount(count),
    });
    this.#updater.setAutomatic(state.autoUpdates);
    this.#schedule.report(state.autoUpdates);
    this.#pageReady.resolve();
  }

  async #startTray({ shell }: Services, restartToUpdate: () => void): Promise<void> {
    const { platform, packed, resourcesFolder } = this.#run;
    const file = windowIconOf(platform, packed, resourcesFolder);
    if (!hasTray(platform, packed) || file === undefined) return;
    try {
      const picture = await loadPicture(file, TRAY_PICTURE_SIZE);
      const icon = picture && (await shell.openTray(picture));
      if (icon === undefined) return;
      const actions = { restartToUpdate, quit: () => void this.quit() };
      this.#tray = new SystemTray(icon, () => this.#window, this.#updater, actions);
      if (this.#quitting !== undefined) this.#tray.close();
    } catch (error) {
      logger.warn("the tray icon could not be made", { file, error });
    }
  }

  #startSettingsServiceOf(settings: StartSettingsStore): StartSettingsService {
    const { platform, packed, appImage, program, args, environment } = this.#run;
    return new StartSettingsService({
      settings,
      installed: packed,
      loginItem: createLoginItem({
        platform,
        packed,
        appImage,
        autostartFolder: join(applicationDataFolder(platform, environment), "autostart"),
        files: LOGIN_ITEM_FILES_ON_DISK,
      }),
      changeHardwareAcceleration: (on) =>
        changeHardwareAcceleration(
          {
            settings,
            quit: () => this.quit(),
            program: appImage ? [appImage] : program,
            args,
            processId: process.pid,
            startDetached: DETACHED_START_ON_DISK,
          },
          on,
        ),
    });
  }

  async #stop(exitCode: number): Promise<void> {
    try {
      this.#folder?.beginEnd();
      this.#idle?.close();
      this.#startup?.close();
      this.#updater.beginEnd();
      await this.#host?.stop();
      this.#services?.broker.close();
      this.#schedule.close();
      this.#tray?.close();
      await this.#updater.installOnClose();
      logger.info("the app quits");
      await this.#flushLogs();
      this.#mayQuit = true;
      await this.#shell?.close();
      await this.#exitAfterLog(exitCode);
    } catch (error) {
      logger.error("the app could not stop the core host", { error });
      await this.#exitAfterLog(1);
    }
  }

  async #flushLogs(): Promise<void> {
    await Promise.all([this.#mainLog.flush(), this.#rendererLog.flush()]);
  }

  /** Ends the process at once, but for the last lines of its logs. What it started ends with it. */
  async #exitAfterLog(code: number): Promise<void> {
    await this.#flushLogs();
    process.exit(code);
  }
}

const SYSTEM_SOURCES: SystemSources = {
  kernelRelease: () => release(),
  readOsRelease: () => readFile("/etc/os-release", "utf8"),
  run: async (command, args) => (await promisify(execFile)(command, [...args])).stdout,
};
