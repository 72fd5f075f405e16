import type { DarkThemeChoice, ThemeChoice } from "../core-port/settings.ts";
import type { TimelineKey } from "../timeline-key.ts";

/** What crosses between the main process and its pages. The channels that carry it stand in `channels.ts`. */

export type DesktopPlatform = "Windows" | "macOS" | "Linux";

export type CaptionCommand = "Minimise" | "ToggleMaximised" | "Close";

export type ZoomAction = "ZoomIn" | "ZoomOut" | "ResetZoom";

/** What the page tells of itself: it gates notifications, sets the badge and drives automatic updates. */
export interface PageState {
  readonly desktopNotifications: boolean;
  readonly autoUpdates: boolean;
  /** The total on the app badge, 0 while no session is signed in. */
  readonly unreadTotal: number;
  readonly chosenRoomId?: string;
  readonly openThreadRootId?: string;
}

/** The room of a clicked notification, with the event or the thread to open it at. */
export interface RoomToOpen {
  readonly roomId: string;
  readonly eventId?: string;
  readonly threadRootId?: string;
  /** The space in which the lists showed the room. */
  readonly spaceId?: string;
}

export interface VersionLines {
  readonly app: string;
  readonly core: string;
  readonly system: string;
}

export interface UpdateState {
  /** The count of changes published so far. */
  readonly revision: number;
  readonly copy: "Development" | "OutsideApplications" | "Installed";
  readonly version: string;
  readonly activity: "Idle" | "Checking" | "Downloading" | "Installing";
  /** Present only while a download runs. */
  readonly percent?: number;
  readonly waitingVersion?: string;
  readonly lastCheck?: "UpToDate" | "Failed" | "Outdated" | "OutsideApplications";
}

/** Which file a save means: that of a timeline's row, or one of a room's file list. */
export type FileSource =
  | { readonly kind: "TimelineRow"; readonly key: TimelineKey; readonly itemId: string }
  | { readonly kind: "RoomFile"; readonly roomId: string; readonly eventId: string };

export type SaveOutcome =
  | { readonly outcome: "Saved" }
  | { readonly outcome: "Cancelled" }
  | { readonly outcome: "Failed"; readonly kind: string; readonly reason: string };

export type ThemeFileSaveOutcome =
  | { readonly outcome: "Saved" }
  | { readonly outcome: "Cancelled" }
  | { readonly outcome: "Failed"; readonly reason: string };

export type ThemeFileOpenOutcome =
  | { readonly outcome: "Opened"; readonly text: string }
  | { readonly outcome: "Cancelled" }
  | { readonly outcome: "TooLarge" }
  | { readonly outcome: "Failed"; readonly reason: string };

/** Why the page needs a window that a start at login held back. */
export const WINDOW_NEED_KINDS = ["SignIn"] as const;
export type WindowNeed = (typeof WINDOW_NEED_KINDS)[number];

export const START_SETTING_KINDS = ["startMinimised", "minimiseToTray", "hardwareAcceleration"] as const;
export type StartSettingKind = (typeof START_SETTING_KINDS)[number];
export type StartSettings = Readonly<Record<StartSettingKind, boolean>>;

export type LoginItemState = "On" | "Off" | "Unavailable";

export interface StartSettingsReport extends StartSettings {
  /** Whether the run is an installed, packed copy. */
  readonly installed: boolean;
  readonly loginItem: LoginItemState;
}

/** "HeldForRun": the change holds, but could not be kept for the next start. */
export type StartSettingOutcome = "Saved" | "HeldForRun";

export interface LoginItemChange {
  readonly outcome: "Changed" | "Refused";
  readonly loginItem: LoginItemState;
}

/** What the start-up window's status line shows. */
export type StartupStage =
  | { readonly kind: "Checking" }
  | { readonly kind: "Downloading"; readonly percent: number }
  | { readonly kind: "Installing" }
  | { readonly kind: "Starting" };

/** The reader's look for the start-up window's page. */
export interface StartupLook {
  readonly theme: ThemeChoice;
  /** The theme that "System" means while the system is dark. */
  readonly deviceDarkTheme: DarkThemeChoice;
  readonly colourThemeId?: string;
  readonly syncContrast: boolean;
  readonly lookSheet: string;
  /** The reader's look without its colours, for a system with forced colours. */
  readonly measuresSheet: string;
}
