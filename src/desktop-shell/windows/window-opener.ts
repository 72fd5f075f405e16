import { setTimeout as sleep } from "node:timers/promises";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import type { ExtensionLink } from "../engine/extension-link.ts";
import { KEPT_FROM_PROGRAMS } from "../engine/find-engine.ts";
import type { ProtocolLink, ProtocolRecord } from "../engine/protocol-link.ts";
import type { PageOptions, Stop, ThemeSource, WindowOptions } from "../interface.ts";
import type { PageScripts } from "../pages/app-page.ts";
import type { KeptScript } from "../pages/kept-script.ts";
import { blankAddress } from "../pages/page-address.ts";
import type { PageServer } from "../pages/page-server.ts";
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

const SET_ZOOM = `async (windowId, factor) => {
  const [{ id }] = await chrome.tabs.query({ windowId });
  await chrome.tabs.setZoom(id, factor);
}`;

/** How often, and how many times, the engine's first page is asked whether it has its address. */
const ADDRESS_MS = 10;
const ADDRESS_TRIES = 500;

/** How often it is asked whether an administrator keeps the first page from the app. */
const REFUSED_MS = 300;
const CLOSED_TRIES = 20;

/**
 * So long after the first page has its scripts its document has begun, unless it came without them or was lost. The waits
 * grow: a machine that is only slow would else begin again and again.
 */
const FIRST_DOCUMENT_MS = [1000, 2000, 4000];

interface OpenerParts {
  readonly link: ProtocolLink;
  readonly relay: PortRelay;
  readonly server: PageServer;
  readonly scripts: PageScripts;
  readonly natives: NativeWindows;
  readonly extension: ExtensionLink;
  readonly keptScript: KeptScript;
  /** The address with which the engine was started; none where it opened no window then. */
  readonly firstAddress: string | undefined;
  /** The windows' colour when the last run ended. */
  readonly colour: string | undefined;
}

/** A page of the engine's, while nobody has taken it yet. */
interface EnginePage {
  readonly sessionId: string;
  readonly targetId: string;
}

/** Opens the app's windows and knows which of the engine's pages are theirs; any other page is closed. */
export class WindowOpener {
  readonly windows: ShellWindow[] = [];
  readonly #parts: OpenerParts;
  readonly #link: ProtocolLink;
  readonly #lastClosed = new Listeners<[]>();
  #themeSource: ThemeSource = "system";
  /** What "system" means, where the desktop says it; the engine knows only the desktop's theme. */
  #desktopScheme: ThemeSource = "system";
  /** Windows open one after another, so that the engine's targets and the desktop's windows can be told apart. */
  #opening: Promise<unknown> = Promise.resolve();
  #openingWindow: ShellWindow | undefined;
  /** The page that the engine opens at its start, which the app's first window takes over. */
  readonly #firstPage = Promise.withResolvers<EnginePage>();
  #hasFirstPage = false;
  #awaitsFirstPage: boolean;
  /** The hidden windows that set the zoom, by the entry whose pages they set it for. */
  readonly #zoomers = new Map<string, Promise<number>>();

  constructor(parts: OpenerParts) {
    this.#parts = parts;
    this.#link = parts.link;
    this.#awaitsFirstPage = parts.firstAddress !== undefined;
  }

