import { Listeners } from "../../shared/listeners.ts";
import type { Bounds, CardShape, Picture, Size, Stop } from "../interface.ts";
import type { X11Display } from "../linux/x11-display.ts";
import { inMiddleOf } from "./middle-of.ts";
import type { BandClick, NativeState, NativeWindow, NativeWindows, WindowHandles } from "./native-window.ts";
import { roundedRows } from "./rounded-rows.ts";
import { MAXIMISED_STATES, WindowGrip } from "./window-grip.ts";

/** "I say which decorations", and then: none. */
const NO_FRAME = Buffer.from(new Uint32Array([2, 0, 0, 0, 0]).buffer);
/** Only the initial state is given, and it is "iconic": the window manager doesn't put the window on the screen. */
const STARTS_HIDDEN = Buffer.from(new Uint32Array([2, 0, 3, 0, 0, 0, 0, 0, 0]).buffer);
const ICONIC = 3;

/**
 * By this the window manager would wait for the engine's drawing of each new size. After a drag out and back to the same
 * size the engine doesn't answer any more, and the window would stand still until the button is up.
 */
const SIZE_WAITS = "_NET_WM_SYNC_REQUEST_COUNTER";

/** A place that a window keeps for this long is where the reader wants it, and no step on the way to another state. */
const SETTLED_MS = 300;

/** A page that hasn't painted by then may have something else to show. */
const COVERED_MS = 15_000;

const LEAST_SIZE_FLAG = 16;
const SIZE_HINTS_LENGTH = 72;
/** A request of the user, in the window manager's eyes, which therefore doesn't hold back the focus. */
const FROM_USER = 2;

const FULL_SCREEN_STATE = "_NET_WM_STATE_FULLSCREEN";

/** The class of the engine's windows, as the engine is started with, and their title. */
const WINDOW_CLASS = "Talvero";

interface Expected {
  readonly shown: boolean;
  readonly found: (window: NativeWindow) => void;
  readonly lost: (error: Error) => void;
}

/** What the reader had of a window. */
interface Standing {
  readonly place: Bounds | undefined;
  readonly state: NativeState;
}

/** How the first window shows until its page has painted, in place of the engine's own ground. */
interface FirstWindow {
  readonly colour: string | undefined;
  /** It has a shape, and isn't there at all before. */
  readonly isCard: boolean;
}

/** The engine's windows on an X display: without the system's frame, hidden and shown as the app says. */
export class X11Windows implements NativeWindows {
  readonly frameless = true;
  readonly #display: X11Display;
  readonly #engineId: number;
  readonly #expected: Expected[] = [];
  readonly #first: FirstWindow;
  /** The engine may open the first window by itself, mostly before anybody expects it. */
  #isFirst = true;
  #early: X11Window | undefined;
  readonly #workArea: Promise<Bounds | undefined>;
  readonly #stop: Stop;
  /** New windows of the display whose owner isn't known yet. */
  readonly #unknown = new Set<number>();

