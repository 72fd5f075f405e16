import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { MessageBus } from "dbus-native";
import { Listeners } from "../shared/listeners.ts";
import { Logger } from "../shared/log.ts";
import { isDiskFull } from "../shared/node/disk-space.ts";
import { within } from "../shared/within.ts";
import { ExtensionLink } from "./engine/extension-link.ts";
import { KEPT_FROM_PROGRAMS, snapFolderOf } from "./engine/find-engine.ts";
import { type Engine, isCrash } from "./engine/launch-engine.ts";
import type { ProtocolLink } from "./engine/protocol-link.ts";
import type {
  AppWindow,
  DesktopShell,
  FileFilter,
  NotificationContent,
  NotificationEvents,
  Picture,
  ProcessEnd,
  ShownNotification,
  Stop,
  ThemeSource,
  TrayIcon,
  WindowOptions,
} from "./interface.ts";
import { BusNotifications } from "./linux/bus-notifications.ts";
import { followColourScheme } from "./linux/colour-scheme.ts";
import { askForFile } from "./linux/file-dialogues.ts";
import { readIdleTime } from "./linux/idle-monitor.ts";
import { showLauncherBadge } from "./linux/launcher-badge.ts";
import { openSessionBus } from "./linux/session-bus.ts";
import { openTray } from "./linux/tray.ts";
import { X11Display } from "./linux/x11-display.ts";
import { KeptScript } from "./pages/kept-script.ts";
import { pageAddress } from "./pages/page-address.ts";
import { PageServer } from "./pages/page-server.ts";
import { opensWithEngine, type ShellOptions } from "./shell-options.ts";
import { EngineFrameWindows } from "./windows/engine-frame-window.ts";
import type { NativeWindows } from "./windows/native-window.ts";
import { keepWindowColour, keptWindowColour } from "./windows/window-colour.ts";
import { WindowOpener } from "./windows/window-opener.ts";
import { X11Windows } from "./windows/x11-window.ts";

const log = new Logger("desktop-shell/shell");

/** How long an engine may take to answer at all: from a slow disk its first start takes half a minute. */
const COMES_UP_WITHIN_MS = 60_000;

/** A snap may be kept from the pipe over which Talvero drives it. */
const INSTEAD_OF_A_SNAP =
  "It is installed as a snap, which can't always work with other programs. Please install Google Chrome's package, or Chromium's from its makers, and start Talvero again";

/** How long a page may take to answer when the app ends. */
const ANSWERS_WITHIN_MS = 300;

/** How long an engine that is asked to end may take. */
const ENDS_WITHIN_MS = 3000;

/** Idle in the engine's eyes after this long, where no display tells the time itself. */
const ENGINE_IDLE_S = 600;

