import type { BridgeObject } from "../shared/bridge/bridge-object.ts";
import type { Gesture } from "../shared/shortcuts/shortcut-catalogue.ts";

/**
 * The desktop shell as the main process uses it: windows that show the app's pages, the ports between a page and a
 * child process, and what the desktop offers. `startDesktopShell` makes the shell, `startChildProgram` a child.
 *
 * Each `on…` operation adds a listener and answers what takes it off again.
 */
export type Stop = () => void;

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface Bounds extends Size {
  readonly left: number;
  readonly top: number;
}

/** One end of a message port, as the main process hands it on: to a child process or to a page, once. */
export interface PortEnd {
  readonly port: number;
  readonly side: "Page" | "Child";
}

export interface PortPair {
  readonly page: PortEnd;
  readonly child: PortEnd;
}

/** A child process that runs one of the app's own programs. */
export interface ChildProgram {
  /** Sends a structured copy of the message, with the child's ends of the ports given. */
  post(message: unknown, ports?: readonly PortEnd[]): void;
  onMessage(listener: (message: unknown) => void): Stop;
  /** The exit code; a child that a signal ended counts as code 1. */
  onExit(listener: (code: number) => void): Stop;
  kill(): void;
}

/** A picture as raw pixels, four bytes each: red, green, blue, opacity. */
export interface Picture extends Size {
  readonly pixels: Uint8Array;
}

/** Key presses that the main process takes before the page sees them, told by the action's name. */
interface CaughtKey {
  readonly action: string;
  readonly gestures: readonly Gesture[];
}

export interface PageOptions {
  /** The object that the page finds under a global name. */
  readonly bridge: BridgeObject;
  readonly caughtKeys: readonly CaughtKey[];
  /** The type of the window message that hands a page its port. */
  readonly portMessage: string;
}

/**
 * The page of a window and its channels. Only the main frame's present document is served: an older document's
 * messages, and any frame's inside the page, don't arrive.
 */
export interface AppPage {
  /** Serves the channel's asks; a failure's message reaches the page, where the ask fails with it. */
  answer(channel: string, answer: (payload: unknown) => unknown): Stop;
  onSend(channel: string, listener: (payload: unknown) => void): Stop;
  onCaughtKey(listener: (action: string) => void): Stop;
  /** Tells the present document; before a document is there, nothing happens. */
  tell(channel: string, payload: unknown): void;
  /** Hands the present document its port; the one that it held before closes. */
  givePort(end: PortEnd): void;
  /** Each new document, a reload's too. What it is told and given then waits until its scripts have run. */
  onDocument(listener: () => void): Stop;
  /** The page asked for an address outside the app: by a link, a new window or a drop. */
  onAddress(listener: (url: string) => void): Stop;
  /** The page's process ended on its own; the shell loads the page again, at most three times a minute. */
  onCrashed(listener: (end: ProcessEnd) => void): Stop;
}

/** A card that is all that shows of its window: the window ends where the card does. Lengths are the page's pixels. */
export interface CardShape {
  /** The card's distance from each of the window's edges. */
  readonly inset: number;
  readonly radius: number;
}

export interface WindowOptions {
  readonly size: Size;
  readonly leastSize?: Size;
  readonly resizable: boolean;
  readonly shown: boolean;
  /** A window that opens hidden, but will soon show, draws its page already. */
  readonly drawsAhead?: boolean;
  /** What there is of the window, from when its page has drawn something on. */
  readonly shape?: CardShape;
  /** The folder of the page below the shell's pages, such as "renderer": its `index.html` is loaded. */
  readonly entry: string;
  readonly page: PageOptions;
  /** Gives what the window shows until its page's script has run, a `StandIn` as JSON; nothing where there is none. */
  readonly standIn?: () => string | undefined;
}

