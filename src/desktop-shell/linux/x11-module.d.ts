/** What the shell uses of the package `x11`, which brings no types. */
declare module "x11" {
  export interface X11Event {
    readonly name: string;
    readonly wid: number;
    readonly atom?: number;
    readonly overrideRedirect?: boolean;
    readonly x?: number;
    readonly y?: number;
    readonly width?: number;
    readonly height?: number;
    /** With the pointer's events: its place on the display, the button's number, and the display's own time. */
    readonly rootx?: number;
    readonly rooty?: number;
    readonly keycode?: number;
    readonly time?: number;
    /** With "CreateNotify" and "ReparentNotify": the window that it lies in. */
    readonly parent?: number;
    /** With "MapNotify": the window that was watched. With "ConfigureNotify" `wid` is that, and `wid1` the changed one. */
    readonly event?: number;
    readonly wid1?: number;
    /** With "ShapeNotify": the window, and 0 when it has its whole shape again. */
    readonly window?: number;
    readonly shaped?: number;
  }

  export interface X11Property {
    readonly type: number;
    readonly bytesAfter: number;
    readonly data: Buffer;
  }

  export interface X11Attributes {
    readonly eventMask?: number;
    readonly backgroundPixel?: number;
  }

  type Answer<Result> = (error: Error | null, result: Result) => void;

  export interface X11Client {
    on(event: "event", listener: (event: X11Event) => void): void;
    on(event: "error", listener: (error: Error) => void): void;
    on(event: "end", listener: () => void): void;
    require(extension: "screen-saver", answer: Answer<X11ScreenSaver>): void;
    require(extension: "shape", answer: Answer<X11Shape>): void;
    require(extension: "xinerama", answer: Answer<X11Xinerama>): void;
    terminate(): void;
    InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void;
    GetAtomName(atom: number, answer: Answer<string>): void;
    GetProperty(
      remove: number,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      answer: Answer<X11Property>,
    ): void;
    ChangeProperty(mode: number, window: number, name: number, type: number, units: number, data: Buffer): void;
    DeleteProperty(window: number, name: number): void;
    AllocID(): number;
    CreateWindow(
      window: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      border: number,
      depth: number,
      kind: number,
      visual: number,
      values: X11Attributes,
    ): void;
    DestroyWindow(window: number): void;
    ChangeWindowAttributes(window: number, values: X11Attributes): void;
    MoveWindow(window: number, x: number, y: number): void;
    MoveResizeWindow(window: number, x: number, y: number, width: number, height: number): void;
    GetGeometry(window: number, answer: Answer<{ readonly width: number; readonly height: number }>): void;
    RaiseWindow(window: number): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    GrabButton(
      window: number,
      ownerEvents: 0 | 1,
      eventMask: number,
      pointerMode: number,
      keyboardMode: number,
      confineTo: number,
      cursor: number,
      button: number,
      modifiers: number,
    ): void;
    UngrabPointer(time: number): void;
    QueryPointer(window: number, answer: Answer<{ readonly keyMask: number }>): void;
    SendEvent(destination: number, propagate: boolean, eventMask: number, event: Buffer): void;
  }

  export interface X11ScreenSaver {
    QueryInfo(drawable: number, answer: Answer<{ readonly idle: number }>): void;
  }

  export interface X11Shape {
    readonly Op: Readonly<Record<"Set" | "Union" | "Subtract", number>>;
    readonly Kind: { readonly Bounding: number };
    /** Each rectangle is its left, top, width and height. */
    Rectangles(
      operation: number,
      kind: number,
      window: number,
      x: number,
      y: number,
      rectangles: readonly (readonly [number, number, number, number])[],
    ): void;
    /** Tells of the window's changes of shape while `enable` is 1. */
    SelectInput(window: number, enable: 0 | 1): void;
  }

  export interface X11Xinerama {
    /** The displays, the primary one first. */
    QueryScreens(
      answer: Answer<
        readonly { readonly x: number; readonly y: number; readonly width: number; readonly height: number }[]
      >,
    ): void;
  }

  export interface X11Display {
    readonly client: X11Client;
    readonly screen: readonly { readonly root: number }[];
  }

  const x11: {
    createClient(options: { readonly display?: string }, answer: Answer<X11Display>): X11Client;
    readonly eventMask: Readonly<
      Record<
        | "ButtonPress"
        | "ButtonRelease"
        | "Button1Motion"
        | "PropertyChange"
        | "StructureNotify"
        | "SubstructureNotify"
        | "SubstructureRedirect",
        number
      >
    >;
  };
  // biome-ignore lint/style/noDefaultExport: the package is what it is.
  export default x11;
}
