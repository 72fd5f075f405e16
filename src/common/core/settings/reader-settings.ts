import type {
  LookMarks,
  LookSettings,
  LookSheetRequest,
  SettingFlag,
  SettingName,
  SettingValue,
  ThemeChoice,
} from "../../../shared/core-port/settings.ts";
import type { ReadableStore } from "../readable-store.ts";

/** A setting's value; none until the core has answered or the reader has chosen. */
type SettingReading<Value> = ReadableStore<Value | undefined>;

/** The settings that are written only together with others. */
type ThemeSetting = "theme" | "colourTheme";

/**
 * The reader's settings. A setter shows its choice at once and completes when the core has taken it; it fails with the
 * core's error. With kind "Store" the choice stands but could not be kept for the next start, with any other kind the
 * setting goes back to what it was.
 */
export interface ReaderSettings {
  /** A setting: the same store at every ask. */
  readonly setting: <Name extends SettingName>(name: Name) => SettingReading<SettingValue<Name>>;
  readonly setSetting: <Name extends Exclude<SettingName, ThemeSetting>>(
    name: Name,
    value: SettingValue<Name>,
  ) => Promise<void>;
  /** A switch's setting: the same store at every ask. */
  readonly settingFlag: (flag: SettingFlag) => SettingReading<boolean>;
  readonly setSettingFlag: (flag: SettingFlag, on: boolean) => Promise<void>;

  /** Also ends the colour theme, and makes a dark theme the one for a dark system. */
  readonly setTheme: (theme: ThemeChoice) => Promise<void>;
  /** Also sets the theme that the colour theme paints over. */
  readonly setColourTheme: (theme: { readonly id: string; readonly baseTheme: "Light" | "Dark" }) => Promise<void>;

  readonly lookMarks: () => Promise<LookMarks>;
  readonly defaultLook: () => Promise<LookSettings>;
  readonly lookSheet: (request: LookSheetRequest) => Promise<string>;
}
