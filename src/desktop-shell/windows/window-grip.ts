import { setTimeout as sleep } from "node:timers/promises";
import type { X11Event } from "x11";
import { within } from "../../shared/within.ts";
import type { Bounds, Size, Stop } from "../interface.ts";
import type { X11Display } from "../linux/x11-display.ts";
import type { BandClick, WindowHandles } from "./native-window.ts";
import { EDGE, type Edge, edgeAt } from "./window-edges.ts";

/** What a maximised window has among its states. */
export const MAXIMISED_STATES = ["_NET_WM_STATE_MAXIMIZED_HORZ", "_NET_WM_STATE_MAXIMIZED_VERT"] as const;

/** What the window manager calls a move, the sizing by each edge, and the end of either. */
const MOVE = 8;
const SIZE: Readonly<Record<Edge, number>> = { nw: 0, n: 1, ne: 2, e: 3, se: 4, s: 5, sw: 6, w: 7 };
const CANCEL = 11;
const LEFT_BUTTON = 1;
const FROM_APP = 1;

/** A press becomes a drag once the pointer has moved this far, in the page's pixels. */
const DRAG_STARTS = 4;
/** Two clicks within this time are a double click. */
const DOUBLE_CLICK_MS = 400;
/** How long a window manager may take to give a maximised window its own size back, or to take the pointer over. */
const DESKTOP_MS = 200;

/** How much of the screen the window fills: a maximised window has no edges to drag, and a full screen no band either. */
type Fills = "Nothing" | "WorkArea" | "Screen";

interface Press {
  /** In the window, and on the display. */
  readonly x: number;
  readonly y: number;
  readonly rootX: number;
  readonly rootY: number;
  readonly time: number;
}

/**
 * What the system's frame is to other windows. It takes the presses on the window's edges and on its title band, and has
 * the window manager size and move the window from there on: that goes as with every other window then, at the screen's
 * border too, and waits for no page.
 */
export class WindowGrip {
  readonly #display: X11Display;
  readonly #window: number;
  readonly #grip: number;
  readonly #clicked: (click: BandClick) => void;
  readonly #stop: Stop;
  #handles: WindowHandles = { resizable: false, pixelRatio: 1, band: undefined };
  #size: Size = { width: 0, height: 0 };
  #fills: Fills = "Nothing";
  #press: Press | undefined;
  #lastClick: Press | undefined;
  #resized: (() => void) | undefined;

  constructor(display: X11Display, window: number, clicked: (click: BandClick) => void) {
    this.#display = display;
    this.#window = window;
    this.#clicked = clicked;
    this.#grip = display.layGrip(window);
    this.#stop = display.onEvent((event) => {
      if (event.wid === this.#grip) this.#takePointer(event);
      else if (event.name === "MapNotify" && event.event === window) display.raise(this.#grip);
    });
  }

  close(): void {
    this.#stop();
  }

  setHandles(handles: WindowHandles): void {
    this.#handles = handles;
    this.#shape();
  }

  setSize({ width, height }: Size): void {
    if (width === this.#size.width && height === this.#size.height) return;
    this.#size = { width, height };
    this.#resized?.();
    this.#shape();
  }

  setFills(fills: Fills): void {
    if (fills === this.#fills) return;
    this.#fills = fills;
    this.#shape();
  }

  #shape(): void {
    const { width, height } = this.#size;
    const { resizable, pixelRatio, band } = this.#handles;
    const edge = Math.round(EDGE * pixelRatio);
    const edges: readonly Bounds[] = [
      { left: 0, top: 0, width, height: edge },
      { left: 0, top: height - edge, width, height: edge },
      { left: 0, top: 0, width: edge, height },
      { left: width - edge, top: 0, width: edge, height },
    ];
    const parts = this.#fills === "Screen" ? undefined : band;
    this.#display.shapeGrip(
      this.#grip,
      parts === undefined ? [] : [parts.band],
      parts?.others ?? [],
      resizable && this.#fills === "Nothing" ? edges : [],
    );
  }

  #takePointer({ name, keycode, x = 0, y = 0, rootx: rootX = 0, rooty: rootY = 0, time = 0 }: X11Event): void {
    const place = { x, y, rootX, rootY, time };
    if (name === "ButtonPress" && keycode === LEFT_BUTTON) this.#press = place;
    const press = this.#press;
    if (press === undefined) return;
    const movedBy = Math.hypot(rootX - press.rootX, rootY - press.rootY);
    if (name === "MotionNotify" && movedBy >= DRAG_STARTS * this.#handles.pixelRatio) {
      this.#press = undefined;
      void this.#drag(press);
    } else if (name === "ButtonRelease" && keycode === LEFT_BUTTON) {
      this.#press = undefined;
      if (this.#edgeAt(press) === undefined) this.#click(press);
    }
  }

  #edgeAt({ x, y }: Press): Edge | undefined {
    const { resizable, pixelRatio } = this.#handles;
    if (!resizable || this.#fills !== "Nothing") return undefined;
    const { width, height } = this.#size;
    return edgeAt(x / pixelRatio, y / pixelRatio, { width: width / pixelRatio, height: height / pixelRatio });
  }

  #click(click: Press): void {
    const last = this.#lastClick;
    const isDouble =
      last !== undefined &&
      click.time - last.time < DOUBLE_CLICK_MS &&
      Math.hypot(click.rootX - last.rootX, click.rootY - last.rootY) < DRAG_STARTS * this.#handles.pixelRatio;
    this.#lastClick = isDouble ? undefined : click;
    this.#clicked({ x: click.x, y: click.y, isDouble });
  }

  async #drag(press: Press): Promise<void> {
    const display = this.#display;
    const edge = this.#edgeAt(press);
    if (this.#fills === "WorkArea") await this.#liftOff(press);
    const ask = (what: number): Promise<void> =>
      display.ask(this.#window, "_NET_WM_MOVERESIZE", [press.rootX, press.rootY, what, LEFT_BUTTON, FROM_APP]);
    display.letPointerGo();
    await ask(edge === undefined ? MOVE : SIZE[edge]);
    // A button that came up before the window manager had the pointer would leave the window hanging on that.
    await sleep(DESKTOP_MS);
    if (!(await display.isLeftButtonDown())) await ask(CANCEL);
  }

  /** Gives a maximised window its own size back, under the pointer and at the same share of its width. */
  async #liftOff({ x, y, rootX, rootY }: Press): Promise<void> {
    const display = this.#display;
    const share = x / this.#size.width;
    const resized = Promise.withResolvers<void>();
    this.#resized = resized.resolve;
    const states = await Promise.all(MAXIMISED_STATES.map((name) => display.atom(name)));
    await display.ask(this.#window, "_NET_WM_STATE", [0, ...states, FROM_APP]);
    await within(DESKTOP_MS, resized.promise);
    this.#resized = undefined;
    // Some window managers give the width back first: the height is theirs to set.
    display.move(this.#window, Math.round(rootX - share * this.#size.width), rootY - y);
  }
}
