/*
 * Builds the windows of one run and joins them to the core host, the updater, the tray and the
 * settings. The constructor starts the services first, then opens either the main window alone or
 * a small start-up window with the main one behind it. Two messages drive what follows: the core's
 * version, which brings the reader's look, and the page's reports, which feed notifications, badge
 * and updates. To quit, beginEnd comes first, then the core host stops, and end comes last,
 * because only end lets the windows close.
 */
import { execFile } from "node:child_process";
import { readFile, stat, writeFile } from "node:fs/promises";
import { release } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import type { AppWindow, DesktopShell } from "../../desktop-shell/interface.ts";
import { openWithSystem } from "../../desktop-shell/processes/open-with-system.ts";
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
import { HiddenStart } from "../../features/system-start/start-minimised/hidden-start.ts";
import type { StartSettingsStore } from "../../features/system-start/start-settings/start-settings-store.ts";
import { hasTray, SystemTray } from "../../features/system-start/tray/system-tray.ts";
import { bringToFront, followWindowClose } from "../../features/system-start/window-front.ts";
import { StartupWindow } from "../../features/updates/startup-window.ts";
import { UpdateSchedule } from "../../features/updates/update-schedule.ts";
import { Updater, updatePlaceOf } from "../../features/updates/updater.ts";
import { SHELL_CHANNELS } from "../../shared/bridge/channels.ts";
import type { PageState } from "../../shared/bridge/payloads.ts";
import { reasonOf } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import type { DailyFileWriter } from "../../shared/node/daily-file-writer.ts";
import { showBadge } from "./app-badge.ts";
import { openInBrowser } from "./browser-opener.ts";
import type { CoreHostProcess } from "./core-host-process.ts";
import { FileHandling } from "./file-handling.ts";
import type { Opening } from "./first-windows.ts";
import { IdleWatch } from "./idle-watch.ts";
import { type InstalledCopy, installedCopyOf } from "./installed-copy.ts";
import { openMainWindow } from "./main-window.ts";
import { openStartupWindow } from "./open-startup-window.ts";
import { loadPicture } from "./picture-loader.ts";
import { autostartFolder, type RunRecord } from "./run-record.ts";
import { TextFileDialogs } from "./text-file-dialogs.ts";
import { TEST_MODE_THEME, themeSourceSetter } from "./theme-source.ts";
import { iconFolderOf, TRAY_ICON_FILE, TRAY_ICON_SIZE, type WindowIcons, windowIconsOf } from "./window-icons.ts";
import { type WindowZoom, windowZoomOf } from "./window-zoom.ts";

const logger = new Logger("composition/main/app-windows");

/** How long a start at login waits for the desktop's tray before it shows its window after all. */
const TRAY_COMES_MS = 20_000;

/** The open room's messages are drawn by then, and all that the page loads ahead comes later. */
const SCRIPT_KEPT_AFTER_MS = 1000;

/** The run that the windows belong to. */
interface AppParts {
  readonly run: RunRecord;
  /**
   * A test run has no installed copy, so no older versions are cleared away, and its theme is set
   * without waiting for the core.
   */
  readonly isTest: boolean;
  /**
   * ShownSoon puts the start-up window in front, Hidden leaves the main window unshown until
   * something needs it, and any other value opens the main window directly.
   */
  readonly opening: Opening;
  readonly logFolder: string;
  readonly crashFolder: string;
  /** The page's daily log. */
  readonly rendererLog: DailyFileWriter;
  readonly settings: StartSettingsStore;
  readonly shell: DesktopShell;
  readonly host: CoreHostProcess;
  /**
   * A function, because the answer changes during the run and is asked for again at each use.
   */
  readonly isQuitting: () => boolean;
  readonly quit: (exitCode?: number) => Promise<void>;
  /** Ends a run whose windows can't be opened, and says why. */
  readonly failStart: (error: unknown) => Promise<void>;
}

/** What serves the windows. */
interface Services {
  readonly diagnostics: DiagnosticsService;
  readonly broker: NotificationBroker;
  readonly icons: WindowIcons;
  readonly zoom: WindowZoom;
  readonly chooseTheme: ReturnType<typeof themeSourceSetter>;
}

