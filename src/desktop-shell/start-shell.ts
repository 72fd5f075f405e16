import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { MessageBus } from "dbus-native";
import { Logger } from "../shared/log.ts";
import { ExtensionLink } from "./engine/extension-link.ts";
import { type Engine, launchEngine } from "./engine/launch-engine.ts";
import type { ProtocolLink } from "./engine/protocol-link.ts";
import type {
  AppWindow,
  Bounds,
  DesktopShell,
  FileFilter,
  NotificationContent,
  NotificationEvents,
  PageOptions,
  Picture,
  ProcessEnd,
  ShownNotification,
  Stop,
  ThemeSource,
  TrayIcon,
  WindowOptions,
} from "./interface.ts";
import { BusNotifications } from "./linux/bus-notifications.ts";
import { askForFile } from "./linux/file-dialogues.ts";
import { showLauncherBadge } from "./linux/launcher-badge.ts";
import { openSessionBus } from "./linux/session-bus.ts";
import { openTray } from "./linux/tray.ts";
import { X11Display } from "./linux/x11-display.ts";
import { Listeners } from "./listeners.ts";
import type { PageScripts } from "./pages/app-page.ts";
import type { PageFiles } from "./pages/page-files.ts";
import { blankAddress, PageServer, type PlayerFrames } from "./pages/page-server.ts";
import type { PortRelay } from "./ports/port-relay.ts";
import { openWithSystem } from "./processes/open-with-system.ts";
import { ShellWindow, type WindowSurroundings } from "./windows/app-window.ts";
import { EngineFrameWindows } from "./windows/engine-frame-window.ts";
import type { NativeWindows } from "./windows/native-window.ts";
import { X11Windows } from "./windows/x11-window.ts";

const log = new Logger("desktop-shell/start-shell");

export interface ShellOptions {
  /** The installed browser that draws the windows, as `findEngine` gives it. */
  readonly program: string;
  /** The folder for the engine's own profile. */
  readonly profile: string;
  readonly crashFolder: string;
  /** The folder of the shell's page scripts and its window extension. */
  readonly scriptFolder: string;
  readonly files: PageFiles;
  /** Joins the pages to the child processes, which may have started before the shell. */
  readonly relay: PortRelay;
  readonly players: PlayerFrames;
  /** The hosts that the players' frames load from. */
  readonly playerHosts: readonly string[];
  readonly hardwareAcceleration: boolean;
  readonly spelling: boolean;
  /** Opens the engine's debugging port for a test that drives the app. */
  readonly testPort: boolean;
}

/** How long an engine may take to answer at all. */
const ANSWER_MS = 20_000;

/** How long an engine that is asked to end may take. */
const ENDS_WITHIN_MS = 3000;

/** Opens the engine with a window of its own, for an engine that lets nobody else open one. */
const ONE_WINDOW = "--app=data:text/html,<title>Talvero</title>";

/** Idle in the engine's eyes after this long, where no display tells the time itself. */
const ENGINE_IDLE_S = 600;

const CREATE_WINDOW = `async (address, size, shown) => {
  const displays = await chrome.system.display.getInfo();
  const area = (displays.find((display) => display.isPrimary) ?? displays[0]).workArea;
  const width = Math.min(size.width, area.width);
  const height = Math.min(size.height, area.height);
  const left = Math.round(area.left + (area.width - width) / 2);
  const top = Math.round(area.top + (area.height - height) / 2);
  const window = await chrome.windows.create({ url: address, type: "popup", left, top, width, height, focused: shown });
  return window.id;
}`;

const HAS_ZOOM = `async (windowId, factor) => {
  const [{ id }] = await chrome.tabs.query({ windowId });
  return Math.abs((await chrome.tabs.getZoom(id)) - factor) < 0.001;
}`;

const SET_ZOOM = `async (windowId, factor) => {
  const [{ id }] = await chrome.tabs.query({ windowId });
  await chrome.tabs.setZoom(id, factor);
}`;

/**
 * Starts the engine and everything around it. Fails only when the engine doesn't come up; what else the desktop lacks
 * is logged and missing.
 */
export async function startDesktopShell(options: ShellOptions): Promise<DesktopShell> {
  const bus = process.platform === "linux" ? openSessionBus() : Promise.resolve(undefined);
  const desktop = { display: await openDisplay(), bus };
  try {
    return await startShell(options, desktop, ["--no-startup-window"], (link) =>
      ExtensionLink.load(link, join(options.scriptFolder, "window-extension")),
    );
  } catch (error) {
    if (!(error instanceof RefusedExtensionError)) throw error;
    log.warn("the engine takes no extension: one window, without zoom, is all there is", { error: error.cause });
    return await startShell(options, desktop, [ONE_WINDOW], async () => undefined);
  }
}

