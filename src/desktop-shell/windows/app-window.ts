import { setTimeout as sleep } from "node:timers/promises";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import type { ProtocolLink, ProtocolSession } from "../engine/protocol-link.ts";
import type { AppWindow, Bounds, Picture, Size, Stop, ThemeSource, WindowOptions } from "../interface.ts";
import { type PageScripts, ShellPage } from "../pages/app-page.ts";
import type { KeptScript } from "../pages/kept-script.ts";
import { pageAddress } from "../pages/page-address.ts";
import type { PageServer } from "../pages/page-server.ts";
import type { BandParts, PageEvent } from "../pages/page-wire.ts";
import type { PortRelay } from "../ports/port-relay.ts";
import { inMiddleOf } from "./middle-of.ts";
import type { BandClick, EngineWindowControl, NativeState, NativeWindow } from "./native-window.ts";
import { readGround } from "./window-colour.ts";

const log = new Logger("desktop-shell/windows/app-window");

/** How long a desktop may take to minimise a window that is about to be hidden. */
const MINIMISE_MS = 500;

/** How long a page that shows may take to draw what needs none of its script. */
const DRAWS_WITHIN_MS = 300;

/** How often, and how long apart, the engine is asked whether it has heard of a window's first size. */
const BOUNDS_TRIES = 20;
const BOUNDS_TRY_MS = 50;

export interface WindowSurroundings {
  readonly link: ProtocolLink;
  readonly server: PageServer;
  readonly relay: PortRelay;
  readonly scripts: PageScripts;
  readonly keptScript: KeptScript;
  readonly frameless: boolean;
  /** The ground of a page whose own styles are still to come. */
  readonly colour: string | undefined;
  /** Sets the zoom of an entry's pages. */
  readonly zoom: (entry: string, factor: number) => Promise<void>;
}

/** The engine's window behind an app window, once it has opened. */
interface Opened {
  readonly session: ProtocolSession;
  readonly windowId: number;
  readonly native: NativeWindow;
}

/** Whether two zoom factors are the same; the engine rounds them. */
const isNear = (one: number, other: number): boolean => Math.abs(one - other) < 0.005;

/**
 * One window of the app, which the engine draws. `WindowOpener` makes it at once and calls `attach` when the engine has its
 * page, `open` when it has its window, and `gone` when that has closed.
 *
 * Its owner may ask anything of it from the first moment: `#do` keeps an action until the window is open, and nothing that
 * a closing window refuses reaches the owner. What must not overtake one another waits in a chain of its own: zooms in
 * `#zoomChange`, showing and hiding in `#visibleChange`, and bounds wait for the least size in `#leastSizeSet`. Each link
 * of a chain does what is wanted by its turn, not what was wanted when it was added.
 */
export class ShellWindow implements AppWindow {
  readonly page: ShellPage;
  readonly options: WindowOptions;
  readonly address: string;
  readonly #around: WindowSurroundings;
  readonly #shown = new Listeners<[]>();
  readonly #maximisedChanges = new Listeners<[maximised: boolean]>();
  readonly #closedListeners = new Listeners<[failure?: Error]>();
  /** The engine's window; fails when the window closes before it has one. */
  readonly #opened = Promise.withResolvers<Opened>();
  #session: ProtocolSession | undefined;
  #closeRule: () => boolean = () => false;
  #state: NativeState = { maximised: false, minimised: false, focused: false };
  #leastSize: Size;
  #leastSizeSet: Promise<void> = Promise.resolve();
  /** The page runs: what only a page can tell, such as the work area and the zoom, can be asked from then on. */
  readonly #started = Promise.withResolvers<void>();
  /** The page draws its first frame, or shows nothing. */
  readonly #begun = Promise.withResolvers<void>();
  /** The page draws all that it shows without its script: its first frame, and what stands in for the page. */
  readonly #drawing = Promise.withResolvers<void>();
  #hasStandIn = false;
  readonly #standsIn = Promise.withResolvers<void>();
  /** The page has drawn something on its ground. */
  readonly #drawn = Promise.withResolvers<void>();
  #zoomFactor: number | undefined;
  #zoomChange: Promise<void> = Promise.resolve();
  #pixelRatio = 1;
  /** The display's share of the pixel ratio. */
  #displayScale = 1;
  #band: BandParts | undefined;
  #wantedBounds: Bounds | undefined;
  #fillsScreen = false;
  #leave: (() => void) | undefined;
  #visibleChange: Promise<void> = Promise.resolve();
  /** Where a window that opened hidden will stand once it shows for the first time. */
  #firstBounds: Bounds | undefined;
  #hasPlace: boolean;
  visible: boolean;
  destroyed = false;
  /** The engine's name of the page; none until it has opened. */
  target: string | undefined;
  /** The close is decided: what the page still asks is answered with "leave". */
  #leaving = false;