export interface AppWindow {
  readonly page: AppPage;
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly maximised: boolean;
  readonly minimised: boolean;
  /** Completes once the window shows itself as it was left, before its page's script has run; never where it doesn't. */
  readonly standsIn: Promise<void>;
  readBounds(): Promise<Bounds>;
  /** The part of the window's display that panels leave free. */
  readWorkArea(): Promise<Bounds>;
  /** Completes once the window stands on the screen, or has gone. */
  show(): Promise<void>;
  /** Takes the window off the screen and out of the task bar; its page runs on as hidden. */
  hide(): void;
  focus(): void;
  minimise(): void;
  maximise(): void;
  /** Back to the size before it was minimised or maximised. */
  restore(): void;
  /** Has it fill the whole screen, over the panels too, or go back to what it was. */
  setFullScreen(on: boolean): void;
  /** Moves and sizes the window; a maximised one stays as it is. */
  setBounds(bounds: Bounds): void;
  setLeastSize(size: Size): void;
  /** Until it is set, the page has the zoom that its entry's pages had last, in an earlier run too. */
  setZoomFactor(factor: number): void;
  setIcon(picture: Picture): void;
  /** Keeps what the engine has made of the page's script so far: the next start goes on from there. */
  keepScript(): void;
  /** Asks for the close: the rule of `holdClose` decides. */
  close(): void;
  /** The one rule that every close goes through, the reader's and the system's; true keeps the window. */
  holdClose(rule: () => boolean): void;
  onShown(listener: () => void): Stop;
  onMaximisedChange(listener: (maximised: boolean) => void): Stop;
  /** Tells why, where the window couldn't open at all. */
  onClosed(listener: (failure?: Error) => void): Stop;
}

export interface FileFilter {
  readonly name: string;
  readonly extensions: readonly string[];
}

/** The chosen path, or none when the reader cancelled. */
export type ChosenPath = string | undefined;

export interface NotificationContent {
  readonly title: string;
  readonly body: string;
  readonly replyPlaceholder?: string;
  readonly actions: readonly string[];
}

/** One notification on the desktop. Its listeners are given at its making, so that no event is missed. */
export interface ShownNotification {
  close(): void;
}

export interface NotificationEvents {
  clicked(): void;
  closed(): void;
  failed(error: unknown): void;
  replied(text: string): void;
  /** The index of the pressed button among the content's actions. */
  acted(index: number): void;
}

export interface TrayEntry {
  readonly label: string;
  choose(): void;
}

export interface TrayIcon {
  /** Whether the desktop shows the icon now: its tray may come later than the app, or not at all. */
  readonly shown: boolean;
  setTooltip(text: string): void;
  setMenu(entries: readonly TrayEntry[]): void;
  onClick(listener: () => void): Stop;
  remove(): void;
}

/** How a process of the shell ended. */
export interface ProcessEnd {
  readonly type: string;
  readonly name?: string;
  /** "clean-exit" for an ordinary end. */
  readonly reason: string;
  readonly exitCode: number;
}

export type ThemeSource = "system" | "light" | "dark";

export interface DesktopShell {
  /**
   * The engine that draws the windows, such as "Chromium 140.0.1", once it runs; fails when it doesn't come up. What is
   * asked of a window before that waits.
   */
  readonly engine: Promise<string>;
  readonly windows: readonly AppWindow[];
  openWindow(options: WindowOptions): AppWindow;
  chooseSavePath(window: AppWindow, defaultPath: string, filters: readonly FileFilter[]): Promise<ChosenPath>;
  chooseFile(window: AppWindow, filters: readonly FileFilter[]): Promise<ChosenPath>;
  notify(content: NotificationContent, events: NotificationEvents): ShownNotification;
  /** The tray icon; none where there is nothing that could ever show it. */
  openTray(picture: Picture): Promise<TrayIcon | undefined>;
  writeClipboard(text: string): Promise<void>;
  readClipboard(): Promise<string>;
  setThemeSource(source: ThemeSource): void;
  setBadgeCount(count: number): void;
  /** The whole seconds since the last input of the reader to any program. */
  idleSeconds(): Promise<number>;
  /** Lets go of what the engine keeps only to be quicker: decoded pictures alone can be 500 MB. The windows halt for it. */
  emptyCaches(): void;

  onProcessEnded(listener: (end: ProcessEnd) => void): Stop;
  onLastWindowClosed(listener: () => void): Stop;
  /**
   * The engine ended although the app didn't ask it to: no window is left. It crashed, or its desktop told it to end. Who
   * asks later is told too.
   */
  onEngineLost(listener: (crashed: boolean) => void): Stop;
  /** Closes every window and ends the engine; completes once it has ended. */
  close(): Promise<void>;
}