class RefusedExtensionError extends Error {}

/** What the desktop offers beside the engine. */
interface Desktop {
  readonly display: X11Display | undefined;
  readonly bus: Promise<MessageBus | undefined>;
}

/** Starts the engine with these switches. Everything is asked of it at once, and done as it comes up. */
async function startShell(
  options: ShellOptions,
  desktop: Desktop,
  switches: readonly string[],
  loadExtension: (link: ProtocolLink) => Promise<ExtensionLink | undefined>,
): Promise<DesktopShell> {
  const engine = await launchEngine({ ...options, reachableHosts: options.playerHosts, switches });
  const timer = setTimeout(() => {
    log.error("the engine gives no answer; an administrator may have forbidden its remote debugging");
    engine.kill();
  }, ANSWER_MS);
  const shell = new Shell(engine, options, desktop);
  try {
    const extension = loadExtension(engine.link).catch((cause) => {
      throw new RefusedExtensionError("the engine takes no extension", { cause });
    });
    [shell.extension] = await Promise.all([extension, shell.prepare()]);
    return shell;
  } catch (error) {
    // An engine that ended by itself has said why, which stands in the log.
    if ((await shell.endEngine()) === 0) throw error;
    const hasDisplay = process.platform !== "linux" || process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
    throw new Error(`the browser that draws the windows ended at once${hasDisplay ? "" : ": there is no display"}`);
  } finally {
    clearTimeout(timer);
  }
}

/** The X display, where there is one that this process may use. */
async function openDisplay(): Promise<X11Display | undefined> {
  if (process.platform === "linux" && process.env.DISPLAY) {
    try {
      return await X11Display.open();
    } catch (error) {
      log.warn("the X display can't be reached; the windows keep the engine's frame", { error });
      return undefined;
    }
  }
  log.info("no X display: the windows keep the engine's frame", { platform: process.platform });
  return undefined;
}

class Shell implements DesktopShell {
  engineVersion = "";
  /** None where the engine takes no extension; it then opened one page at its start, which waits for its window. */
  extension: ExtensionLink | undefined;
  readonly #engine: Engine;
  readonly #link: ProtocolLink;
  readonly #display: X11Display | undefined;
  readonly #bus: Promise<MessageBus | undefined>;
  readonly #relay: PortRelay;
  readonly #server: PageServer;
  readonly #natives: NativeWindows;
  readonly #notifications: Promise<BusNotifications | undefined>;
  readonly #scripts: PageScripts;
  readonly #windows: ShellWindow[] = [];
  readonly #processEnds = new Listeners<[end: ProcessEnd]>();
  readonly #lastClosed = new Listeners<[]>();
  readonly #lost = new Listeners<[]>();
  #themeSource: ThemeSource = "system";
  /** Windows open one after another, so that the engine's targets and the desktop's windows can be told apart. */
  #opening: Promise<void> = Promise.resolve();
  #openingWindow: ShellWindow | undefined;
  #waitingPage: { readonly sessionId: string; readonly targetId: string } | undefined;
  /** The hidden windows that set the zoom, by the entry whose pages they set it for. */
  readonly #zoomers = new Map<string, Promise<number>>();
  #closing = false;

  constructor(engine: Engine, options: ShellOptions, { display, bus }: Desktop) {
    this.#engine = engine;
    this.#link = engine.link;
    this.#display = display;
    this.#bus = bus;
    this.#notifications = bus.then((open) => open && new BusNotifications(open));
    this.#relay = options.relay;
    this.#server = new PageServer(engine.link, options.relay, options);
    this.#natives = display === undefined ? new EngineFrameWindows() : new X11Windows(display, engine.processId);
    const script = (name: string): string => readFileSync(join(options.scriptFolder, `${name}.js`), "utf8");
    this.#scripts = { object: script("page-object"), relay: script("page-relay") };
  }