  constructor(options: WindowOptions, around: WindowSurroundings, address = pageAddress(options.entry)) {
    this.options = options;
    this.address = address;
    this.#around = around;
    this.page = new ShellPage(around.link, around.relay);
    this.visible = options.shown;
    this.#hasPlace = options.shown;
    this.#leastSize = options.leastSize ?? { width: 0, height: 0 };
    this.#opened.promise.catch(() => undefined);
    this.page.onEvent((event) => this.#takeEvent(event));
    this.page.onCrashed(() => {
      const stop = this.page.onDocument(() => {
        stop();
        // The engine leaves the page that comes after a crash without the keyboard.
        if (this.focused) this.engineControl.bringToFront();
      });
    });
  }

  get standsIn(): Promise<void> {
    return this.#standsIn.promise;
  }

  get focused(): boolean {
    return this.visible && this.#state.focused;
  }

  get maximised(): boolean {
    return this.#state.maximised;
  }

  get minimised(): boolean {
    return this.#state.minimised;
  }

  /** Takes the page's session while the engine still holds the page back; completes once its scripts are in place. */
  attach(session: ProtocolSession, target: string, theme: ThemeSource): Promise<void> {
    this.#session = session;
    this.target = target;
    const { server, scripts, frameless, colour, keptScript } = this.#around;
    const { page, resizable } = this.options;
    // Leaving the page raises its question for a reload too; the engine announces that beforehand.
    let isNavigating = false;
    const follow = (event: string, navigates: boolean): void => {
      session.on(event, ({ frameId }) => {
        if (frameId === target) isNavigating = navigates;
      });
    };
    follow("Page.frameRequestedNavigation", true);
    follow("Page.frameStartedNavigating", true);
    follow("Page.frameStoppedLoading", false);
    follow("Page.frameClearedScheduledNavigation", false);
    session.on("Page.javascriptDialogOpening", ({ type }) => {
      const accept = type === "beforeunload" && (isNavigating || this.#mayClose());
      session.post("Page.handleJavaScriptDialog", { accept });
    });
    this.#emulateTheme(theme);
    const frame = frameless ? "Own" : "System";
    this.#leave = server.allow(target, {
      address: this.address,
      leaves: (url) => this.page.leavesFor(url),
      begun: this.options.standIn && this.#begun.promise,
      drawing: this.#drawing.promise,
      giveMade: (script) => keptScript.give(session, script),
    });
    return this.page.attach(session, target, scripts, { ...page, resizable, frame, colour });
  }