  /** Has the engine hold each new page back until it is known whose it is. */
  async start(): Promise<void> {
    const { browser } = this.#link;
    browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      if (targetInfo.type === "page") this.#takePage({ sessionId, targetId: targetInfo.targetId }, targetInfo.url);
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
    // Any but the first window needs it, as soon as the windows before have opened.
    if (this.windows.length > 1) this.#parts.extension.load();
    this.#inTurn(() => this.#open(window)).catch(async (error) => {
      log.error("a window could not be opened", { entry: options.entry, error });
      const isClosed = !this.#link.isOpen || (await this.#isPageClosed(window));
      this.#gone(this.windows.indexOf(window), isClosed ? undefined : error);
    });
    return window;
  }

  /** Whether the window had a page and lost it: the reader closed it while it opened. */
  async #isPageClosed({ target }: ShellWindow): Promise<boolean> {
    if (target === undefined) return false;
    return this.#link.browser.call("Target.getTargetInfo", { targetId: target }).then(
      () => false,
      () => true,
    );
  }

  setThemeSource(source: ThemeSource): void {
    this.#themeSource = source;
    for (const window of this.windows) window.setThemeSource(this.#theme);
  }

  setDesktopScheme(scheme: ThemeSource): void {
    this.#desktopScheme = scheme;
    if (this.#themeSource === "system") this.setThemeSource("system");
  }

  get #theme(): ThemeSource {
    return this.#themeSource === "system" ? this.#desktopScheme : this.#themeSource;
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
      zoom: (entry, factor) => this.#zoom(entry, factor),
    };
  }

  /**
   * Sets the zoom of an entry's pages by a hidden window that shows an empty one of them: the engine covers a window
   * with a notice of its own when that window's zoom is set, but not when the zoom comes from another.
   */
  async #zoom(entry: string, factor: number): Promise<void> {
    const zoomer = this.#zoomers.get(entry) ?? this.#openZoomer(entry);
    this.#zoomers.set(entry, zoomer);
    zoomer.catch(() => this.#zoomers.delete(entry));
    await this.#parts.extension.call(SET_ZOOM, await zoomer, factor);
  }

  #openZoomer(entry: string): Promise<number> {
    const page: PageOptions = {
      bridge: { name: "blank", values: {}, operations: {} },
      caughtKeys: [],
      portMessage: "",
    };
    const size = { width: 100, height: 100 };
    const options = { size, resizable: false, shown: false, entry, page };
    const surroundings = { ...this.#surroundings(), zoom: async () => undefined };
    const window = new ShellWindow(options, surroundings, blankAddress(entry));
    const loaded = new Promise<void>((resolve) => window.page.onDocument(resolve));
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
    const { natives } = this.#parts;
    const native = natives.expect(shown, window.engineControl);
    // It may be given up while the engine is still asked for the window.
    native.catch(() => undefined);
    // The next window would wait for this one for ever.
    const stop = window.onClosed(() => natives.giveUp());
    const takesFirstPage = this.#awaitsFirstPage;
    this.#awaitsFirstPage = false;
    if (!takesFirstPage) this.#openingWindow = window;
    try {
      const { address } = window;
      this.#link.browser.post("Browser.grantPermissions", {
        origin: new URL(address).origin,
        permissions: ["clipboardReadWrite", "clipboardSanitizedWrite"],
      });
      const windowId = takesFirstPage
        ? await this.#takeFirstPage(window)
        : await this.#parts.extension.call(CREATE_WINDOW, address, size, shown);
      window.open({ windowId, native: await native });
      return windowId;
    } finally {
      stop();
      natives.giveUp();
      this.#openingWindow = undefined;
    }
  }

  /** The engine began to load this page before anybody could answer it, so it is sent to its address anew. */
  async #takeFirstPage(window: ShellWindow): Promise<number> {
    const { sessionId, targetId } = await Promise.race([this.#firstPage.promise, this.#firstPageMissing(window)]);
    const session = this.#link.session(sessionId);
    const go = (): void => session.post("Page.navigate", { url: window.address });
    const started = new Promise<void>((resolve) => window.page.onDocument(resolve));
    const hasScripts = this.#attach(window, { sessionId, targetId });
    go();
    // On a busy machine the engine's own beginning of the page can undo this one, and the document can come before the page
    // has taken its scripts: the window would stay empty.
    void hasScripts.then(async () => {
      for (const ms of FIRST_DOCUMENT_MS) {
        if ((await within(ms, started)) || window.destroyed) return;
        log.info("the first page was lost, and is sent to its address again");
        go();
      }
    });
    const { windowId } = await this.#link.browser.call("Browser.getWindowForTarget", { targetId });
    return windowId;
  }

  /**
   * Fails once the engine shows its first page and gives it to nobody; it gives pages as they come, or never. Where it has
   * none, the reader has closed the window before it was the app's.
   */
  async #firstPageMissing(window: ShellWindow): Promise<never> {
    for (let tries = 0; tries < CLOSED_TRIES; tries += 1) {
      await sleep(REFUSED_MS);
      if (this.#hasFirstPage) return new Promise(() => undefined);
      const { targetInfos } = await this.#link.browser.call("Target.getTargets");
      if (targetInfos.some(({ type, attached }: ProtocolRecord) => type === "page" && !attached))
        throw new Error(`the browser that draws the windows gives Talvero no page: ${KEPT_FROM_PROGRAMS}`);
    }
    void this.#firstPage.promise.then((page) => this.#close(page));
    this.#gone(this.windows.indexOf(window));
    throw new Error("the first window was closed before it was the app's");
  }

  /** Completes once the page has its scripts. */
  #attach(window: ShellWindow, { sessionId, targetId }: EnginePage): Promise<unknown> {
    return window
      .attach(this.#link.session(sessionId), targetId, this.#theme)
      .catch((error) => window.destroyed || log.error("a window's page could not be set up", { error }));
  }

  /** A page that the engine opened: the one that a window waits for, or one that nobody asked for. */
  #takePage(page: EnginePage, url: string): void {
    const window = this.#openingWindow;
    if (window !== undefined && window.target === undefined) {
      void this.#attach(window, page);
      return;
    }
    const { firstAddress } = this.#parts;
    if (url === firstAddress || (url === "" && firstAddress !== undefined && !this.#hasFirstPage)) {
      this.#hasFirstPage = true;
      this.#firstPage.resolve(url === "" ? this.#addressed(page) : page);
      return;
    }
    log.info("a page that isn't the app's is closed", { url });
    this.#close(page);
  }

  #close({ sessionId, targetId }: EnginePage): void {
    this.#link.session(sessionId).post("Runtime.runIfWaitingForDebugger");
    this.#link.browser.post("Target.closeTarget", { targetId });
  }

  /**
   * A busy engine tells of its first page before it sends that to its address. Closed for that, the page would take the
   * whole app with it; sent there by the app too early, it would stay empty.
   */
  async #addressed(page: EnginePage): Promise<EnginePage> {
    log.info("the engine's first page has no address yet");
    for (let tries = 0; tries < ADDRESS_TRIES; tries += 1) {
      const { targetInfo } = await this.#link.browser.call("Target.getTargetInfo", { targetId: page.targetId });
      if (targetInfo.url === this.#parts.firstAddress) break;
      await sleep(ADDRESS_MS);
    }
    return page;
  }

  #gone(at: number, failure?: Error): void {
    if (at < 0) return;
    const [window] = this.windows.splice(at, 1);
    window?.gone(failure);
    if (this.windows.length === 0) this.#lastClosed.tell();
  }
}
