import type { AppIconChoice, ThemeChoice } from "../core-port/settings.ts";
import type { BridgeObject, BridgeOperation } from "./bridge-object.ts";
import { SHELL_CHANNELS, STARTUP_CHANNELS } from "./channels.ts";
import type {
  CaptionCommand,
  DesktopPlatform,
  FileSource,
  LoginItemChange,
  PageState,
  RoomToOpen,
  SaveOutcome,
  StartSettingKind,
  StartSettingOutcome,
  StartSettingsReport,
  StartupLook,
  StartupStage,
  ThemeFileOpenOutcome,
  ThemeFileSaveOutcome,
  UpdateState,
  VersionLines,
  WindowNeed,
  ZoomAction,
} from "./payloads.ts";

/** Takes a listener off again; a second call does nothing. */
type StopListening = () => void;

/** What the main window's page finds under the global name `talvero`: its reach into the main process. */
export interface PageBridge {
  readonly platform: DesktopPlatform;
  command(command: CaptionCommand): void;
  /** A new listener gets the window's last known state at once. */
  onMaximised(listener: (maximised: boolean) => void): StopListening;
  onZoomPress(listener: (action: ZoomAction) => void): StopListening;
  log(line: string): void;
  /** The page's test options; there are none at present. */
  testMode(): Promise<Readonly<Record<string, never>>>;
  /** Answers whether the system's browser took the address; only http and https reach it. */
  openInBrowser(url: string): Promise<boolean>;
  reportPageState(state: PageState): void;
  onOpenRoom(listener: (room: RoomToOpen) => void): StopListening;
  versionLines(): Promise<VersionLines>;
  logFolder(): Promise<string>;
  copyDebugInformation(): Promise<boolean>;
  debugInformation(): Promise<string>;
  openLogFolder(): Promise<boolean>;
  onUpdateState(listener: (state: UpdateState) => void): StopListening;
  currentUpdateState(): Promise<UpdateState>;
  checkForUpdates(): void;
  restartToUpdate(): void;
  onIdle(listener: (idle: boolean) => void): StopListening;
  saveFile(source: FileSource, name: string): Promise<SaveOutcome>;
  saveThemeFile(text: string): Promise<ThemeFileSaveOutcome>;
  openThemeFile(): Promise<ThemeFileOpenOutcome>;
  needWindow(need: WindowNeed): void;
  startSettings(): Promise<StartSettingsReport>;
  changeStartSetting(setting: StartSettingKind, on: boolean): Promise<StartSettingOutcome>;
  changeLoginItem(on: boolean): Promise<LoginItemChange>;
  setThemeSource(choice: ThemeChoice): void;
  setZoom(percent: number): void;
  setAppIcon(choice: AppIconChoice): void;
  /** Has the window fill the whole screen, or takes that back. */
  setFullScreen(on: boolean): void;
}

/** What the start-up window's page finds under the global name `talveroStartup`. */
export interface StartupBridge {
  onStage(listener: (stage: StartupStage) => void): StopListening;
  onLook(listener: (look: StartupLook) => void): StopListening;
}

const send = (channel: string, takes: "Nothing" | "Whole" | readonly string[]) =>
  ({ does: "Send", channel, takes }) as const;
const ask = (channel: string, takes: "Nothing" | readonly string[] = "Nothing") =>
  ({ does: "Ask", channel, takes }) as const;
const listen = (channel: string, field?: string, keepsLast = false) =>
  ({ does: "Listen", channel, ...(field === undefined ? {} : { field }), keepsLast }) as const;

const PAGE_OPERATIONS = {
  command: send(SHELL_CHANNELS.command, ["command"]),
  onMaximised: listen(SHELL_CHANNELS.maximised, "maximised", true),
  onZoomPress: listen(SHELL_CHANNELS.zoomPress, "action"),
  log: send(SHELL_CHANNELS.log, ["line"]),
  testMode: ask(SHELL_CHANNELS.testMode),
  openInBrowser: ask(SHELL_CHANNELS.openBrowser, ["url"]),
  reportPageState: send(SHELL_CHANNELS.pageState, "Whole"),
  onOpenRoom: listen(SHELL_CHANNELS.openRoom),
  versionLines: ask(SHELL_CHANNELS.versionLines),
  logFolder: ask(SHELL_CHANNELS.logFolder),
  copyDebugInformation: ask(SHELL_CHANNELS.copyDebugInformation),
  debugInformation: ask(SHELL_CHANNELS.debugInformation),
  openLogFolder: ask(SHELL_CHANNELS.openLogFolder),
  onUpdateState: listen(SHELL_CHANNELS.updateState),
  currentUpdateState: ask(SHELL_CHANNELS.currentUpdateState),
  checkForUpdates: send(SHELL_CHANNELS.checkForUpdates, "Nothing"),
  restartToUpdate: send(SHELL_CHANNELS.restartToUpdate, "Nothing"),
  onIdle: listen(SHELL_CHANNELS.idle, "idle"),
  saveFile: ask(SHELL_CHANNELS.saveFile, ["source", "name"]),
  saveThemeFile: ask(SHELL_CHANNELS.saveThemeFile, ["text"]),
  openThemeFile: ask(SHELL_CHANNELS.openThemeFile),
  needWindow: send(SHELL_CHANNELS.needWindow, ["need"]),
  startSettings: ask(SHELL_CHANNELS.startSettings),
  changeStartSetting: ask(SHELL_CHANNELS.changeStartSetting, ["setting", "on"]),
  changeLoginItem: ask(SHELL_CHANNELS.changeLoginItem, ["on"]),
  setThemeSource: send(SHELL_CHANNELS.themeSource, ["choice"]),
  setZoom: send(SHELL_CHANNELS.zoom, ["percent"]),
  setAppIcon: send(SHELL_CHANNELS.appIcon, ["choice"]),
  setFullScreen: send(SHELL_CHANNELS.fullScreen, ["on"]),
} satisfies Record<Exclude<keyof PageBridge, "platform">, BridgeOperation>;

type PageOperation = keyof typeof PAGE_OPERATIONS;
type OperationThat<Does extends BridgeOperation["does"]> = {
  [Name in PageOperation]: (typeof PAGE_OPERATIONS)[Name]["does"] extends Does ? Name : never;
}[PageOperation];

/** What the main process does with each message of the page. */
export type PageSends = Readonly<Record<OperationThat<"Send">, (payload: unknown) => void>>;
/** How the main process answers each question of the page. */
export type PageAsks = Readonly<Record<OperationThat<"Ask">, (payload: unknown) => unknown>>;

export const channelOf = (operation: PageOperation): string => PAGE_OPERATIONS[operation].channel;

const STARTUP_OPERATIONS: Record<keyof StartupBridge, BridgeOperation> = {
  onStage: listen(STARTUP_CHANNELS.stage, undefined, true),
  onLook: listen(STARTUP_CHANNELS.look, undefined, true),
};

/** The main window's bridge object on the given platform, as the desktop shell makes it for the page. */
export const pageBridgeOn = (platform: DesktopPlatform): BridgeObject => ({
  name: "talvero",
  values: { platform },
  operations: PAGE_OPERATIONS,
});

export const STARTUP_BRIDGE: BridgeObject = { name: "talveroStartup", values: {}, operations: STARTUP_OPERATIONS };
