import x11, { type X11Client, type X11Event, type X11ScreenSaver } from "x11";
import { Listeners } from "../../shared/listeners.ts";
import type { Bounds, Size, Stop } from "../interface.ts";

/** Everything of a property: no value of ours comes near it. */
const WHOLE = 0x0fff_ffff;

/** More than any window's width or height. */
const LARGEST = 0x7fff;

/** The share of a window's pixel that says how opaque it is, where the display has such pixels. */
const OPAQUE = 0xff00_0000;

/** A window that is never drawn, which only takes the pointer. */
const INPUT_ONLY = 2;
const LEFT_BUTTON = 1;
const LEFT_BUTTON_MASK = 0x100;
const ANY_MODIFIER = 0x8000;
const AT_ONCE = 1;

/** A request holds 65,535 words, its head included; longer values are written in pieces. */
const PIECE_WORDS = 60_000;

const pixelOf = (colour: string): number => (OPAQUE | Number.parseInt(colour.slice(1), 16)) >>> 0;

const rectangleOf = ({ left, top, width, height }: Bounds) => [left, top, width, height] as const;

/** The connection to the X display, for what the engine can't do with its windows. */
export class X11Display {
  readonly root: number;
  readonly #client: X11Client;
  readonly #atoms = new Map<string, Promise<number>>();
  readonly #events = new Listeners<[event: X11Event]>();
  #screenSaver: Promise<X11ScreenSaver> | undefined;

