import type {
  AppIconChoice,
  DarkThemeChoice,
  LookMarks,
  LookSettings,
  LookSheetRequest,
  RoomsPlacement,
  SearchScope,
  SettingFlag,
  SpoilerDisplay,
  ThemeChoice,
} from "../../../shared/core-port/settings.ts";
import type { ReadableStore } from "../readable-store.ts";
import type { ColourThemeSetting } from "./colour-theme-setting.ts";

/** A setting's value; none until the core has answered or the reader has chosen. */
type SettingReading<Value> = ReadableStore<Value | undefined>;

/**
 * The reader's settings. A setter shows its choice at once and completes when the core has taken it; it fails with the
 * core's error. With kind "Store" the choice stands but could not be kept for the next start, with any other kind the
 * setting goes back to what it was.
 */
export interface ReaderSettings {
  readonly theme: SettingReading<ThemeChoice>;
  /** The theme that stands for a dark system. */
  readonly deviceDarkTheme: SettingReading<DarkThemeChoice>;
  readonly colourTheme: SettingReading<ColourThemeSetting>;
  readonly appIcon: SettingReading<AppIconChoice>;
  readonly look: SettingReading<LookSettings>;
  readonly spoilerDisplay: SettingReading<SpoilerDisplay>;
  readonly roomsPlacement: SettingReading<RoomsPlacement>;
  readonly searchScope: SettingReading<SearchScope>;
  readonly desktopNotifications: SettingReading<boolean>;
  readonly autoUpdates: SettingReading<boolean>;
  readonly verboseLogging: SettingReading<boolean>;
  readonly replyMention: SettingReading<boolean>;
  /** A switch's setting: the same store at every ask. */
  readonly settingFlag: (flag: SettingFlag) => SettingReading<boolean>;

  /** Also ends the colour theme, and makes a dark theme the one for a dark system. */
  readonly setTheme: (theme: ThemeChoice) => Promise<void>;
  /** Also sets the theme that the colour theme paints over. */
  readonly setColourTheme: (theme: { readonly id: string; readonly baseTheme: "Light" | "Dark" }) => Promise<void>;
  readonly setDeviceDarkTheme: (theme: DarkThemeChoice) => Promise<void>;
  readonly setAppIcon: (icon: AppIconChoice) => Promise<void>;
  readonly setLook: (look: LookSettings) => Promise<void>;
  readonly setSettingFlag: (flag: SettingFlag, on: boolean) => Promise<void>;
  readonly setSpoilerDisplay: (display: SpoilerDisplay) => Promise<void>;
  readonly setRoomsPlacement: (placement: RoomsPlacement) => Promise<void>;
  readonly setSearchScope: (scope: SearchScope) => Promise<void>;
  readonly setVerboseLogging: (on: boolean) => Promise<void>;
  /** Shown only once the core has taken it, like the two after it: other processes act on these. */
  readonly setDesktopNotifications: (on: boolean) => Promise<void>;
  readonly setAutoUpdates: (on: boolean) => Promise<void>;
  readonly setReplyMention: (on: boolean) => Promise<void>;

  readonly lookMarks: () => Promise<LookMarks>;
  readonly defaultLook: () => Promise<LookSettings>;
  readonly lookSheet: (request: LookSheetRequest) => Promise<string>;
}
