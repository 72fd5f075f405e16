import type { Bounds, CardShape, Picture, Size, Stop } from "../interface.ts";
import type { BandParts } from "../pages/page-wire.ts";

export interface NativeState {
  readonly maximised: boolean;
  readonly minimised: boolean;
  readonly focused: boolean;
}

/** By what the reader moves and sizes a window that has no frame of the system's. */
export interface WindowHandles {
  /** Whether its edges size it. */
  readonly resizable: boolean;
  /** The display's pixels for each of the page's. */
  readonly pixelRatio: number;
  readonly band: BandParts | undefined;
}

/** A click on the band, at a place in the window in the display's pixels. */
export interface BandClick {
  readonly x: number;
  readonly y: number;
  readonly isDouble: boolean;
}

/** What the desktop, and not the engine, does with one of the engine's windows. */
export interface NativeWindow {
  readonly state: NativeState;
  /** What the desktop's dialogues call the window that they belong to; empty where it has no name for it. */
  readonly handle: string;
  onState(listener: (state: NativeState) => void): Stop;
  /**
   * Shows a window that was hidden or opened hidden, as it was: a maximised one is maximised. One that has never been
   * shown has no place yet and takes the given one.
   */
  show(firstPlace: Bounds | undefined): Promise<void>;
  /** Takes a minimised window off the task bar. */
  hide(): Promise<void>;
  /**
   * Takes a window that has never been shown off the desktop, while the engine goes on drawing it; none where a hidden
   * window is a minimised one.
   */
  putAside?(): void;
  /** Has the window fill the screen; none where the engine does it, which lays a hint over the page then. */
  setFullScreen?(on: boolean): void;
  /** Brings the shown window in front of the others, with the focus. */
  activate(): void;
  /** The part of the primary display that panels leave free, in its own pixels; none where only a page can tell. */
  workArea(): Promise<Bounds | undefined>;
  /** Completes once the desktop goes by it. */
  setLeastSize(size: Size): Promise<void>;
  setIcon(picture: Picture): void;
  /** Has the desktop move and size the window by these; it hears of the clicks that do neither. */
  setHandles(handles: WindowHandles, clicked: (click: BandClick) => void): void;
  /** The colour of what the window has grown by and the page hasn't drawn yet. */
  setGround(colour: string): void;
  /** Leaves nothing of a window but its card; `size` is the window's own in the page's pixels. */
  cutOut(shape: CardShape, size: Size): Promise<void>;
  /** The page has painted for the first time. */
  painted(): void;
  /** Takes the state as the engine sees it, where the desktop itself tells none. */
  takeEngineState(state: NativeState): void;
  close(): void;
}

/** What a window can do through the engine alone. */
export interface EngineWindowControl {
  restore(): void;
  bringToFront(): void;
}

/** Finds the desktop's window behind each window that the engine opens, in the order of their opening. */
export interface NativeWindows {
  /** Whether the windows have no frame of the system's, so that their pages draw it. */
  readonly frameless: boolean;
  /** Called before the engine opens a window; `shown` false keeps it off the screen. */
  expect(shown: boolean, engine: EngineWindowControl): Promise<NativeWindow>;
  /** The expected window has closed, or didn't open: where it wasn't found yet, it never will be. */
  giveUp(): void;
  close(): void;
}