/** The X display, where there is one that this process may use. */
export async function openDisplay(): Promise<X11Display | undefined> {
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

/** The engine that has been started and all that the desktop offers beside it. */
export class Shell implements DesktopShell {
  readonly engine: Promise<string>;
  readonly opener: WindowOpener;
  readonly #engine: Engine;
  readonly #program: string;
  readonly #profile: string;
  readonly #link: ProtocolLink;
  readonly #display: X11Display | undefined;
  readonly #bus: Promise<MessageBus | undefined>;
  readonly #server: PageServer;
  readonly #extension: ExtensionLink;
  readonly #natives: NativeWindows;
  readonly #notifications: Promise<BusNotifications | undefined>;
  readonly #processEnds = new Listeners<[end: ProcessEnd]>();
  readonly #lost = new Listeners<[crashed: boolean]>();
  /** Whether the engine that was lost had crashed; none before. */
  #crashed: boolean | undefined;
  /** Empty until it runs. */
  #engineName = "";
  #closing = false;

  constructor(engine: Engine, options: ShellOptions, display: X11Display | undefined) {
    const { link } = engine;
    const { relay, scriptFolder, firstWindow } = options;
    this.#engine = engine;
    this.#program = options.program;
    this.#profile = options.profile;
    this.#link = link;
    this.#display = display;
    this.#bus = process.platform === "linux" ? openSessionBus() : Promise.resolve(undefined);
    this.#notifications = this.#bus.then((open) => open && new BusNotifications(open));
    const keptScript = new KeptScript(options.profile);
    this.#server = new PageServer(link, relay, options);
    const colour = keptWindowColour(options.profile);
    this.#extension = new ExtensionLink(link, join(scriptFolder, "window-extension"), options.profile);
    this.#natives =
      display === undefined
        ? new EngineFrameWindows()
        : new X11Windows(display, engine.processId, { colour, isCard: firstWindow?.shape !== undefined });
    const script = (name: string): string => readFileSync(join(scriptFolder, `${name}.js`), "utf8");
    const scripts = { object: script("page-object"), relay: script("page-relay") };
    this.opener = new WindowOpener({
      link,
      relay,
      server: this.#server,
      scripts,
      natives: this.#natives,
      extension: this.#extension,
      keptScript,
      firstAddress: opensWithEngine(firstWindow) ? pageAddress(firstWindow.entry) : undefined,
      colour,
    });
    void this.#followDesktopScheme();
    engine.ended.then((exitCode) => this.#engineEnded(exitCode));
    this.engine = this.#setUpEngine();
  }

  /** Sets the engine up for the app's pages, before any window opens. */
  async #setUpEngine(): Promise<string> {
    const { browser } = this.#link;
    let isSilent = false;
    const timer = setTimeout(() => {
      log.error("the engine gives no answer on the protocol's pipe", { program: this.#program });
      isSilent = true;
      this.#engine.kill();
    }, COMES_UP_WITHIN_MS);
    try {
      const [{ product }] = await Promise.all([
        browser.call("Browser.getVersion"),
        this.#server.start(),
        this.opener.start(),
        browser.call("Browser.setDownloadBehavior", { behavior: "deny" }),
      ]);
      this.#engineName = product;
      return product;
    } catch (error) {
      // An engine that ended by itself has said why, which stands in the log.
      if ((await this.#endEngine()) === 0) throw error;
      throw new Error(
        `the browser that draws the windows ${isSilent ? "gives no answer" : "ended at once"}${this.#why()}`,
      );
    } finally {
      clearTimeout(timer);
    }
  }

  async #followDesktopScheme(): Promise<void> {
    const bus = await this.#bus;
    try {
      if (bus) await followColourScheme(bus, (scheme) => this.opener.setDesktopScheme(scheme));
    } catch (error) {
      log.info("the desktop doesn't tell whether its reader prefers dark windows", { error });
    }
  }

  /** Why the engine didn't come up, as far as that can be told. */
  #why(): string {
    if (this.#engine.isForbidden()) return `: ${KEPT_FROM_PROGRAMS}`;
    if (isDiskFull(this.#profile)) return ": the disk is full";
    const hasDisplay = process.platform !== "linux" || this.#display !== undefined || process.env.WAYLAND_DISPLAY;
    if (!hasDisplay) return ": there is no display";
    return snapFolderOf(this.#program) === undefined ? "" : `. ${INSTEAD_OF_A_SNAP}`;
  }

  get windows(): readonly AppWindow[] {
    return this.opener.windows;
  }

  openWindow(options: WindowOptions): AppWindow {
    const window = this.opener.open(options);
    window.page.onCrashed((end) => this.#processEnds.tell(end));
    // Its window would stay empty, without a button to close it.
    window.page.onGivenUp(() => this.#engine.kill());
    return window;
  }

  async chooseSavePath(window: AppWindow, defaultPath: string, filters: readonly FileFilter[]) {
    const parent = await this.#handleOf(window);
    return askForFile(await this.#bus, { kind: "Save", offered: defaultPath, filters, parent });
  }

  async chooseFile(window: AppWindow, filters: readonly FileFilter[]) {
    return askForFile(await this.#bus, { kind: "Open", filters, parent: await this.#handleOf(window) });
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

  setThemeSource(source: ThemeSource): void {
    this.opener.setThemeSource(source);
  }

  setBadgeCount(count: number): void {
    void this.#bus.then((bus) => bus && showLauncherBadge(bus, count));
  }

  async idleSeconds(): Promise<number> {
    const bus = await this.#bus;
    // On a Wayland desktop the X display hears of its own windows alone, and doesn't tell.
    const idleTime =
      (await this.#display?.idleTime().catch(() => undefined)) ??
      (await (bus && readIdleTime(bus).catch(() => undefined)));
    if (idleTime !== undefined) return Math.floor(idleTime / 1000);
    const state = await this.#extension.call("(after) => chrome.idle.queryState(after)", ENGINE_IDLE_S);
    return state === "active" ? 0 : ENGINE_IDLE_S;
  }

  emptyCaches(): void {
    // The engine gives them back by itself only once the whole machine is short of memory.
    this.#link.browser.post("Memory.simulatePressureNotification", { level: "critical" });
    for (const { page } of this.opener.windows) page.clearUp();
  }

  onProcessEnded(listener: (end: ProcessEnd) => void): Stop {
    return this.#processEnds.add(listener);
  }

  onLastWindowClosed(listener: () => void): Stop {
    return this.opener.onLastClosed(() => this.#runs && listener());
  }

  onEngineLost(listener: (crashed: boolean) => void): Stop {
    const crashed = this.#crashed;
    if (crashed !== undefined) queueMicrotask(() => listener(crashed));
    return this.#lost.add(listener);
  }

  async close(): Promise<void> {
    const [window] = this.opener.windows;
    // A page that has crashed or hangs holds up no end.
    if (window !== undefined)
      await within(
        ANSWERS_WITHIN_MS,
        keepWindowColour(this.#profile, window.page).catch(() => undefined),
      );
    await this.#endEngine();
    this.#display?.close();
    await (await this.#bus)?.close();
  }

  async #handleOf(window: AppWindow): Promise<string> {
    return (await this.opener.windows.find((open) => open === window)?.readHandle()) ?? "";
  }

  /** Whether the engine has come up and nobody has ended it; who waits for it hears of a failure by that. */
  get #runs(): boolean {
    return this.#engineName !== "" && !this.#closing;
  }

  /** Ends the engine and answers its exit code; one that doesn't end by itself is made to. */
  async #endEngine(): Promise<number> {
    this.#closing = true;
    this.#link.browser.post("Browser.close");
    const timer = setTimeout(() => this.#engine.kill(), ENDS_WITHIN_MS);
    const exitCode = await this.#engine.ended;
    clearTimeout(timer);
    this.#natives.close();
    return exitCode;
  }

  #engineEnded(exitCode: number): void {
    const reason = exitCode === 0 ? "clean-exit" : "crashed";
    this.#processEnds.tell({ type: "Engine", name: this.#engineName, reason, exitCode });
    if (!this.#runs) return;
    this.#closing = true;
    this.opener.allGone();
    void this.#hasCrashed(exitCode).then((crashed) => {
      this.#crashed = crashed;
      this.#lost.tell(crashed);
    });
  }

  /** An engine that loses the session's message bus aborts as in a crash, but then the reader logs out. */
  async #hasCrashed(exitCode: number): Promise<boolean> {
    if (!isCrash(exitCode)) return false;
    const bus = await this.#bus;
    if (bus === undefined) return true;
    return bus.listNames().then(
      () => true,
      () => false,
    );
  }

  /** The clipboard is the desktop's, but only a page in front may use it. */
  #clipboardPage() {
    const window = this.opener.windows.find((open) => open.focused) ?? this.opener.windows[0];
    if (window === undefined) throw new Error("the clipboard needs an open window");
    return window.page;
  }
}