  /** The engine's window is there: what was asked of the window meanwhile happens now. */
  open(opened: Omit<Opened, "session">): void {
    if (this.#session === undefined) throw new Error("the engine opened a window without its page");
    opened.native.onState((state) => this.#takeState(state));
    // The desktop may have told it before.
    this.#takeState(opened.native.state);
    this.#opened.resolve({ ...opened, session: this.#session });
    if (!this.visible) this.#followVisible();
    if (this.#leastSize.width > 0) this.setLeastSize(this.#leastSize);
  }

  /** The window has gone, whoever closed it; a failure is why it couldn't open. */
  gone(failure?: Error): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.visible = false;
    this.#leave?.();
    this.page.close();
    this.#opened.reject(failure ?? new Error("the window has closed"));
    this.#opened.promise.then(({ native }) => native.close()).catch(() => undefined);
    this.#closedListeners.tell(failure);
  }

  show(): Promise<void> {
    const wasVisible = this.visible;
    this.visible = true;
    if (wasVisible) this.focus();
    else {
      this.#followVisible();
      this.#shown.tell();
    }
    return this.#do(() => this.#visibleChange);
  }

  hide(): void {
    if (!this.visible) return;
    this.visible = false;
    this.#followVisible();
  }

  focus(): void {
    void this.#do(({ native }) => native.activate());
  }

  minimise(): void {
    void this.#do((opened) => this.#setState(opened, "minimized"));
  }

  maximise(): void {
    void this.#do((opened) => this.#setState(opened, "maximized"));
  }

  restore(): void {
    void this.#do((opened) => this.#setState(opened, "normal"));
  }

  setFullScreen(on: boolean): void {
    if (on === this.#fillsScreen) return;
    this.#fillsScreen = on;
    void this.#do((opened) => {
      if (opened.native.setFullScreen) opened.native.setFullScreen(on);
      else return this.#setState(opened, on ? "fullscreen" : "normal");
    });
  }

  setBounds(bounds: Bounds): void {
    // A maximised window has no bounds of its own to set.
    if (this.maximised) return;
    if (!this.#hasPlace) {
      this.#firstBounds = bounds;
      return;
    }
    const isSetting = this.#wantedBounds !== undefined;
    this.#wantedBounds = bounds;
    if (!isSetting) void this.#do((opened) => this.#setWantedBounds(opened));
  }

  async readHandle(): Promise<string> {
    return (await this.#opened.promise).native.handle;
  }

  async readBounds(): Promise<Bounds> {
    const { native } = await this.#opened.promise;
    await this.#visibleChange;
    return this.#hasPlace ? await this.#engineBounds() : await this.#plannedBounds(native);
  }

  async #engineBounds(): Promise<Bounds> {
    const { bounds } = await this.#around.link.browser.call("Browser.getWindowForTarget", { targetId: this.target });
    return { left: bounds.left, top: bounds.top, width: bounds.width, height: bounds.height };
  }

  async readWorkArea(): Promise<Bounds> {
    await this.#started.promise;
    return await this.page.call(
      "() => ({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })",
    );
  }

  setLeastSize(size: Size): void {
    this.#leastSize = size;
    this.#leastSizeSet = this.#do(({ native }) =>
      native.setLeastSize({
        width: Math.round(size.width * this.#displayScale),
        height: Math.round(size.height * this.#displayScale),
      }),
    );
  }

  setZoomFactor(factor: number): void {
    this.#zoomFactor = factor;
    const before = this.#zoomChange;
    this.#zoomChange = this.#do(async (opened) => {
      await before;
      // The engine keeps a page's zoom from run to run, and may have changed it by itself.
      if (factor !== this.#zoomFactor || isNear(factor, await this.#readZoom(opened))) return;
      await this.#around.zoom(this.options.entry, factor);
    });
  }

  setIcon(picture: Picture): void {
    void this.#do(({ native }) => native.setIcon(picture));
  }

  keepScript(): void {
    const { server, keptScript, link } = this.#around;
    void this.#do(async ({ session }) => {
      const { product } = await link.browser.call("Browser.getVersion");
      await keptScript.keep(session, product, (frame) => server.admit(frame));
    });
  }

  setThemeSource(source: ThemeSource): void {
    this.#emulateTheme(source);
    void this.#do(async ({ native }) => {
      await this.#drawn.promise;
      const colour = await readGround(this.page);
      if (colour !== undefined) native.setGround(colour);
    });
  }

  #emulateTheme(source: ThemeSource): void {
    const value = source === "system" ? "" : source;
    this.#session?.post("Emulation.setEmulatedMedia", { features: [{ name: "prefers-color-scheme", value }] });
  }

  close(): void {
    if (this.#mayClose()) this.destroy();
  }

  /** Closes the window without asking the rule. */
  destroy(): void {
    this.#leaving = true;
    void this.#do(() => this.#around.link.browser.call("Target.closeTarget", { targetId: this.target }));
  }

  holdClose(rule: () => boolean): void {
    this.#closeRule = rule;
  }

  onShown(listener: () => void): Stop {
    return this.#shown.add(listener);
  }

  onMaximisedChange(listener: (maximised: boolean) => void): Stop {
    return this.#maximisedChanges.add(listener);
  }

  onClosed(listener: (failure?: Error) => void): Stop {
    return this.#closedListeners.add(listener);
  }

  #mayClose(): boolean {
    this.#leaving ||= !this.#closeRule();
    return this.#leaving;
  }

  /** What the engine alone can do with the window, for desktops where nothing else can. */
  get engineControl(): EngineWindowControl {
    return {
      restore: () => this.restore(),
      bringToFront: () => void this.#do(({ session }) => session.call("Page.bringToFront")),
    };
  }

  /** Does something with the opened window; what a closing window refuses concerns nobody. */
  async #do(act: (opened: Opened) => unknown): Promise<void> {
    try {
      await act(await this.#opened.promise);
    } catch (error) {
      if (!this.destroyed) log.warn("a window didn't take what was asked of it", { error });
    }
  }

  async #setState(
    { windowId }: Opened,
    windowState: "normal" | "minimized" | "maximized" | "fullscreen",
  ): Promise<void> {
    await this.#around.link.browser.call("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  }

  /** Sets the newest bounds asked for, one after another: a drag asks for more than the engine follows. */
  async #setWantedBounds({ windowId }: Opened): Promise<void> {
    let set: Bounds | undefined;
    try {
      while (set !== this.#wantedBounds && this.#wantedBounds !== undefined) {
        set = this.#wantedBounds;
        // The desktop would hold the window to the least size from before. Bounds that are asked for meanwhile may have
        // another least size, and take a turn of their own.
        await this.#leastSizeSet;
        await this.#around.link.browser.call("Browser.setWindowBounds", { windowId, bounds: { ...set } });
      }
    } finally {
      this.#wantedBounds = undefined;
    }
  }

  async #readZoom({ session }: Opened): Promise<number> {
    await this.#started.promise;
    const { cssVisualViewport } = await session.call("Page.getLayoutMetrics");
    return cssVisualViewport.zoom;
  }

  async #takePixelRatio(opened: Opened, pixelRatio: number): Promise<void> {
    this.#displayScale = pixelRatio / (await this.#readZoom(opened));
    if (this.#leastSize.width > 0) this.setLeastSize(this.#leastSize);
    if (this.#zoomFactor !== undefined) this.setZoomFactor(this.#zoomFactor);
  }

  async #readEngineState({ native }: Opened): Promise<void> {
    const { bounds } = await this.#around.link.browser.call("Browser.getWindowForTarget", { targetId: this.target });
    native.takeEngineState({
      maximised: bounds.windowState === "maximized" || bounds.windowState === "fullscreen",
      minimised: bounds.windowState === "minimized",
      focused: this.#state.focused,
    });
  }

  /** Shows or hides the window as it is to be by then; one change ends before the next begins. */
  #followVisible(): void {
    const before = this.#visibleChange;
    this.#visibleChange = this.#do(async (opened) => {
      await before;
      if (this.visible) {
        await this.#showNative(opened);
        opened.native.activate();
        return;
      }
      if (this.options.drawsAhead && !this.#hasPlace && opened.native.putAside) {
        opened.native.putAside();
        return;
      }
      // Minimised first: the engine then knows that nobody sees the page, and lets it rest.
      await this.#setState(opened, "minimized");
      await this.#minimised(opened.native);
      await opened.native.hide();
    });
  }

  /** Shows the window; one that opened hidden has no bounds before, only the engine's idea of them. */
  async #showNative({ native }: Opened): Promise<void> {
    if (this.#hasPlace) return native.show(undefined);
    const bounds = await this.#plannedBounds(native);
    this.#hasPlace = true;
    const scaled = (length: number): number => Math.round(length * this.#displayScale);
    const { left, top, width, height } = bounds;
    await native.show({ left: scaled(left), top: scaled(top), width: scaled(width), height: scaled(height) });
    // The engine hears of the size from the desktop; whoever reads the bounds is to find these.
    for (let tries = 0; tries < BOUNDS_TRIES && (await this.#engineBounds()).width !== width; tries += 1)
      await sleep(BOUNDS_TRY_MS);
  }

  /** What was asked for while the window was hidden, else the middle of the work area. */
  async #plannedBounds(native: NativeWindow): Promise<Bounds> {
    if (this.#firstBounds !== undefined) return this.#firstBounds;
    // The page would answer only once it has drawn what it is at, and the window waits for this.
    const area = await native.workArea();
    const { size } = this.options;
    if (area === undefined) return inMiddleOf(await this.readWorkArea(), size);
    const scaled = (length: number): number => Math.round(length / this.#displayScale);
    const [left, top] = [scaled(area.left), scaled(area.top)];
    return inMiddleOf({ left, top, width: scaled(area.width), height: scaled(area.height) }, size);
  }

  /** Waits until the desktop has minimised the window, if it does that at all. */
  async #minimised(native: NativeWindow): Promise<void> {
    if (native.state.minimised) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    const stop = native.onState(({ minimised }) => minimised && resolve());
    await within(MINIMISE_MS, promise);
    stop();
  }

  #setHandles(): void {
    const { resizable } = this.options;
    const handles = { resizable, pixelRatio: this.#pixelRatio, band: this.#band };
    void this.#do((opened) => opened.native.setHandles(handles, (click) => this.#takeBandClick(opened, click)));
  }

  /** The page hears of a click on its band, as whatever is open there closes by one beside it. */
  #takeBandClick({ session }: Opened, { x, y, isDouble }: BandClick): void {
    const click = { x: x / this.#pixelRatio, y: y / this.#pixelRatio, button: "left", clickCount: 1 };
    for (const type of ["mousePressed", "mouseReleased"]) session.post("Input.dispatchMouseEvent", { type, ...click });
    if (!isDouble || !this.options.resizable) return;
    if (this.maximised) this.restore();
    else this.maximise();
  }

  #takeState(state: NativeState): void {
    const { maximised } = this.#state;
    this.#state = state;
    if (state.maximised !== maximised) this.#maximisedChanges.tell(state.maximised);
  }

  #showStandIn(): void {
    const standIn = this.options.standIn?.();
    if (standIn === undefined) return;
    this.#hasStandIn = true;
    this.page.showStandIn(standIn);
  }

  #takeEvent(event: PageEvent): void {
    switch (event.kind) {
      case "Started":
      case "Resized":
        this.#started.resolve();
        // Before it is told another one, the page keeps the zoom that it had last.
        if (event.kind === "Started") {
          this.#begun.resolve();
          this.#showStandIn();
          // A window that doesn't show draws nothing.
          setTimeout(this.#drawing.resolve, DRAWS_WITHIN_MS);
          void this.#do(async (opened) => {
            const zoom = await this.#readZoom(opened);
            this.#zoomFactor ??= zoom;
          });
          this.#band = undefined;
          this.#setHandles();
        }
        if (event.pixelRatio !== this.#pixelRatio) {
          this.#pixelRatio = event.pixelRatio;
          void this.#do((opened) => this.#takePixelRatio(opened, event.pixelRatio));
          this.#setHandles();
        }
        void this.#do((opened) => this.#readEngineState(opened));
        break;
      case "Drawing":
        if (!this.#hasStandIn) this.#drawing.resolve();
        break;
      case "StandInDone":
        if (event.isShown) this.#standsIn.resolve();
        this.#drawing.resolve();
        break;
      case "Painted":
        if (event.hasContent) this.#drawn.resolve();
        void this.#do(({ native }) => {
          const { shape, size } = this.options;
          if (shape !== undefined && event.hasContent) void native.cutOut(shape, size);
          native.painted();
        });
        break;
      case "Focus":
        void this.#do(({ native }) => native.takeEngineState({ ...this.#state, focused: event.focused }));
        break;
      case "Band":
        this.#band = event.parts;
        this.#setHandles();
        break;
      // The page has listeners of its own for these.
      case "CaughtKey":
        break;
    }
  }
}