  /** Sets the engine up for the app's pages; afterwards windows can open. */
  async prepare(): Promise<void> {
    const { browser } = this.#link;
    browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      if (targetInfo.type === "page") this.#takePage(sessionId, targetInfo.targetId, targetInfo.url);
    });
    browser.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
      this.#link.drop(sessionId);
      const at = this.#windows.findIndex((window) => window.target === targetId);
      if (at >= 0) this.#windowGone(at);
    });
    this.#engine.ended.then((exitCode) => this.#engineEnded(exitCode));
    const [{ product }] = await Promise.all([
      browser.call("Browser.getVersion"),
      this.#server.start(),
      browser.call("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: "page" }],
      }),
      browser.call("Browser.setDownloadBehavior", { behavior: "deny" }),
    ]);
    this.engineVersion = product;
  }

  get windows(): readonly AppWindow[] {
    return this.#windows;
  }

  openWindow(options: WindowOptions): AppWindow {
    const window = new ShellWindow(options, this.#surroundings());
    window.page.onCrashed((end) => this.#processEnds.tell(end));
    this.#windows.push(window);
    this.#opening = this.#opening
      .then(async () => void (await this.#open(window)))
      .catch((error) => {
        log.error("a window could not be opened", { entry: options.entry, error });
        this.#windowGone(this.#windows.indexOf(window));
      });
    return window;
  }

  async chooseSavePath(_: AppWindow, defaultPath: string, filters: readonly FileFilter[]) {
    return askForFile(await this.#bus, { kind: "Save", offered: defaultPath, filters });
  }

  async chooseFile(_: AppWindow, filters: readonly FileFilter[]) {
    return askForFile(await this.#bus, { kind: "Open", filters });
  }

  notify(content: NotificationContent, events: NotificationEvents): ShownNotification {
    const shown = this.#notifications.then((notifications) => notifications?.show(content, events));
    void shown.then((notification) => {
      if (notification === undefined) events.failed(new Error("this desktop has no notification service"));
    });
    return { close: () => void shown.then((notification) => notification?.close()) };
  }

  async openTray(picture: Picture): Promise<TrayIcon | undefined> {
    const bus = await this.#bus;
    return bus && openTray(bus, picture);
  }

  async writeClipboard(text: string): Promise<void> {
    await this.#clipboardPage().call("(text) => navigator.clipboard.writeText(text)", text);
  }

  async readClipboard(): Promise<string> {
    return await this.#clipboardPage().call("() => navigator.clipboard.readText()");
  }

  openWithSystem = (target: string) => openWithSystem(target);

  setThemeSource(source: ThemeSource): void {
    this.#themeSource = source;
    for (const window of this.#windows) window.setThemeSource(source);
  }

  setBadgeCount(count: number): void {
    void this.#bus.then((bus) => bus && showLauncherBadge(bus, count));
  }

  async idleSeconds(): Promise<number> {
    const idleTime = await this.#display?.idleTime().catch(() => undefined);
    if (idleTime !== undefined) return Math.floor(idleTime / 1000);
    const state = await this.extension?.call("(after) => chrome.idle.queryState(after)", ENGINE_IDLE_S);
    return state === undefined || state === "active" ? 0 : ENGINE_IDLE_S;
  }

  async workAreaOf(bounds: Bounds): Promise<Bounds> {
    const displays = await this.extension?.call("() => chrome.system.display.getInfo()");
    const areas: readonly Bounds[] = (displays ?? []).map((display: { readonly workArea: Bounds }) => display.workArea);
    const sharedWith = (area: Bounds): number =>
      Math.max(0, Math.min(area.left + area.width, bounds.left + bounds.width) - Math.max(area.left, bounds.left)) *
      Math.max(0, Math.min(area.top + area.height, bounds.top + bounds.height) - Math.max(area.top, bounds.top));
    return areas.reduce((best, area) => (sharedWith(area) > sharedWith(best) ? area : best), areas[0] ?? bounds);
  }

  onProcessEnded(listener: (end: ProcessEnd) => void): Stop {
    return this.#processEnds.add(listener);
  }

  onLastWindowClosed(listener: () => void): Stop {
    return this.#lastClosed.add(listener);
  }

  onEngineLost(listener: () => void): Stop {
    return this.#lost.add(listener);
  }

  async close(): Promise<void> {
    await this.endEngine();
    this.#display?.close();
    await (await this.#bus)?.close();
  }

  /** Ends the engine and answers its exit code; one that doesn't end by itself is made to. */
  async endEngine(): Promise<number> {
    this.#closing = true;
    this.#link.browser.post("Browser.close");
    const timer = setTimeout(() => this.#engine.kill(), ENDS_WITHIN_MS);
    const exitCode = await this.#engine.ended;
    clearTimeout(timer);
    this.#natives.close();
    return exitCode;
  }

  #surroundings(): WindowSurroundings {
    return {
      link: this.#link,
      server: this.#server,
      relay: this.#relay,
      scripts: this.#scripts,
      frameless: this.#natives.frameless,
      zoom: (entry, windowId, factor) => this.#zoom(entry, windowId, factor),
    };
  }

  /**
   * Sets the zoom of an entry's pages by a hidden window that shows an empty one of them: the engine covers a window
   * with a notice of its own when that window's zoom is set, but not when the zoom comes from another.
   */
  async #zoom(entry: string, windowId: number, factor: number): Promise<void> {
    const { extension } = this;
    if (extension === undefined || (await extension.call(HAS_ZOOM, windowId, factor))) return;
    const zoomer = this.#zoomers.get(entry) ?? this.#openZoomer(entry);
    this.#zoomers.set(entry, zoomer);
    await extension.call(SET_ZOOM, await zoomer, factor);
  }

  #openZoomer(entry: string): Promise<number> {
    const page: PageOptions = {
      bridge: { name: "blank", values: {}, operations: {} },
      caughtKeys: [],
      portMessage: "",
    };
    const size = { width: 100, height: 100 };
    const options = { title: "", size, resizable: false, shown: false, zoomFactor: 1, entry, page };
    const surroundings = { ...this.#surroundings(), zoom: async () => undefined };
    const window = new ShellWindow(options, surroundings, blankAddress(entry));
    const loaded = new Promise<void>((resolve) => window.page.onLoaded(resolve));
    const opened = this.#opening.then(async () => {
      const windowId = await this.#open(window);
      // The zoom is its host's only once the page is there.
      await loaded;
      return windowId;
    });
    this.#opening = opened.then(
      () => undefined,
      () => undefined,
    );
    return opened;
  }

  /** Opens the engine's window behind an app window; answers the engine's number of it. */
  async #open(window: ShellWindow): Promise<number> {
    const { size, shown } = window.options;
    const native = this.#natives.expect(shown, window.engineControl);
    this.#openingWindow = window;
    try {
      const { address } = window;
      this.#link.browser.post("Browser.grantPermissions", {
        origin: new URL(address).origin,
        permissions: ["clipboardReadWrite", "clipboardSanitizedWrite"],
      });
      const windowId =
        this.extension === undefined
          ? await this.#takeWaitingPage(window, address)
          : await this.extension.call(CREATE_WINDOW, address, size, shown);
      window.open({ windowId, native: await native });
      return windowId;
    } finally {
      this.#openingWindow = undefined;
    }
  }

  async #takeWaitingPage(window: ShellWindow, address: string): Promise<number> {
    const { size } = window.options;
    if (this.#waitingPage === undefined) throw new Error("this engine opens one window only");
    const { sessionId, targetId } = this.#waitingPage;
    this.#waitingPage = undefined;
    const session = this.#link.session(sessionId);
    await window.attach(session, targetId, this.#themeSource);
    const { windowId } = await this.#link.browser.call("Browser.getWindowForTarget", { targetId });
    await this.#link.browser.call("Browser.setWindowBounds", { windowId, bounds: { ...size } });
    await session.call("Page.navigate", { url: address });
    return windowId;
  }

  /** A page that the engine opened: the one that a window waits for, or one that nobody asked for. */
  #takePage(sessionId: string, target: string, url: string): void {
    const window = this.#openingWindow;
    if (window !== undefined && window.target === undefined) {
      window
        .attach(this.#link.session(sessionId), target, this.#themeSource)
        .catch((error) => log.error("a window's page could not be set up", { error }));
      return;
    }
    if (this.extension === undefined && this.#windows.length === 0) {
      this.#waitingPage = { sessionId, targetId: target };
      this.#link.session(sessionId).post("Runtime.runIfWaitingForDebugger");
      return;
    }
    log.info("a page that isn't the app's is closed", { url });
    this.#link.session(sessionId).post("Runtime.runIfWaitingForDebugger");
    this.#link.browser.post("Target.closeTarget", { targetId: target });
  }

  #windowGone(at: number): void {
    const [window] = this.#windows.splice(at, 1);
    window?.gone();
    if (this.#windows.length === 0 && !this.#closing) this.#lastClosed.tell();
  }

  #engineEnded(exitCode: number): void {
    const reason = exitCode === 0 ? "clean-exit" : "crashed";
    this.#processEnds.tell({ type: "Engine", name: this.engineVersion, reason, exitCode });
    if (this.#closing) return;
    this.#closing = true;
    for (const window of this.#windows.splice(0)) window.gone();
    this.#lost.tell();
  }

  /** The clipboard is the desktop's, but only a page in front may use it. */
  #clipboardPage() {
    const window = this.#windows.find((open) => open.focused) ?? this.#windows[0];
    if (window === undefined) throw new Error("the clipboard needs an open window");
    return window.page;
  }
}