  private constructor(client: X11Client, root: number) {
    this.#client = client;
    this.root = root;
    client.on("event", (event) => this.#events.tell(event));
    // Requests on a window that has gone meanwhile are answered with errors that concern nobody.
    client.on("error", () => undefined);
  }

  /** Connects to the display that the environment names; fails when there is none. */
  static open(): Promise<X11Display> {
    return new Promise((resolve, reject) => {
      const client = x11.createClient({}, (error, display) => {
        const root = display?.screen[0]?.root;
        if (error || root === undefined) reject(error ?? new Error("the display has no screen"));
        else resolve(new X11Display(display.client, root));
      });
      // A display that refuses this process says so here alone.
      client.on("error", reject);
    });
  }

  close(): void {
    this.#client.terminate();
  }

  onEvent(listener: (event: X11Event) => void): Stop {
    return this.#events.add(listener);
  }

  /** Tells of windows that come, go or change on the whole display. */
  watchRoot(): void {
    const { SubstructureNotify, PropertyChange } = x11.eventMask;
    this.#client.ChangeWindowAttributes(this.root, { eventMask: SubstructureNotify | PropertyChange });
  }

  /** Tells of the window's changed properties and of its place. */
  watch(window: number): void {
    const { PropertyChange, StructureNotify } = x11.eventMask;
    this.#client.ChangeWindowAttributes(window, { eventMask: PropertyChange | StructureNotify });
  }

  /** Ends what `watch` began: every key that another program takes may change a property of its window. */
  unwatch(window: number): void {
    this.#client.ChangeWindowAttributes(window, { eventMask: 0 });
  }

  atom(name: string): Promise<number> {
    const known = this.#atoms.get(name);
    if (known !== undefined) return known;
    const asked = new Promise<number>((resolve, reject) => {
      this.#client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve(atom)));
    });
    this.#atoms.set(name, asked);
    return asked;
  }

  /** The property's bytes, none when the window lacks it or has gone. */
  async property(window: number, name: string): Promise<Buffer> {
    const atom = await this.atom(name);
    return new Promise((resolve) => {
      this.#client.GetProperty(0, window, atom, 0, 0, WHOLE, (error, property) => {
        resolve(error ? Buffer.alloc(0) : Buffer.from(property.data));
      });
    });
  }

  /** The property as a list of whole numbers. */
  async numbers(window: number, name: string): Promise<readonly number[]> {
    const bytes = await this.property(window, name);
    return Array.from({ length: bytes.length >> 2 }, (_, at) => bytes.readUInt32LE(at * 4));
  }

  async setProperty(window: number, name: string, type: string, bytes: Buffer): Promise<void> {
    const [atom, typeAtom] = await Promise.all([this.atom(name), this.atom(type)]);
    const bits = type === "UTF8_STRING" ? 8 : 32;
    for (let at = 0; at === 0 || at < bytes.length; at += PIECE_WORDS * 4) {
      const piece = bytes.subarray(at, at + PIECE_WORDS * 4);
      this.#client.ChangeProperty(at === 0 ? 0 : 2, window, atom, typeAtom, bits, piece);
    }
  }

  async removeProperty(window: number, name: string): Promise<void> {
    this.#client.DeleteProperty(window, await this.atom(name));
  }

  map(window: number): void {
    this.#client.MapWindow(window);
  }

  place(window: number, { left, top, width, height }: Bounds): void {
    this.#client.MoveResizeWindow(window, left, top, width, height);
  }

  move(window: number, left: number, top: number): void {
    this.#client.MoveWindow(window, left, top);
  }

  /** A window shows this colour, such as "#1c8a9b", where it has grown and nothing is drawn yet. */
  setGround(window: number, colour: string): void {
    this.#client.ChangeWindowAttributes(window, { backgroundPixel: pixelOf(colour) });
  }

  /** Covers a window with one colour, whatever is drawn in it; answers what uncovers it. */
  cover(window: number, colour: string): () => void {
    const backgroundPixel = pixelOf(colour);
    const cover = this.#client.AllocID();
    this.#client.ChangeWindowAttributes(window, { backgroundPixel });
    this.#client.CreateWindow(cover, window, 0, 0, LARGEST, LARGEST, 0, 0, 0, 0, { backgroundPixel });
    this.#client.MapWindow(cover);
    return () => this.#client.DestroyWindow(cover);
  }

  /**
   * Has only these parts of a window be there, and tells of every change of its shape from then on. A display without
   * that ability shows the whole.
   */
  cutOut(window: number, parts: readonly Bounds[]): void {
    this.#client.require("shape", (missing, shape) => {
      if (missing) return;
      shape.SelectInput(window, 1);
      shape.Rectangles(shape.Op.Set, shape.Kind.Bounding, window, 0, 0, parts.map(rectangleOf));
    });
  }

  /**
   * Lays an invisible window upon another, which takes the left button's presses wherever `shapeGrip` says; everything
   * else goes to the window below. From then on it is told when something else comes to lie in that.
   */
  layGrip(window: number): number {
    const client = this.#client;
    const { ButtonPress, ButtonRelease, Button1Motion, ...watched } = x11.eventMask;
    const grip = client.AllocID();
    client.require("shape", (missing, shape) => {
      // It would lie upon all of the window.
      if (missing) return;
      client.CreateWindow(grip, window, 0, 0, LARGEST, LARGEST, 0, 0, INPUT_ONLY, 0, {});
      shape.Rectangles(shape.Op.Set, shape.Kind.Bounding, grip, 0, 0, []);
      const events = ButtonPress | ButtonRelease | Button1Motion;
      client.GrabButton(grip, 0, events, AT_ONCE, AT_ONCE, 0, 0, LEFT_BUTTON, ANY_MODIFIER);
      client.MapWindow(grip);
      const eventMask = watched.PropertyChange | watched.StructureNotify | watched.SubstructureNotify;
      client.ChangeWindowAttributes(window, { eventMask });
    });
    return grip;
  }

  raise(window: number): void {
    this.#client.RaiseWindow(window);
  }

  /** The grip is where the band is, without what else lies in that, and at the edges. */
  shapeGrip(grip: number, band: readonly Bounds[], others: readonly Bounds[], edges: readonly Bounds[]): void {
    this.#client.require("shape", (missing, shape) => {
      if (missing) return;
      for (const [operation, parts] of [
        [shape.Op.Set, band],
        [shape.Op.Subtract, others],
        [shape.Op.Union, edges],
      ] as const)
        shape.Rectangles(operation, shape.Kind.Bounding, grip, 0, 0, parts.map(rectangleOf));
    });
  }

  /** Lets others have the pointer whose press a grip has taken. */
  letPointerGo(): void {
    this.#client.UngrabPointer(0);
  }

  isLeftButtonDown(): Promise<boolean> {
    return new Promise((resolve, reject) => {
      this.#client.QueryPointer(this.root, (error, pointer) =>
        error ? reject(error) : resolve((pointer.keyMask & LEFT_BUTTON_MASK) !== 0),
      );
    });
  }

  /** None when the window has gone. */
  size(window: number): Promise<Size | undefined> {
    return new Promise((resolve) => {
      this.#client.GetGeometry(window, (error, size) => resolve(error ? undefined : size));
    });
  }

  /** The part of the primary display that panels leave free. */
  async workArea(): Promise<Bounds> {
    const primary = new Promise<Bounds>((resolve, reject) => {
      this.#client.require("xinerama", (missing, xinerama) => {
        if (missing) return reject(missing);
        xinerama.QueryScreens((error, [screen]) => {
          if (error || screen === undefined) reject(error ?? new Error("the display has no screen"));
          else resolve({ left: screen.x, top: screen.y, width: screen.width, height: screen.height });
        });
      });
    });
    const [screen, free] = await Promise.all([primary, this.numbers(this.root, "_NET_WORKAREA")]);
    const [left = screen.left, top = screen.top, width = screen.width, height = screen.height] = free;
    const from = { left: Math.max(left, screen.left), top: Math.max(top, screen.top) };
    return {
      ...from,
      width: Math.min(left + width, screen.left + screen.width) - from.left,
      height: Math.min(top + height, screen.top + screen.height) - from.top,
    };
  }

  /** Takes a window out of the window manager's hands: off the screen and out of the task bar. */
  withdraw(window: number): void {
    this.#client.UnmapWindow(window);
    const event = Buffer.alloc(32);
    event[0] = 18;
    event.writeUInt32LE(this.root, 4);
    event.writeUInt32LE(window, 8);
    this.#sendToManager(event);
  }

  /** Asks the window manager for something by a message of five numbers. */
  async ask(window: number, type: string, numbers: readonly number[]): Promise<void> {
    const event = Buffer.alloc(32);
    event[0] = 33;
    event[1] = 32;
    event.writeUInt32LE(window, 4);
    event.writeUInt32LE(await this.atom(type), 8);
    numbers.forEach((number, at) => void event.writeInt32LE(number, 12 + at * 4));
    this.#sendToManager(event);
  }

  /** The milliseconds since the last input to any program. */
  async idleTime(): Promise<number> {
    this.#screenSaver ??= new Promise((resolve, reject) => {
      this.#client.require("screen-saver", (error, extension) => (error ? reject(error) : resolve(extension)));
    });
    const screenSaver = await this.#screenSaver;
    return new Promise((resolve, reject) => {
      screenSaver.QueryInfo(this.root, (error, info) => (error ? reject(error) : resolve(info.idle)));
    });
  }

  #sendToManager(event: Buffer): void {
    const { SubstructureNotify, SubstructureRedirect } = x11.eventMask;
    this.#client.SendEvent(this.root, false, SubstructureNotify | SubstructureRedirect, event);
  }
}