/** The windows of a run with all that serves them. They load while their engine comes up, and are set up before it is there. */
export class AppWindows {
  readonly #parts: AppParts;
  readonly #services: Services;
  readonly #installed: InstalledCopy | undefined;
  readonly #updater: Updater;
  readonly #schedule: UpdateSchedule;
  #keepsScript = false;
  /** Completes with the page's first report of itself: it is drawn, and the core answers it. */
  readonly #pageReady = Promise.withResolvers<void>();
  /**
   * Undefined until #openWorkspace has run. The services are made before that, so their callbacks
   * read this field when they are called and don't keep a window of their own.
   */
  #window: AppWindow | undefined;
  #startup: StartupWindow | undefined;
  #startupWindow: AppWindow | undefined;
  #idle: IdleWatch | undefined;
  /**
   * Comes late, once the picture is loaded and the desktop has given an icon, and stays undefined
   * where there is no tray. Readers take undefined as not shown.
   */
  #tray: SystemTray | undefined;
  /** The stop is done: windows may close. */
  #mayClose = false;

  constructor(parts: AppParts) {
    const { run, isTest, opening, shell, host, quit } = parts;
    this.#parts = parts;
    this.#installed = isTest ? undefined : installedCopyOf(run);
    this.#updater = new Updater(this.#installed?.manager, run.version, updatePlaceOf(run.platform, process.execPath));
    this.#schedule = new UpdateSchedule(() => this.#updater.check());
    watchProcessEnds(shell);
    // A reader who closes the start-up window still gets the main one.
    shell.onLastWindowClosed(() => this.#startup?.isInFront || void quit());

    // Has to come before any window, since #openWorkspace takes the services from the field while
    // it builds the main one.
    const services = this.#startServices();
    this.#services = services;
    if (isTest) services.chooseTheme("System");
    // The reader's look lies with the core, so theme, icon and zoom may arrive when windows are
    // open already. Icons and zoom get at the windows through the functions that #startServices
    // gave them.
    host.onCoreVersion(({ version, startLook }) => {
      services.diagnostics.coreOpened(version);
      services.chooseTheme(startLook.theme, startLook.colourTheme);
      services.icons.choose(startLook.appIcon);
      services.zoom.choose(startLook.zoom);
    });
    // Both ways open the main window, because #openStartup calls #openWorkspace itself.
    if (opening === "ShownSoon") this.#openStartup();
    else this.#openWorkspace();
    // Older versions go only after this one has drawn its page, which shows that it comes up. If
    // the clearing fails, the run goes on with a warning.
    this.#pageReady.promise
      .then(() => this.#installed?.copies.cameUp(run.version))
      .catch((error) => logger.warn("older versions of Talvero could not be cleared away", { error }));
  }

  /** The window that stands for the app. */
  get front(): AppWindow | undefined {
    // A start-up window can be closed while it still counts as being in front. The main window
    // stands for the app then.
    const isStartup = this.#startup?.isInFront && !this.#startupWindow?.destroyed;
    return isStartup ? this.#startupWindow : this.#window;
  }

  /** The app quits: nothing opens or restarts any more. */
  beginEnd(): void {
    // Stops only what could start something new. Broker, schedule and tray stay until end, while
    // the core host is still stopping.
    this.#idle?.close();
    this.#startup?.close();
    this.#updater.beginEnd();
  }

  /** The core host has stopped, and the windows may close. */
  async end(): Promise<void> {
    this.#services.broker.close();
    this.#schedule.close();
    this.#tray?.close();
    // Waited for before the windows may close, so that the app doesn't end in the middle of the
    // installation.
    await this.#updater.installOnClose();
    this.#mayClose = true;
  }

  /**
   * The start-up window is there with the engine, and gets the reader's look with the core. The main window's page
   * loads behind it, so that it can show as soon as the look for a newer version has ended.
   */
  #openStartup(): void {
    const { shell, host, quit, failStart } = this.#parts;
    const view = openStartupWindow(shell);
    // A close without a failure ends nothing here, since the main window still follows.
    view.window.onClosed((failure) => failure && void failStart(failure));
    this.#services.icons.apply(view.window);
    // The main window has to exist before the start-up window can ask for it: #showOnceReady reads
    // it when it is called and waits for nothing if it is missing.
    this.#openWorkspace();
    const updater = this.#updater;
    const startup = new StartupWindow({
      updater: {
        state: () => updater.state(),
        onChange: (listener) => updater.onChange(listener),
        check: () => this.#schedule.lookAtStart(),
        restart: (giveUp) => updater.restart(giveUp),
      },
      clock: {
        // Answers the function that cancels the timer, so the start-up window never handles a
        // timer itself.
        after: (milliseconds, operation) => {
          const timer = setTimeout(operation, milliseconds);
          return () => clearTimeout(timer);
        },
      },
      view,
      openMainWindow: (shown) => this.#showOnceReady(shown),
      quit,
    });
    this.#startup = startup;
    this.#startupWindow = view.window;
    // The start waits for this message because it says whether updates are automatic. The look is
    // drawn first, so that the steps which follow already appear in it.
    host.onCoreVersion(({ autoUpdates, startLook }) => {
      view.draw(startLook);
      startup.start(autoUpdates);
    });
  }

  /** Shows the main window once its page is drawn, or what stands in for it; answers what shows it at once. */
  #showOnceReady(shown: () => void): () => void {
    let isShown = false;
    const showNow = (): void => {
      if (isShown || this.#parts.isQuitting()) return;
      isShown = true;
      // The small window stands for the app until then: the engine may still have to open this one.
      void this.#window?.show().then(shown);
    };
    // A promise that is settled already still calls back, so this also works when the page was
    // drawn before anybody asked.
    void this.#pageReady.promise.then(showNow);
    void this.#window?.standsIn.then(showNow);
    return showNow;
  }

  #startServices(): Services {
    const { run, isTest, shell, host } = this.#parts;
    const { platform, packed, resourcesFolder } = run;
    const system = isTest ? TEST_MODE_THEME : "system";
    return {
      diagnostics: this.#startDiagnostics(),
      broker: startAlerts(host, {
        show: (content, events) => shell.notify(content, events),
        clicked: (room) => {
          // The broker is older than the window, so a click could find none.
          if (this.#window === undefined) return;
          bringToFront(this.#window);
          this.#window.page.tell(SHELL_CHANNELS.openRoom, room);
        },
        focused: () => this.#window?.focused ?? false,
        platform,
      }),
      icons: windowIconsOf(iconFolderOf(platform, packed, resourcesFolder), loadPicture, () => shell.windows),
      zoom: windowZoomOf(() => this.#window),
      chooseTheme: themeSourceSetter((source) => shell.setThemeSource(source), system),
    };
  }

  #startDiagnostics(): DiagnosticsService {
    const { run, shell, logFolder, crashFolder } = this.#parts;
    // Nobody waits for this: the start goes on beside it, and a folder that can't be pruned costs
    // only a warning.
    pruneCrashDumps(crashFolder).then(
      (deleted) => deleted > 0 && logger.info("older crash dumps were deleted", { deleted }),
      (error) => logger.warn("the crash folder could not be pruned", { folder: crashFolder, error }),
    );
    return new DiagnosticsService({
      appVersion: run.version,
      systemFacts: () => readSystemFacts(run.platform, SYSTEM_SOURCES),
      logFolder,
      crashFolder,
      clipboard: { write: (text) => shell.writeClipboard(text), read: () => shell.readClipboard() },
      // A failure becomes its reason as text, so the caller gets an answer and not a rejection.
      openFolder: (path) => openWithSystem(path).then(() => "", reasonOf),
      now: Date.now,
    });
  }

  #openWorkspace(): void {
    const { run, opening, rendererLog, settings, shell, host, isQuitting, quit, failStart } = this.#parts;
    const { diagnostics, broker, icons, zoom, chooseTheme } = this.#services;
    const hidden = opening === "Hidden";
    const openAddress = (url: string): Promise<boolean> => openInBrowser(url, openWithSystem);
    // Quits only if the updater agrees to restart. Otherwise the app simply goes on.
    const restartToUpdate = async (): Promise<void> => {
      if (await this.#updater.restart()) await quit();
    };
    const window: AppWindow = openMainWindow(shell, {
      platform: run.platform,
      rendererLog,
      opening,
      // The hidden start needs the window and is made after it, so this function works only once
      // openMainWindow has returned. A call during the opening would read the constant before it
      // is set and throw. The same holds for the callbacks that use the window.
      windowNeeded: (need) => hiddenStart.windowNeeded(need),
      portForPage: () => host.portForPage(),
      standIn: () => host.takeStandIn(),
      openInBrowser: openAddress,
      pageReported: (state) => this.#takePageState(state),
      diagnostics,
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
      startSettings: this.#startSettingsService(),
      themeChosen: (choice) => chooseTheme(choice),
      iconChosen: (choice) => icons.choose(choice),
      zoomChosen: (percent) => zoom.choose(percent),
    });
    const hiddenStart = new HiddenStart(window, hidden);
    this.#window = window;
    window.onClosed((failure) => failure && void failStart(failure));
    icons.apply(window);
    void zoom.apply(window);
    // The core asked for the browser, so it is told which address could not be opened.
    host.onOpenBrowser(async (url) => {
      if (!(await openAddress(url))) host.browserFailed(url);
    });
    host.onSessionClosed(() => {
      // Whoever signs out leaves none of their messages on the desktop.
      broker.close();
      // While the app quits, the window has to stay until end has run. Hiding it here takes it
      // from the reader's sight as soon as the session is closed.
      if (isQuitting()) window.hide();
    });
    // The state is a function because it counts at the moment of closing: the tray may come after
    // this call, and the setting can change at any time.
    followWindowClose(
      window,
      () => ({
        mayQuit: this.#mayClose,
        quitting: isQuitting(),
        tray: this.#tray?.isShown ?? false,
        minimiseToTray: settings.current().minimiseToTray,
      }),
      quit,
    );
    this.#idle = new IdleWatch(
      () => shell.idleSeconds(),
      (operation, everyMs) => {
        const timer = setInterval(operation, everyMs);
        return () => clearInterval(timer);
      },
      (idle) => {
        // The page hears of both changes, going idle and coming back, while the caches are emptied
        // only on going idle.
        window.page.tell(SHELL_CHANNELS.idle, { idle });
        if (idle) shell.emptyCaches();
      },
    );
    void this.#startTray(() => void restartToUpdate());
    // Only a hidden start needs this: without a tray icon nothing would show that the app runs.
    // After 20 seconds without one, the hidden start is told. The timer is unreferenced so that it
    // doesn't keep the process alive.
    if (hidden) setTimeout(() => this.#tray?.isShown || hiddenStart.trayMissing(), TRAY_COMES_MS).unref();
  }

  /**
   * Takes the first report and all later ones alike. Each brings the alerts, the badge and the
   * update settings up to date, while settling #pageReady has an effect only the first time.
   */
  #takePageState(state: PageState): void {
    const { run, shell } = this.#parts;
    this.#services.broker.report(state);
    showBadge(run.platform, state.unreadTotal, {
      setText: () => undefined,
      setCount: (count) => shell.setBadgeCount(count),
    });
    this.#updater.setAutomatic(state.autoUpdates);
    this.#schedule.report(state.autoUpdates);
    this.#pageReady.resolve();
    if (state.chosenRoomId !== undefined) this.#keepScript();
  }

  /** Most of the page's script has run once a room is open. Nobody should wait for this one. */
  #keepScript(): void {
    // Reports keep coming while a room is open, and one timer is enough.
    if (this.#keepsScript) return;
    this.#keepsScript = true;
    setTimeout(() => this.#window?.keepScript(), SCRIPT_KEPT_AFTER_MS);
  }

  async #startTray(restartToUpdate: () => void): Promise<void> {
    const { run, shell, isQuitting, quit } = this.#parts;
    const { platform, packed, resourcesFolder } = run;
    const folder = iconFolderOf(platform, packed, resourcesFolder);
    // Ends without a warning, since a platform without a tray or an icon folder is no failure.
    if (!hasTray(platform, packed) || folder === undefined) return;
    const file = join(folder, TRAY_ICON_FILE);
    try {
      const picture = await loadPicture(file, TRAY_ICON_SIZE);
      // A missing picture skips the call to the desktop and leaves the icon undefined, so the next
      // line covers both cases.
      const icon = picture && (await shell.openTray(picture));
      if (icon === undefined) return;
      const actions = { restartToUpdate, quit: () => void quit() };
      this.#tray = new SystemTray(icon, () => this.#window, this.#updater, actions);
      // The app may have begun to quit during the two waits above, and end may have found no tray
      // to close. Without this line the icon could outlast it.
      if (isQuitting()) this.#tray.close();
    } catch (error) {
      logger.warn("the tray icon could not be made", { file, error });
    }
  }

  #startSettingsService(): StartSettingsService {
    const { run, settings, quit } = this.#parts;
    const { platform, packed, appImage, program, args, environment } = run;
    return new StartSettingsService({
      settings,
      installed: packed,
      loginItem: createLoginItem({
        platform,
        packed,
        appImage,
        program,
        autostartFolder: autostartFolder(platform, environment),
        files: LOGIN_ITEM_FILES_ON_DISK,
      }),
      // An AppImage is started again by its image file, because the program inside it lies in a
      // mount that goes away when the app ends.
      changeHardwareAcceleration: (on) =>
        changeHardwareAcceleration(
          {
            settings,
            quit,
            program: appImage ? [appImage] : program,
            args,
            processId: process.pid,
            startDetached: DETACHED_START_ON_DISK,
          },
          on,
        ),
    });
  }
}

/**
 * Stands below the class that uses it, which works because it is read only when a run is built,
 * after the whole module has loaded.
 */
const SYSTEM_SOURCES: SystemSources = {
  kernelRelease: () => release(),
  readOsRelease: () => readFile("/etc/os-release", "utf8"),
  // Runs the command without a shell, so each argument arrives as it is. Only the standard output
  // is handed on, and a command that fails rejects.
  run: async (command, args) => (await promisify(execFile)(command, [...args])).stdout,
};