  constructor(display: X11Display, engineId: number, first: FirstWindow) {
    this.#display = display;
    this.#engineId = engineId;
    this.#first = first;
    this.#workArea = display.workArea().catch(() => undefined);
    this.#stop = display.onEvent(({ name, wid, parent, overrideRedirect }) => {
      if (name === "CreateNotify" && parent === display.root && !overrideRedirect) this.#meet(wid);
      else if (name === "DestroyNotify") this.#unknown.delete(wid);
      else if (name === "PropertyNotify" && this.#unknown.has(wid)) void this.#claim(wid);
      else if (name === "PropertyNotify" && wid === display.root) void this.#meetFirst();
    });
    display.watchRoot();
    void this.#meetFirst();
  }

  expect(shown: boolean): Promise<NativeWindow> {
    const early = this.#early;
    this.#early = undefined;
    if (early !== undefined) return Promise.resolve(early);
    return new Promise((found, lost) => this.#expected.push({ shown, found, lost }));
  }

  giveUp(): void {
    this.#isFirst = false;
    this.#expected.shift()?.lost(new Error("the window closed before it was found"));
  }

  close(): void {
    this.#stop();
  }

  /** The engine may have made its first window before this watched the display. The window manager lists it as it shows. */
  async #meetFirst(): Promise<void> {
    if (!this.#isFirst) return;
    const listed = await this.#display.numbers(this.#display.root, "_NET_CLIENT_LIST");
    if (this.#isFirst) for (const id of listed) this.#meet(id);
  }

  #meet(id: number): void {
    this.#unknown.add(id);
    this.#display.watch(id);
    void this.#claim(id);
  }

  /** The engine places its later windows as it is told, but not its first. */
  async #centre(id: number): Promise<void> {
    const [area, size] = await Promise.all([this.#workArea, this.#display.size(id)]);
    if (area && size) this.#display.place(id, inMiddleOf(area, size));
  }

  async #claim(id: number): Promise<void> {
    // The engine's real windows have a role; it keeps others that never show.
    const [classes, role, [owner]] = await Promise.all([
      this.#display.property(id, "WM_CLASS"),
      this.#display.property(id, "WM_WINDOW_ROLE"),
      this.#display.numbers(id, "_NET_WM_PID"),
    ]);
    if (owner !== undefined && owner !== this.#engineId) {
      if (this.#unknown.delete(id)) this.#display.unwatch(id);
      return;
    }
    if (classes.length === 0 || role.length === 0 || owner === undefined || !this.#unknown.delete(id)) return;
    if (!classes.toString("latin1").includes(WINDOW_CLASS)) return;
    const isFirst = this.#isFirst;
    this.#isFirst = false;
    const expected = this.#expected.shift();
    // None of the app's, such as the engine's tools for developers.
    if (expected === undefined && !isFirst) return;
    const window = new X11Window(this.#display, id, expected?.shown ?? true);
    if (expected === undefined) this.#early = window;
    else expected.found(window);
    if (!isFirst) return;
    if (this.#first.isCard) window.cutAway();
    else if (this.#first.colour !== undefined) window.cover(this.#first.colour);
    await this.#centre(id);
  }
}

class X11Window implements NativeWindow {
  readonly #display: X11Display;
  readonly #id: number;
  readonly #states = new Listeners<[state: NativeState]>();
  readonly #stop: Stop;
  /** Properties that the engine writes too: ours are put back whenever it has. */
  readonly #kept = new Map<string, { readonly type: string; readonly bytes: Buffer }>();
  #state: NativeState = { maximised: false, minimised: false, focused: false };
  #hidden: boolean;
  #returnsMaximised = false;
  #place: Bounds | undefined;
  #fillsScreen = false;
  /** How the window stood when the window manager laid a frame around it. */
  #beforeFrame: Standing | undefined;
  #placeTimer: NodeJS.Timeout | undefined;
  #leastSize: Size | undefined;
  #uncover: (() => void) | undefined;
  #grip: WindowGrip | undefined;
  /** What there is of the window; none for a whole one. */
  #parts: readonly Bounds[] | undefined;

  constructor(display: X11Display, id: number, shown: boolean) {
    this.#display = display;
    this.#id = id;
    this.#hidden = !shown;
    this.#stop = display.onEvent((event) => {
      if (event.name === "ConfigureNotify" && event.wid === id && event.wid1 === id) {
        const { x: left = 0, y: top = 0, width = 0, height = 0 } = event;
        this.#followPlace({ left, top, width, height });
        this.#grip?.setSize({ width, height });
      }
      if (event.name === "ReparentNotify" && event.wid === id) {
        if (event.parent === display.root) this.#leaveFrame();
        else this.#beforeFrame = { place: this.#place, state: this.#state };
      }
      // The engine gives its windows their whole shape back now and then.
      if (event.name === "ShapeNotify" && event.window === id && event.shaped === 0 && this.#parts !== undefined)
        display.cutOut(id, this.#parts);
      if (event.name !== "PropertyNotify" || event.atom === undefined) return;
      if (event.wid === id) void this.#propertyChanged(event.atom);
      else if (event.wid === display.root) void this.#readState();
    });
    this.#keep("_MOTIF_WM_HINTS", "_MOTIF_WM_HINTS", NO_FRAME);
    // The engine calls them by their page's address until that has loaded.
    this.#keep("_NET_WM_NAME", "UTF8_STRING", Buffer.from(WINDOW_CLASS));
    void display.removeProperty(id, SIZE_WAITS);
    if (!shown) this.#keep("WM_HINTS", "WM_HINTS", STARTS_HIDDEN);
    // It may be in front already, and nobody would tell that again.
    void this.#readState();
  }

  get handle(): string {
    return `x11:${this.#id.toString(16)}`;
  }

  get state(): NativeState {
    return this.#state;
  }

  onState(listener: (state: NativeState) => void): Stop {
    return this.#states.add(listener);
  }

  async show(firstPlace: Bounds | undefined): Promise<void> {
    if (!this.#hidden) return;
    this.#hidden = false;
    this.#kept.delete("WM_HINTS");
    this.#kept.delete("_NET_WM_STATE");
    // The window manager takes the state and the place from the window as it comes back.
    const states = this.#returnsMaximised ? [...MAXIMISED_STATES] : [];
    await this.#display.setProperty(this.#id, "_NET_WM_STATE", "ATOM", await this.#atoms(states));
    const place = this.#returnsMaximised ? this.#place : firstPlace;
    if (place !== undefined) this.#display.place(this.#id, place);
    this.#display.map(this.#id);
  }

  async hide(): Promise<void> {
    if (!this.#hidden) this.#returnsMaximised = this.#state.maximised;
    this.#hidden = true;
    this.#display.withdraw(this.#id);
    // The engine lets the page of a hidden window rest only while this stands there.
    this.#keep("_NET_WM_STATE", "ATOM", await this.#atoms(["_NET_WM_STATE_HIDDEN"]));
  }

  putAside(): void {
    this.#display.withdraw(this.#id);
  }

  setFullScreen(on: boolean): void {
    const display = this.#display;
    void display
      .atom(FULL_SCREEN_STATE)
      .then((state) => display.ask(this.#id, "_NET_WM_STATE", [on ? 1 : 0, state, 0, FROM_USER]));
  }

  activate(): void {
    void this.#display.ask(this.#id, "_NET_ACTIVE_WINDOW", [FROM_USER, 0, 0]);
  }

  workArea(): Promise<Bounds | undefined> {
    return this.#display.workArea().catch(() => undefined);
  }

  async setLeastSize(size: Size): Promise<void> {
    this.#leastSize = size;
    await this.#writeLeastSize();
    // An answer tells that what was written before it has arrived.
    await this.#display.property(this.#id, "WM_NORMAL_HINTS");
  }

  setIcon({ width, height, pixels }: Picture): void {
    const bytes = Buffer.alloc(8 + pixels.length);
    bytes.writeUInt32LE(width, 0);
    bytes.writeUInt32LE(height, 4);
    bytes.set(pixels, 8);
    // Red and blue change places, byte by byte: anything more for each pixel holds the start up.
    for (let at = 0; at < pixels.length; at += 4) {
      bytes[at + 8] = pixels[at + 2] ?? 0;
      bytes[at + 10] = pixels[at] ?? 0;
    }
    this.#keep("_NET_WM_ICON", "CARDINAL", bytes);
  }

  setHandles(handles: WindowHandles, clicked: (click: BandClick) => void): void {
    if (this.#grip === undefined) {
      const grip = new WindowGrip(this.#display, this.#id, clicked);
      this.#grip = grip;
      void this.#display.size(this.#id).then((size) => size && grip.setSize(size));
      void this.#readState();
    }
    this.#grip.setHandles(handles);
  }

  setGround(colour: string): void {
    this.#display.setGround(this.#id, colour);
  }

  async cutOut({ inset, radius }: CardShape, size: Size): Promise<void> {
    const drawn = await this.#display.size(this.#id);
    if (!drawn) return;
    const scale = drawn.width / size.width;
    this.#parts = roundedRows(drawn, inset * scale, radius * scale);
    this.#display.cutOut(this.#id, this.#parts);
  }

  /** Leaves one pixel of the window until its shape is cut out: with none the engine would draw nothing in it. */
  cutAway(): void {
    this.#parts = [{ left: 0, top: 0, width: 1, height: 1 }];
    this.#display.cutOut(this.#id, this.#parts);
  }

  cover(colour: string): void {
    this.#uncover = this.#display.cover(this.#id, colour);
    setTimeout(() => this.painted(), COVERED_MS).unref();
  }

  painted(): void {
    this.#uncover?.();
    this.#uncover = undefined;
  }

  takeEngineState(): void {
    // The window manager tells it first.
  }

  close(): void {
    this.#stop();
    this.#grip?.close();
  }

  async #atoms(names: readonly string[]): Promise<Buffer> {
    const atoms = await Promise.all(names.map((name) => this.#display.atom(name)));
    return Buffer.from(new Uint32Array(atoms).buffer);
  }

  /** Remembers where the window stands while it fills nothing and isn't hidden, once that is settled. */
  #followPlace(place: Bounds): void {
    clearTimeout(this.#placeTimer);
    this.#placeTimer = setTimeout(() => {
      const isOwn = !this.#fillsScreen && !this.#state.maximised && !this.#state.minimised;
      if (!this.#hidden && isOwn) this.#place = place;
    }, SETTLED_MS).unref();
  }

  /**
   * The engine asks for the system's frame whenever the desktop's look changes, and some window managers lay it around the
   * window before that is taken back. Afterwards the window is smaller, without the keyboard, and beside the place where
   * they show it: they put it right only as it moves.
   */
  #leaveFrame(): void {
    const before = this.#beforeFrame;
    this.#beforeFrame = undefined;
    if (before === undefined || this.#hidden) return;
    const { place, state } = before;
    if (place !== undefined && !state.maximised) {
      this.#display.move(this.#id, place.left, place.top + 1);
      this.#display.place(this.#id, place);
    }
    if (state.focused) this.activate();
  }

  #keep(name: string, type: string, bytes: Buffer): void {
    this.#kept.set(name, { type, bytes });
    void this.#display.setProperty(this.#id, name, type, bytes);
  }

  async #propertyChanged(atom: number): Promise<void> {
    for (const [name, { type, bytes }] of this.#kept) {
      if (atom !== (await this.#display.atom(name))) continue;
      const now = await this.#display.property(this.#id, name);
      // A write in pieces tells of each; what it has written so far is a beginning of ours.
      if (now.length === 0 || !bytes.subarray(0, now.length).equals(now))
        await this.#display.setProperty(this.#id, name, type, bytes);
      return;
    }
    if (atom === (await this.#display.atom("WM_NORMAL_HINTS"))) await this.#writeLeastSize();
    else if (atom === (await this.#display.atom(SIZE_WAITS))) await this.#display.removeProperty(this.#id, SIZE_WAITS);
    else await this.#readState();
  }

  /** Puts the least size among the engine's own size hints, unless it stands there. */
  async #writeLeastSize(): Promise<void> {
    if (this.#leastSize === undefined) return;
    const hints = Buffer.alloc(SIZE_HINTS_LENGTH);
    (await this.#display.property(this.#id, "WM_NORMAL_HINTS")).copy(hints);
    const { width, height } = this.#leastSize;
    const flags = hints.readUInt32LE(0);
    if (flags & LEAST_SIZE_FLAG && hints.readUInt32LE(20) === width && hints.readUInt32LE(24) === height) return;
    hints.writeUInt32LE(flags | LEAST_SIZE_FLAG, 0);
    hints.writeUInt32LE(width, 20);
    hints.writeUInt32LE(height, 24);
    await this.#display.setProperty(this.#id, "WM_NORMAL_HINTS", "WM_SIZE_HINTS", hints);
  }

  async #readState(): Promise<void> {
    const display = this.#display;
    const [states, [wmState], [active], maximised, fullScreen] = await Promise.all([
      display.numbers(this.#id, "_NET_WM_STATE"),
      display.numbers(this.#id, "WM_STATE"),
      display.numbers(display.root, "_NET_ACTIVE_WINDOW"),
      Promise.all(MAXIMISED_STATES.map((name) => display.atom(name))),
      display.atom(FULL_SCREEN_STATE),
    ]);
    const isMaximised = maximised.every((atom) => states.includes(atom));
    this.#fillsScreen = states.includes(fullScreen);
    this.#grip?.setFills(this.#fillsScreen ? "Screen" : isMaximised ? "WorkArea" : "Nothing");
    const state: NativeState = {
      // A hidden window comes back as it was, whatever the window manager says meanwhile.
      maximised: this.#hidden ? this.#returnsMaximised : isMaximised,
      minimised: wmState === ICONIC,
      focused: active === this.#id,
    };
    const before = this.#state;
    if (JSON.stringify(before) === JSON.stringify(state)) return;
    this.#state = state;
    this.#states.tell(state);
  }
}
