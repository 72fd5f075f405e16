import { Logger } from "../../shared/log.ts";
import type { ExtensionLink } from "../engine/extension-link.ts";
import type { ProtocolLink } from "../engine/protocol-link.ts";
import type { PageOptions, Stop, ThemeSource, WindowOptions } from "../interface.ts";
import { Listeners } from "../listeners.ts";
import type { PageScripts } from "../pages/app-page.ts";
import { blankAddress, type PageServer } from "../pages/page-server.ts";
import type { PortRelay } from "../ports/port-relay.ts";
import { ShellWindow, type WindowSurroundings } from "./app-window.ts";
import type { NativeWindows } from "./native-window.ts";

const log = new Logger("desktop-shell/windows/window-opener");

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

interface OpenerParts {
  readonly link: ProtocolLink;
  readonly relay: PortRelay;
  readonly server: PageServer;
  readonly scripts: PageScripts;
  readonly natives: NativeWindows;
}

/** Opens the app's windows and knows which of the engine's pages are theirs; any other page is closed. */
export class WindowOpener {
  readonly windows: ShellWindow[] = [];
  /** None where the engine takes no extension; it then opened one page at its start, which waits for its window. */
  extension: ExtensionLink | undefined;
  readonly #parts: OpenerParts;
  readonly #link: ProtocolLink;
  readonly #lastClosed = new Listeners<[]>();
  #themeSource: ThemeSource = "system";
  /** Windows open one after another, so that the engine's targets and the desktop's windows can be told apart. */
  #opening: Promise<unknown> = Promise.resolve();
  #openingWindow: ShellWindow | undefined;
  #waitingPage: { readonly sessionId: string; readonly targetId: string } | undefined;
  /** The hidden windows that set the zoom, by the entry whose pages they set it for. */
  readonly #zoomers = new Map<string, Promise<number>>();

  constructor(parts: OpenerParts) {
    this.#parts = parts;
    this.#link = parts.link;
  }

  /** Has the engine hold each new page back until it is known whose it is. */
  async start(): Promise<void> {
    const { browser } = this.#link;
    browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      if (targetInfo.type === "page") this.#takePage(sessionId, targetInfo.targetId, targetInfo.url);
    });
    browser.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
      this.#link.drop(sessionId);
      this.#gone(this.windows.findIndex((window) => window.target === targetId));
    });
    const filter = [{ type: "page" }];
    await browser.call("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    });
  }

  onLastClosed(listener: () => void): Stop {
    return this.#lastClosed.add(listener);
  }

  open(options: WindowOptions): ShellWindow {
    const window = new ShellWindow(options, this.#surroundings());
    this.windows.push(window);
    this.#inTurn(() => this.#open(window)).catch((error) => {
      log.error("a window could not be opened", { entry: options.entry, error });
      this.#gone(this.windows.indexOf(window));
    });
    return window;
  }

  setThemeSource(source: ThemeSource): void {
    this.#themeSource = source;
    for (const window of this.windows) window.setThemeSource(source);
  }

  /** The engine has ended, and every window with it. */
  allGone(): void {
    for (const window of this.windows.splice(0)) window.gone();
  }

  #inTurn<Result>(open: () => Promise<Result>): Promise<Result> {
    const opened = this.#opening.then(open);
    this.#opening = opened.catch(() => undefined);
    return opened;
  }

  #surroundings(): WindowSurroundings {
    return {
      ...this.#parts,
      frameless: this.#parts.natives.frameless,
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
    zoomer.catch(() => this.#zoomers.delete(entry));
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
    return this.#inTurn(async () => {
      const windowId = await this.#open(window);
      // The zoom is its host's only once the page is there.
      await loaded;
      return windowId;
    });
  }

  /** Opens the engine's window behind an app window; answers the engine's number of it. */
  async #open(window: ShellWindow): Promise<number> {
    const { size, shown } = window.options;
    const native = this.#parts.natives.expect(shown, window.engineControl);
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
        .catch((error) => window.destroyed || log.error("a window's page could not be set up", { error }));
      return;
    }
    if (this.extension === undefined && this.windows.length === 0) {
      this.#waitingPage = { sessionId, targetId: target };
      this.#link.session(sessionId).post("Runtime.runIfWaitingForDebugger");
      return;
    }
    log.info("a page that isn't the app's is closed", { url });
    this.#link.session(sessionId).post("Runtime.runIfWaitingForDebugger");
    this.#link.browser.post("Target.closeTarget", { targetId: target });
  }

  #gone(at: number): void {
    if (at < 0) return;
    const [window] = this.windows.splice(at, 1);
    window?.gone();
    if (this.windows.length === 0) this.#lastClosed.tell();
  }
}
